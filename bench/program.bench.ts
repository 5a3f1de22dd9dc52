import { spawn } from 'node:child_process'
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import sharp from 'sharp'
import { ClipboardDatabase } from '../main/library/clipboard-database.ts'
import { runRotatingBackup } from '../main/library/upkeep/backups.ts'
import { appFolders, builtPath, programFolder } from '../platform/folders.ts'
import { freePort } from '../test/free-port.ts'
import { OtherProgram } from '../test/other-program.ts'
import { memoryByProcess } from '../test/process-memory.ts'
import { processorSeconds } from '../test/processor-time.ts'
import { RunningProgram } from '../test/running-program.ts'
import { startTestDisplay, type TestDisplay } from '../test/virtual-display.ts'
import { fillLibrary, writtenClips } from './written-library.ts'
import type { Figure } from './figure.ts'

const CLIPS = 10_000
const COPIES = 300
const PASTES = 100
const SUMMONS = 12
const BACKUPS = 7
const DAY_MS = 24 * 3_600_000
/** After a start; what it leaves to do in the library begins later. */
const SHELF_DRAWN_MS = 2500
/** As long as what a start leaves to do, the check of the whole library included. */
const AFTER_START_MS = 120_000
const SETTINGS = { settingsVersion: 12, hasOnboarded: true, historyRetentionCount: 0, historyRetentionDays: 0 }
/** A column through the first card of the shelf, which stands on the lower edge of a screen of 1440 × 900. */
const COLUMN = { x: 300, y: 522, width: 2, height: 378 }

/** The line that tells when the program heard of the keys. */
const PRESSED = /\[(.+?)\] shortcut callback fired/g

const median = (times: readonly number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!

async function until<Answer>(look: () => Answer | undefined | false | null, limitMs = 20_000): Promise<Answer> {
  for (const end = Date.now() + limitMs; Date.now() < end; await wait(1)) {
    const answer = look()
    if (answer) return answer
  }
  throw new Error('It did not happen')
}

/** Films the column, some 100 pictures a second; answers when a colour was first to be seen in it. */
function film(display: string) {
  const { x, y, width, height } = COLUMN
  const size = ['-framerate', '120', '-draw_mouse', '0', '-video_size', `${width}x${height}`]
  const source = ['-f', 'x11grab', ...size, '-i', `${display}+${x},${y}`]
  const picture = ['-vsync', 'passthrough', '-flush_packets', '1', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-']
  const camera = spawn('ffmpeg', ['-loglevel', 'error', ...source, ...picture], { stdio: ['ignore', 'pipe', 'ignore'] })
  const bytes = width * height * 3
  let rest = Buffer.alloc(0)
  let look = (_picture: Buffer) => {}
  camera.stdout.on('data', (piece: Buffer) => {
    rest = Buffer.concat([rest, piece])
    for (; rest.length >= bytes; rest = rest.subarray(bytes)) look(rest.subarray(0, bytes))
  })
  return {
    seen: (matches: (picture: Buffer) => boolean) =>
      new Promise<number>((resolve) => {
        look = (picture) => {
          if (!matches(picture)) return
          look = () => {}
          resolve(Date.now())
        }
      }),
    stop: () => camera.kill(),
  }
}

async function timeStarts(): Promise<{ program: RunningProgram; time: number }> {
  const times: number[] = []
  for (;;) {
    const start = performance.now()
    const program = await RunningProgram.start()
    times.push(performance.now() - start)
    if (times.length === 5) return { program, time: median(times) }
    await program.quit()
  }
}

/** From the key that reaches the program to the shelf, and to the card of what was copied just before. */
async function timeSummons(display: TestDisplay, other: OtherProgram) {
  const camera = film(process.env.DISPLAY!)
  const log = join(appFolders().data, 'logs/overlay.log')
  const shelf: number[] = []
  const card: number[] = []
  for (let round = 0; round < SUMMONS; round++) {
    const colour = Buffer.from([round * 16 + 7, 200, 90])
    await other.copy({ UTF8_STRING: `#${colour.toString('hex')}` })
    await wait(700)
    let background: Buffer | undefined
    const inSight = camera.seen((picture) => {
      background ??= Buffer.from(picture)
      return !picture.equals(background)
    })
    await wait(50)
    await display.run('xdotool', 'key', 'ctrl+shift+v')
    const shown = await inSight
    const painted = await camera.seen((picture) => picture.includes(colour))
    const pressed = Date.parse([...readFileSync(log, 'utf8').matchAll(PRESSED)].at(-1)![1]!)
    shelf.push(shown - pressed)
    card.push(painted - pressed)
    await wait(500)
    await display.run('xdotool', 'key', 'Escape')
    await wait(500)
  }
  camera.stop()
  return { first: shelf[0]!, shelf: median(shelf), card: median(card) }
}

/**
 * From Enter on the shelf until the text stands in the program that was in front. Some press Enter with the shelf hardly
 * there, others look at it first: an Enter that pastes nothing is lost.
 */
async function timePastes(display: TestDisplay): Promise<{ time: number; lost: number }> {
  const field = await display.openTextField()
  const times: number[] = []
  for (let round = 0; round < PASTES; round++) {
    await display.run('xdotool', 'key', 'ctrl+shift+v')
    await wait(150 + ((round * 7) % 10) * 100)
    const before = field.text()
    const start = performance.now()
    await display.run('xdotool', 'key', 'Return')
    const isThere = () => field.text() !== before
    while (!isThere() && performance.now() - start < 3000) await wait(1)
    if (isThere()) times.push(performance.now() - start)
    else await display.run('xdotool', 'key', 'Escape')
    await wait(300)
  }
  return { time: median(times), lost: PASTES - times.length }
}

/** What people copy in an hour: texts, and now and then a picture of a window. */
async function copyForAnHour(program: RunningProgram, other: OtherProgram): Promise<void> {
  const stored = () => program.log.split('[clipboard] stored').length
  for (const [place, { content }] of [...writtenClips(COPIES, 0)].entries()) {
    const before = stored()
    if (place % 20 > 0) await other.copy({ UTF8_STRING: `${place}: ${content}` })
    else {
      const noise = { type: 'gaussian', mean: 120, sigma: place + 9 } as const
      const picture = sharp({ create: { width: 1200, height: 800, channels: 3, background: 'white', noise } })
      await other.copy({ 'image/png': await picture.png().toBuffer() })
    }
    await until(() => stored() > before)
  }
}

const megabytes = (path: string): number => {
  const status = lstatSync(path)
  if (!status.isDirectory()) return status.size / 1e6
  return readdirSync(path).reduce((sum, name) => sum + megabytes(join(path, name)), 0)
}

/** The library as it lies on the disk, alone and with its daily copies of a week. */
async function measureDisk() {
  const library = new ClipboardDatabase()
  await library.finishChanges()
  const now = Date.now()
  for (let day = 1; day <= BACKUPS; day++) await runRotatingBackup(library, now + day * DAY_MS)
  const file = library.path
  library.close()
  const alone = megabytes(file)
  return { alone, withBackups: alone + megabytes(join(appFolders().data, 'backups')) }
}

/** What `npm start` puts on a disk: the packages that it needs, those for tests left out, and what it builds. */
function measureInstallation(): number {
  const folder = programFolder()
  const { packages } = JSON.parse(readFileSync(join(folder, 'package-lock.json'), 'utf8')) as {
    packages: Record<string, { dev?: boolean }>
  }
  const nested = (path: string) => Object.keys(packages).filter((other) => other.startsWith(`${path}/node_modules/`))
  const own = (path: string): number => {
    const all = existsSync(join(folder, path)) ? megabytes(join(folder, path)) : 0
    const inside = nested(path).filter((one) => !nested(path).some((other) => one.startsWith(`${other}/`)))
    return inside.reduce((rest, one) => rest - (existsSync(join(folder, one)) ? megabytes(join(folder, one)) : 0), all)
  }
  const needed = Object.keys(packages).filter((path) => path && !packages[path]!.dev)
  const built = readdirSync(builtPath('')).filter((name) => !name.startsWith('bench'))
  return (
    needed.reduce((sum, path) => sum + own(path), 0) + built.reduce((sum, name) => sum + megabytes(builtPath(name)), 0)
  )
}

export default async function measure(): Promise<Figure[]> {
  const display = await startTestDisplay()
  process.env.VELLUMATE_RENDERER_PORT = String(await freePort())
  for (const folder of ['Desktop', 'Documents', 'Downloads', 'Pictures', 'Videos'])
    mkdirSync(join(display.home, folder))
  fillLibrary(CLIPS)
  writeFileSync(join(appFolders().data, 'settings.json'), JSON.stringify(SETTINGS))
  // The first start ever also does what is done once.
  const first = await RunningProgram.start()
  await until(() => first.log.includes('integrity check: ok'), 60_000)
  await wait(5000)
  await first.quit()
  const disk = await measureDisk()

  const { program, time: start } = await timeStarts()
  const used = () => processorSeconds(program.process.pid!)
  const memory = () => memoryByProcess(program.process.pid!)
  await wait(SHELF_DRAWN_MS)
  const atStart = used()
  await wait(4000)
  const fresh = memory()
  await wait(AFTER_START_MS - 4000)
  const afterStart = used()
  await wait(AFTER_START_MS)
  const idle = used() - afterStart

  const other = await OtherProgram.open()
  await wait(500)
  const summons = await timeSummons(display, other)
  const paste = await timePastes(display)
  await copyForAnHour(program, other)
  await wait(5000)
  const afterCopies = memory()

  other.end()
  await program.quit()
  await display.stop()
  const sum = (parts: Map<string, number>) => [...parts.values()].reduce((all, part) => all + part, 0)
  const parts = (memory: Map<string, number>) =>
    [...memory]
      .filter(([, size]) => size > 5)
      .map(([process, size]): Figure => ({ name: `  of it ${process}`, value: size, unit: 'MB' }))
  const clips = `${CLIPS.toLocaleString('en')} clips`
  return [
    { name: `start until the shortcut works, ${clips}`, value: start, unit: 'ms', aim: 350 },
    { name: 'processor time of a start, until the shelf is drawn', value: atStart, unit: 's' },
    { name: 'processor time of the two minutes after it', value: afterStart - atStart, unit: 's', aim: 0.5 },
    { name: 'processor time of two idle minutes', value: idle, unit: 's', aim: 0.25 },
    { name: 'memory of all processes after the start', value: sum(fresh), unit: 'MB', aim: 300 },
    ...parts(fresh),
    {
      name: `memory in use: after ${PASTES + SUMMONS} showings, ${PASTES} pastes, ${COPIES} copies`,
      value: sum(afterCopies),
      unit: 'MB',
      aim: 380,
    },
    ...parts(afterCopies),
    { name: `library of ${clips} on the disk`, value: disk.alone, unit: 'MB', aim: 60 },
    { name: '  with the backups of a week', value: disk.withBackups, unit: 'MB', aim: 250 },
    { name: 'installed by npm start', value: measureInstallation(), unit: 'MB', aim: 600 },
    { name: 'shortcut to the shelf in sight, first', value: summons.first, unit: 'ms', note: 'after 4 idle minutes' },
    { name: 'shortcut to the shelf in sight, again', value: summons.shelf, unit: 'ms', aim: 100 },
    { name: 'shortcut to the clip copied just before', value: summons.card, unit: 'ms' },
    {
      name: 'Enter to the text in the other window',
      value: paste.time,
      unit: 'ms',
      aim: 450,
      note: 'of which 300 are given',
    },
    { name: `Enters lost in ${PASTES} pastes`, value: paste.lost, unit: 'times', aim: 0 },
  ]
}
