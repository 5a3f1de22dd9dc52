interface HostWindow {
  webkit?: { messageHandlers?: { choosing?: { postMessage(isChoosing: string): void } } }
}

let isChoosing = false

function tell(on: boolean) {
  const handler = (window as HostWindow).webkit?.messageHandlers?.choosing
  isChoosing = on && handler !== undefined
  handler?.postMessage(String(on))
}

/** Runs what a key asks for that may paste: what is typed until then is for the program in front, not for this page. */
export async function choose(work: () => Promise<unknown>) {
  tell(true)
  try {
    await work()
  } finally {
    tell(false)
  }
}

/** Keeps keys from this page that the window keeps for the program in front. */
export function leaveTypedAhead(event: KeyboardEvent) {
  if (!isChoosing) return
  event.preventDefault()
  event.stopImmediatePropagation()
}
