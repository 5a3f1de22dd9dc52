const FRAMES = '⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏'
/** What ends sooner needs no line. */
const SHOWN_AFTER_MS = 300
const FRAME_MS = 100

/** Lets a line with the seconds move in the terminal until the work has ended. */
export async function showProgress(what, work) {
  const { stdout } = process
  if (!stdout.isTTY) return work
  const start = Date.now()
  const draw = () => {
    const time = Date.now() - start
    if (time < SHOWN_AFTER_MS) return
    const frame = FRAMES[Math.floor(time / FRAME_MS) % FRAMES.length]
    stdout.write(`\r${frame} ${what} … ${Math.floor(time / 1000)} s`)
  }
  const timer = setInterval(draw, FRAME_MS)
  try {
    return await work
  } finally {
    clearInterval(timer)
    if (Date.now() - start >= SHOWN_AFTER_MS) stdout.write('\r\x1b[K')
  }
}
