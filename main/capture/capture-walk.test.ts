import { afterEach, expect, it, vi } from 'vitest'
import { libraryFolder, PIXEL } from '../../test/library-fixture.ts'
import { randomOf } from '../../test/seeded-random.ts'
import type { ClipboardFlavours } from '../../platform/clipboard.ts'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import { dataUrlBytes } from '../core/pictures.ts'
import { ClipboardMonitor } from './clipboard-monitor.ts'
import { SharedClipboard } from './clipboard/shared-clipboard.ts'
import { writeToClipboard } from './clipboard/write-clipboard.ts'

const SEEDS = Array.from({ length: 12 }, (_, place) => place + 1)
const STEPS = 30
/** As long as anything is put back at once, nobody can tell it from a copy of the user's. */
const APART_MS = 6000
/** A desktop's clipboard manager answers like this for a program that has ended. */
const BY_MANAGER = { raw: { MULTIPLE: Buffer.alloc(0) } }

/** What programs offer, and how the clip begins that it becomes. */
const COPIES: readonly (ClipboardFlavours & { becomes: string })[] = [
  { text: 'words', becomes: 'text words' },
  { text: 'words', html: '<b>words</b>', becomes: 'text words' },
  { text: 'words', html: '<a href="https://a.example/">words</a>', becomes: 'text words' },
  { text: 'a\tb', becomes: 'text a\tb' },
  { text: 'a\tb', html: '<table><tr><td>a<td>b</table>', becomes: 'html <table>' },
  { text: import.meta.filename, becomes: `text ${import.meta.filename}` },
  { raw: { 'text/uri-list': Buffer.from(import.meta.url) }, becomes: 'file ["' },
  { image: dataUrlBytes(PIXEL)!, becomes: 'image ' },
]

afterEach(() => void vi.useRealTimers())

it.each(SEEDS)('takes the user’s copies for new ones and nothing else, in whatever order (%d)', async (seed) => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const random = randomOf(seed)
  const folder = libraryFolder()
  const library = folder.open()
  const { clipboard: system } = createMemoryDesktop()
  const lookups = { foregroundSource: async () => null!, entities: async () => null, unfurl: async () => null }
  let clipboard: SharedClipboard
  let monitor: ClipboardMonitor
  const start = () => {
    clipboard = new SharedClipboard(system)
    monitor = new ClipboardMonitor({
      database: library,
      clipboard,
      lookups: { ...lookups, picture: async () => null },
    })
    monitor.start()
  }
  const look = async () => {
    for (let copy = 0; copy < 3; copy++) await monitor.captureNow()
  }
  const clips = () => library.getAllItems().map(({ id, copyCount }) => `${id} ${copyCount}`)
  const paste = () => {
    const clip = random.one(library.getAllItems())
    return clip && writeToClipboard(clipboard, library.getItem(clip.id)!)
  }

  let step = 0
  /** What the program offers that the user copied in last; none after anything else was put there. */
  let offered: ClipboardFlavours | undefined
  const newCopies = {
    copy() {
      const { becomes, ...flavours } = random.one(COPIES)!
      system.copy((offered = flavours))
      return becomes
    },
    async 'copy right before a paste'() {
      system.copy({ text: `hasty ${step}` })
      await paste()
      return `text hasty ${step}`
    },
    async 'copy while it is off'() {
      // Of what the rules refused nothing is noted: it could not be told from a new copy.
      system.copy({ text: 'not refused' })
      await look()
      monitor.stop()
      vi.advanceTimersByTime(APART_MS)
      system.copy({ text: `while off ${step}` })
      start()
      return `text while off ${step}`
    },
  }
  const others = {
    paste,
    'start anew'() {
      monitor.stop()
      start()
    },
    async 'copy in a pause'() {
      monitor.setCapturePolicy({ pausedUntil: -1 })
      system.copy(random.one(COPIES)!)
      if (random.next() < 0.5) await look()
      if (random.next() < 0.5) await paste()
      await look()
      monitor.setCapturePolicy({ pausedUntil: 0 })
    },
    async 'end the program'() {
      const { text, html } = offered ?? {}
      if (!text) return
      if (random.next() < 0.5) return system.copy({ text, ...(html && { html }), ...BY_MANAGER })
      system.copy({})
      if (random.next() < 0.5) await look()
      system.copy({ text })
    },
  }

  start()
  const story: string[] = []
  for (; step < STEPS; step++) {
    vi.advanceTimersByTime(APART_MS)
    const deleted = random.next() < 0.2 && random.one(library.getAllItems())
    if (deleted) library.softDeleteItem(deleted.id)
    const before = clips()
    const isNew = random.next() < 0.5
    const name = random.one(Object.keys(isNew ? newCopies : others))!
    story.push(`${deleted ? `delete ${deleted.content.slice(0, 9)}, ` : ''}${name}`)
    if (isNew) {
      offered = undefined
      const becomes = await newCopies[name as keyof typeof newCopies]()
      await look()
      const [newest] = library.getAllItems()
      expect(`${newest?.type} ${newest?.content}`.slice(0, becomes.length), story.join('; ')).toBe(becomes)
    } else {
      await others[name as keyof typeof others]()
      await look()
      offered = undefined
      expect(clips(), story.join('; ')).toEqual(before)
    }
  }
  monitor!.stop()
  await new Promise(setImmediate)
  folder.remove()
})
