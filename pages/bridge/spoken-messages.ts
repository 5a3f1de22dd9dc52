/** Parts of a page whose new content is a message to the user. */
const MESSAGES = '[role="status"], [role="alert"], [aria-live="polite"], [aria-live="assertive"]'
const UNHEARD = '[aria-hidden="true"], [hidden], [inert]'
/** What a message comes with, such as the next card's focus, is spoken first: it would cut the message short. */
const SETTLES_MS = 300

/** The words of a message as they are read out: its sentences, and what the buttons after them offer. */
export function wordsOf(message: Element): string {
  const texts = document.createTreeWalker(message, NodeFilter.SHOW_TEXT)
  const words: string[] = []
  while (texts.nextNode()) {
    const { data, parentElement } = texts.currentNode as Text
    if (data.trim() === '' || parentElement?.closest(UNHEARD)) continue
    if (!parentElement?.closest('button, a')) words.push(data)
    else if (words.length > 0) words.push(`. ${data.trim()}`)
  }
  return words.join(' ').replace(/\s+/g, ' ').replaceAll(' .', '.').trim()
}

/** Hands on what appears by itself, for web views that tell no screen reader. */
export function watchMessages(say: (text: string) => void): void {
  const said = new WeakMap<Element, string>()
  const changed = new Set<Element>()
  let timer: ReturnType<typeof setTimeout> | undefined

  function speak() {
    for (const message of changed) {
      const text = message.isConnected ? wordsOf(message) : ''
      if (text !== '' && text !== said.get(message) && document.hasFocus()) say(text)
      said.set(message, text)
    }
    changed.clear()
  }

  const observer = new MutationObserver((records) => {
    for (const { target, addedNodes } of records) {
      const around = (target instanceof Element ? target : target.parentElement)?.closest(MESSAGES)
      if (around) changed.add(around)
      else
        for (const node of addedNodes)
          if (node instanceof Element) {
            if (node.matches(MESSAGES)) changed.add(node)
            for (const message of node.querySelectorAll(MESSAGES)) changed.add(message)
          }
    }
    if (changed.size === 0) return
    clearTimeout(timer)
    timer = setTimeout(speak, SETTLES_MS)
  })
  observer.observe(document, { childList: true, characterData: true, subtree: true })
}
