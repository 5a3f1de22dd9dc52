interface HostWindow {
  webkit?: { messageHandlers?: { keys?: { postMessage(text: string): void } } }
}

/** Missing where no input method writes the letters. */
const handler = () => (window as HostWindow).webkit?.messageHandlers?.keys
const tell = (text: string) => handler()?.postMessage(text)

let isWantedAgain = false

/**
 * Where an input method writes the letters, it has to get the first one too, once a field has the focus: asks for the key
 * again that was just pressed. Returns false where there is no such need.
 */
export function repeatKey(): boolean {
  return (isWantedAgain = handler() !== undefined)
}

const isField = (target: EventTarget | null) => target instanceof Element && target.matches('input, textarea')

function answer() {
  tell(isWantedAgain ? 'again' : 'done')
  isWantedAgain = false
}

/** Less than the window keeps the next keys for. */
const DRAWN_WITHIN_MS = 2000
const LOOK_AGAIN_MS = 20
const isDrawn = () => document.querySelector('main:not([inert])') !== null

/** A shelf that was hidden is drawn a moment after its window has the keyboard: nobody has heard the letter before. */
function answerOnceDrawn(end: number) {
  if (isDrawn()) tell('again')
  else if (Date.now() > end) tell('done')
  else setTimeout(answerOnceDrawn, LOOK_AGAIN_MS, end)
}

/** Tells the window when this page has dealt with a letter: until then it keeps the next keys. To be called once. */
export function answerKeys() {
  window.addEventListener(
    'keydown',
    ({ key, target }) => {
      if (!handler() || [...key].length !== 1) return
      if (!isDrawn() && !isField(target)) answerOnceDrawn(Date.now() + DRAWN_WITHIN_MS)
      // Once all listeners of the press have run.
      else setTimeout(answer)
    },
    true,
  )
  window.addEventListener('focusin', ({ target }) => tell(isField(target) ? 'in a field' : 'elsewhere'))
  window.addEventListener('focusout', () => tell('elsewhere'))
}
