/** What lay on the clipboard last: when it still lies there at the next start, nobody has copied it anew. */
import { createHmac, randomBytes } from 'node:crypto'
import type { CapturedClip, ClipboardItem } from '../../../packages/shared/clip.ts'
import { computeClipHash, contentHash } from '../../core/content-hash.ts'
import { PersistedStore } from '../../core/persisted-store.ts'
import { dataUrlBytes } from '../../core/pictures.ts'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'
import { storedPaths } from '../files/file-clips.ts'
import { toPlainText } from './html-text.ts'

interface LastClipboard {
  salt: string
  hashes: string[]
  clipId: string | null
  /** The user's rules kept it out of the library. Of a short secret, not even a hash is noted: it could be guessed. */
  isRefused: boolean
}

const last = new PersistedStore<LastClipboard>(
  'last-clipboard',
  { salt: '', hashes: [], clipId: null, isRefused: false },
  { isLasting: false },
)

type Copy = Pick<CapturedClip, 'type' | 'content'> & Partial<ClipboardItem>

/** Hashing all of a long text would be felt. */
const TELLING_LENGTH = 100_000

/** By which a copy is known again when its program has ended: often only the text is left of all its formats. */
function restOf(copy: Copy): string {
  const { type, content, metadata } = copy
  if (type === 'image' && !metadata?.svg) return contentHash(copy)
  const text = type === 'file' ? storedPaths(copy).join('\n') : toPlainText(copy) || String(dataUrlBytes(content) ?? '')
  const whole = text.trim() || content
  return whole.length > TELLING_LENGTH ? whole.slice(0, TELLING_LENGTH) + whole.length : whole
}

/** The same, short and without its words. */
export const hashOfRest = (copy: Copy): string => computeClipHash('text', restOf(copy))

const saltedHash = (copy: Copy, salt: string) => createHmac('sha256', salt).update(restOf(copy)).digest('hex')

function note(facts: Partial<LastClipboard>): void {
  try {
    last.update(facts)
  } catch (error) {
    console.warn('[clipboard] the next start may take what lies there for a new copy:', (error as Error).message)
  }
}

/** Until it `isThere`, the copy is about to be written: should the program end meanwhile, either may lie there. */
export function rememberLast(copy: Copy, { isThere }: { isThere: boolean }): void {
  const { salt, hashes } = last.read()
  const kept = salt || randomBytes(16).toString('hex')
  const hash = saltedHash(copy, kept)
  const before = isThere ? [] : hashes.filter((one) => one !== hash).slice(0, 1)
  note({ salt: kept, hashes: [hash, ...before], isRefused: false })
}

export const rememberRefusal = () => note({ hashes: [], clipId: null, isRefused: true })

export const rememberClipId = (clipId: string | null) => note({ clipId })

/** So does Plasma mark what it puts back when the program ends that offered a newer copy. */
const PUT_BACK = 'application/x-kde-onlyReplaceEmpty'
/** Other devices' copies may have come since. */
const LOOKED_BACK = 20

/** The clip of which this is all or a part, if it is among the newest. */
export function findClipOf(library: Pick<ClipboardDatabase, 'getAllItems'>, copy: Copy): string | null {
  const rest = restOf(copy)
  return library.getAllItems(LOOKED_BACK).find((clip) => restOf(clip) === rest)?.id ?? null
}

export interface LeftOver {
  /** The clip that it is, if it is one. */
  clipId: string | null
  /** The user's rules kept it out, or may have done so. */
  isRefused: boolean
}

/**
 * Tells what lies there without having been copied now; null for everything else. At the first start of this version
 * there is no record, and the library's newest clips tell.
 */
export function findLeftOver(
  library: Pick<ClipboardDatabase, 'getAllItems' | 'hasOnlyDeletedItemWithHash' | 'hashOf'>,
  copy: CapturedClip,
  { formats, isFirstLook }: { formats: readonly string[]; isFirstLook: boolean },
): LeftOver | null {
  const isPutBack = formats.includes(PUT_BACK)
  if (!isFirstLook && !isPutBack) return null
  const { salt, hashes, clipId, isRefused } = last.read()
  // Its source, for which it may have been refused, is no longer known.
  if (isFirstLook && (isRefused || hashes.includes(saltedHash(copy, salt)))) return { clipId, isRefused }
  if (!isPutBack && hashes.length > 0) return null
  const known = findClipOf(library, copy)
  if (known) return { clipId: known, isRefused: false }
  const isKnown = isPutBack || library.hasOnlyDeletedItemWithHash(library.hashOf(copy))
  return isKnown ? { clipId: null, isRefused: true } : null
}
