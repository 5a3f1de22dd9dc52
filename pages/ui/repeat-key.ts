interface HostWindow {
  webkit?: { messageHandlers?: { repeatKey?: { postMessage(key: string): void } } }
}

/** A key that does not come back within this time is lost, and must not hold up the next ones. */
const PATIENCE_MS = 300
/** What browsers call a key that an input method has taken. */
const TAKEN_KEY = 229
/** Letters, and the keys that act on what was typed before them. */
const TYPING_KEY = /^(?:.|Enter|Backspace|Arrow.*)$/u

let awaited: { key: string; until: number }[] = []

/**
 * Where an input method writes the letters, it has to get the first one too, once a field has the focus: asks for that
 * key press again. Returns false where there is no such need.
 */
export function repeatKey(key: string): boolean {
  const handler = (window as HostWindow).webkit?.messageHandlers?.repeatKey
  if (!handler) return false
  awaited.push({ key, until: performance.now() + PATIENCE_MS })
  handler.postMessage(key)
  return true
}

/** Whether a key that came to the field has to wait for an earlier one: it is then asked for again as well. */
export function isAheadOfRepeated({ key, keyCode }: KeyboardEvent): boolean {
  awaited = awaited.filter(({ until }) => until > performance.now())
  const isNext = keyCode === TAKEN_KEY || key === awaited[0]?.key
  if (isNext) awaited.shift()
  return !isNext && awaited.length > 0 && TYPING_KEY.test(key) && repeatKey(key)
}
