import { setTimeout as wait } from 'node:timers/promises'
import type { DesktopWindow } from '../../../platform/windows.ts'

/** On a busy machine a sound page takes seconds, and replaced, it would lose what is being typed into it. */
const ANSWER_WITHIN_MS = 5000

/** The shelf is there for the user, and hears keys. */
const DRAWN = 'document.querySelector("main:not([inert])") !== null'
const DRAWN_WITHIN_MS = 1000
const LOOK_AGAIN_MS = 10

type PaintAnswer = 'true' | 'false' | 'error' | 'timeout'

async function askPage(window: DesktopWindow): Promise<PaintAnswer> {
  try {
    return (await window.evaluate('Boolean(document.body)', true)) === true ? 'true' : 'false'
  } catch {
    return 'error'
  }
}

/** Whether the page behind a window has anything to draw; one that is stuck does not answer in time. */
export async function askWhetherPainted(window: DesktopWindow): Promise<PaintAnswer> {
  // A page half loaded has no body yet and is none the worse for it.
  if (window.isLoading) await new Promise<void>((resolve) => void window.once('page-loaded', resolve))
  let timer: NodeJS.Timeout | undefined
  const timeout = new Promise<PaintAnswer>((resolve) => {
    timer = setTimeout(() => resolve('timeout'), ANSWER_WITHIN_MS)
  })
  const answer = await Promise.race([askPage(window), timeout])
  clearTimeout(timer)
  return answer
}

/** Waits until the page has drawn the shelf; one that is stuck, or shows something else, is not waited for long. */
export async function waitUntilDrawn(window: DesktopWindow): Promise<void> {
  const end = Date.now() + DRAWN_WITHIN_MS
  while (Date.now() < end && !(await window.evaluate(DRAWN).catch(() => true))) await wait(LOOK_AGAIN_MS)
}
