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

/** Tells the window when this page has dealt with a letter: until then it keeps the next keys. To be called once. */
export function answerKeys() {
  // Once all listeners of the press have run.
  window.addEventListener('keydown', ({ key }) => [...key].length === 1 && setTimeout(answer), true)
  window.addEventListener('focusin', ({ target }) => tell(isField(target) ? 'in a field' : 'elsewhere'))
  window.addEventListener('focusout', () => tell('elsewhere'))
}
