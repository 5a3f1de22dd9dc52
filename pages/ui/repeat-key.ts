interface HostWindow {
  webkit?: { messageHandlers?: { repeatKey?: { postMessage(letter: string): void } } }
}

/**
 * Where an input method writes the letters, it has to get the first one too, once a field has the focus: asks for that
 * key press again. Returns false where there is no such need.
 */
export function repeatKey(letter: string): boolean {
  const handler = (window as HostWindow).webkit?.messageHandlers?.repeatKey
  handler?.postMessage(letter)
  return handler !== undefined
}
