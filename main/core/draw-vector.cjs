/**
 * Draws a vector picture, from standard input, as a PNG to standard output; the argument is its longer side, 0 for its own
 * size. A process of its own, since the engine cannot be stopped while it draws, and some pictures would take it hours:
 * it ends itself after some seconds of processor time, which a busy machine takes longer to give.
 * The sources run it as it stands, so it is plain JavaScript.
 */
const sharp = require('sharp')

const MOST_PX = 4096
const USUAL_DENSITY = 72
const DRAWING_LIMIT_MS = 4000

setInterval(() => {
  const { user, system } = process.cpuUsage()
  if (user + system > DRAWING_LIMIT_MS * 1000) process.kill(process.pid, 'SIGKILL')
}, 100).unref()

async function draw(bytes, side) {
  const { width, height } = await sharp(bytes).metadata()
  const longer = Math.max(width, height)
  const wanted = Math.min(MOST_PX, side || longer)
  const density = Math.min(10_000, Math.max(1, (USUAL_DENSITY * wanted) / longer))
  const drawing = sharp(bytes, { density, failOn: 'none' })
  return drawing.resize(wanted, wanted, { fit: 'inside', withoutEnlargement: !side }).png().toBuffer()
}

const chunks = []
process.stdin.on('data', (chunk) => chunks.push(chunk))
process.stdin.on('end', () => {
  draw(Buffer.concat(chunks), Number(process.argv[2])).then(
    (png) => process.stdout.write(png),
    () => (process.exitCode = 1), // No picture: the caller goes on without it.
  )
})
