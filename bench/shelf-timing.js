// Runs in the page: what only the page itself can time.

/** Resolves once other cards have been drawn, with the ms since the last letter was typed. */
globalThis.timeNextCards = () => {
  let typedAt = 0
  document.addEventListener('input', () => (typedAt = performance.now()))
  return new Promise((resolve) => {
    const observer = new MutationObserver((changes) => {
      const isShelf = (node) => node instanceof Element && node.matches('.shelf-strip')
      if (!changes.some(({ addedNodes }) => [...addedNodes].some(isShelf))) return
      observer.disconnect()
      requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - typedAt)))
    })
    observer.observe(document.querySelector('.shelf'), { childList: true })
  })
}

/** Scrolls the cards by a step each frame, to and fro; resolves with the ms that each frame took. */
globalThis.scrollCards = async (distance, step) => {
  const strip = document.querySelector('[data-scroller]')
  const nextFrame = () => new Promise(requestAnimationFrame)
  const frames = []
  let last = await nextFrame()
  for (let way = 0; way < Math.abs(distance); way += step) {
    strip.scrollLeft += Math.sign(distance) * step
    const now = await nextFrame()
    frames.push(now - last)
    last = now
  }
  return frames
}
