import { spawn } from 'node:child_process'
import { createHash, randomInt } from 'node:crypto'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { libraryFolder } from '../../test/library-fixture.ts'
import type { ClipboardDatabase } from './clipboard-database.ts'
import type { Told, WrittenClip } from '../../test/unstoppable-writer.ts'

// Inside the project, so that the bundle finds its packages.
const writer = fileURLToPath(new URL(`../../build/unstoppable-writer-${process.pid}.mjs`, import.meta.url))
let folder: ReturnType<typeof libraryFolder>
beforeEach(() => {
  folder = libraryFolder()
})
afterEach(() => {
  folder.remove()
  rmSync(writer, { force: true })
})

/** Lets the writer work for a while and kills it; answers what it told of its clips, in order. */
async function writeAndDie(): Promise<Told[]> {
  const child = spawn(process.execPath, [writer], { stdio: ['ignore', 'pipe', 'inherit'] })
  const wanted = randomInt(1, 60)
  let told = ''
  const isEnough = new Promise<void>((resolve) =>
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      told += text
      if (told.split('\n').length > wanted) resolve()
    }),
  )
  const ended = new Promise((resolve) => child.once('close', resolve))
  await isEnough
  await pause(randomInt(5))
  child.kill('SIGKILL')
  await ended
  return told
    .slice(0, told.lastIndexOf('\n') + 1)
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line))
}

/** Each clip is as it was last stored, and found by its word unless it was deleted. */
function expectWhole(library: ClipboardDatabase, clips: readonly WrittenClip[]): void {
  for (const clip of clips) {
    const item = library.getItem(clip.id)
    if (clip.isErased) {
      expect(item).toBeNull()
      continue
    }
    expect(item).toMatchObject({ type: clip.type, title: clip.word, preview: clip.word, copyCount: clip.copyCount })
    expect(createHash('sha256').update(item!.content).digest('hex')).toBe(clip.sha256)
    expect(library.isTrashed(clip.id)).toBe(clip.isTrashed)
    const found = clip.isTrashed ? [clip.id] : library.search({ query: clip.word }).map(({ id }) => id)
    expect(found).toEqual([clip.id])
  }
}

test('whenever the program is killed, every clip that was stored is there, whole and found', async () => {
  await build({
    entryPoints: [join(import.meta.dirname, '../../test/unstoppable-writer.ts')],
    outfile: writer,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
    logLevel: 'warning',
  })
  const clips = new Map<string, WrittenClip>()
  const change = (ids: readonly string[], after: Partial<WrittenClip>) => {
    for (const id of ids) if (clips.has(id)) clips.set(id, { ...clips.get(id)!, ...after })
  }
  const old = folder.open()
  for (let number = 0; number < 600; number++) {
    const word = `old${number}x`
    old.upsertItem({ id: word, content: word, title: word, preview: word, hash: word })
    const sha256 = createHash('sha256').update(word).digest('hex')
    clips.set(word, { id: word, word, type: 'text', sha256, copyCount: 1, isTrashed: false, isErased: false })
  }
  old.close()
  for (let round = 0; round < 12; round++) {
    const told = await writeAndDie()
    let cutOff: Told | undefined
    for (const one of told) {
      if ('clip' in one) clips.set(one.clip.id, one.clip)
      else cutOff = one
      if ('ids' in one && one.state === 'done') change(one.ids, one.after)
    }
    // The last call may have been cut off: what it did is unknown, and checked by nobody.
    const last = told.at(-1)!
    if ('clip' in last && last.state === 'doing') clips.delete(last.clip.id)

    const library = folder.open()
    // A change of many clips that was cut off has happened to all of them now, or to none.
    await library.finishChanges()
    if (cutOff && 'ids' in cutOff && cutOff.state === 'doing') {
      const known = cutOff.ids.filter((id) => clips.has(id))
      const { after } = cutOff
      const hasHappened = known.some((id) =>
        after.isErased ? !library.getHashForId(id) : library.isTrashed(id) === after.isTrashed,
      )
      if (hasHappened) change(known, after)
    }
    library['store'].db.exec("INSERT INTO clipboard_items_fts(clipboard_items_fts, rank) VALUES ('integrity-check', 1)")
    expect(library['store'].db.pragma('integrity_check', { simple: true })).toBe('ok')
    const touched = new Set(told.flatMap((one) => ('clip' in one ? one.clip.id : [...one.ids])))
    expectWhole(
      library,
      [...clips.values()].filter(({ id }) => touched.has(id)),
    )
    library.close()
  }
  // Once for all: it takes long, and what is lost stays lost.
  expectWhole(folder.open(), [...clips.values()])
})
