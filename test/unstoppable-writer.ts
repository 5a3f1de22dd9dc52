// Started by nothing-is-lost.test.ts, and killed by it at any moment: works on the library as fast as it can, and
// tells before and after each call what should be there.
import { createHash, randomBytes, randomInt } from 'node:crypto'
import { writeSync } from 'node:fs'
import { ClipboardDatabase } from '../main/library/clipboard-database.ts'

export interface WrittenClip {
  id: string
  /** A word that only this clip holds. */
  word: string
  type: 'text' | 'image'
  sha256: string
  copyCount: number
  isTrashed: boolean
  isErased: boolean
}

/** What one clip is, or what a change makes of many. */
export type Told = { state: 'doing' | 'done' } & (
  { clip: WrittenClip } | { ids: string[]; after: Partial<WrittenClip> }
)

const library = new ClipboardDatabase()
const clips: WrittenClip[] = []
const write = (told: Told) => writeSync(1, `${JSON.stringify(told)}\n`)
const tell = (state: Told['state'], clip: WrittenClip) => write({ state, clip })

/** What a clip should be after the call is told first: a call that was cut off may have happened or not. */
function change(clip: WrittenClip, after: Partial<WrittenClip>, call: () => unknown): void {
  tell('doing', clip)
  call()
  Object.assign(clip, after)
  tell('done', clip)
}

function add(): void {
  const type = randomInt(3) === 0 ? 'image' : 'text'
  const word = `w${randomBytes(8).toString('hex')}`
  const bytes = randomBytes(randomInt(1, type === 'image' ? 300_000 : 20_000)).toString('base64')
  const content = type === 'image' ? `data:image/png;base64,${bytes}` : `${word} ${bytes}`
  const sha256 = createHash('sha256').update(content).digest('hex')
  const clip: WrittenClip = { id: word, word, type, sha256, copyCount: 1, isTrashed: false, isErased: false }
  const store = () => library.upsertItem({ id: word, type, content, title: word, preview: word, hash: word })
  change(clip, {}, store)
  if (type === 'image') change(clip, {}, () => library.offloadImageToDisk(word))
  else if (randomInt(2)) change(clip, { copyCount: 2 }, store)
  clips.push(clip)
}

function alter(clip: WrittenClip): void {
  if (clip.isErased) return
  const { id } = clip
  if (clip.isTrashed) {
    if (randomInt(2)) change(clip, { isTrashed: false }, () => library.restoreDeletedItemLocal(id))
    else change(clip, { isErased: true }, () => library.purgeDeletedItemLocal(id))
  } else if (randomInt(2)) change(clip, { isTrashed: true }, () => library.softDeleteItem(id))
  else
    change(clip, {}, () =>
      library.mergeItemMetadata(id, { caption: `told ${randomInt(1000)}`, sensitive: !randomInt(9) }),
    )
}

let isBusy = false

/** Clears the history, or restores or empties the bin, while copies go on. */
async function changeMany(): Promise<void> {
  isBusy = true
  const live = (await library.listLiveClipFlags()).map(({ id }) => id)
  const trashed = library.listRecentlyDeletedLocal().map(({ id }) => id)
  const [ids, after, change] = [
    [live, { isTrashed: true }, () => library.trashRowsForClear(live)] as const,
    [trashed, { isTrashed: false }, library.restoreAllTrashedLocal] as const,
    [trashed, { isErased: true }, library.purgeAllDeletedLocal] as const,
  ][randomInt(5) >> 1]!
  write({ state: 'doing', ids, after })
  await change()
  for (const clip of clips) if (ids.includes(clip.id)) Object.assign(clip, after)
  write({ state: 'done', ids, after })
  isBusy = false
}

function work(): void {
  add()
  if (!isBusy && clips.length > 5) alter(clips[randomInt(clips.length)]!)
  if (!isBusy && clips.length % 10 === 0) void changeMany()
  setImmediate(work) // The passes of the open library run in between.
}
work()
