import type { DesktopWindow } from '../../../platform/windows.ts'

const ANSWER_WITHIN_MS = 1500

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
