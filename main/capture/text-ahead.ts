import { setImmediate as nextTurn } from 'node:timers/promises'
import type { CapturedClip, ItemMetadata } from '../../packages/shared/clip.ts'
import { LONG_TEXT } from '../library/store/clip-content.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import { analyseText } from './describe-copy.ts'

/** What a text takes before it can be stored. */
export interface TextAhead {
  /** What it tells by itself. */
  found: ItemMetadata
  /** Only of a long text. */
  sealedContent?: string
}

export const isLongText = ({ type, content }: CapturedClip) => type !== 'image' && content.length >= LONG_TEXT

/** Lets everything else go on between two steps with a long text, each of which takes some milliseconds. */
export async function takeBreath(clip: CapturedClip): Promise<void> {
  if (isLongText(clip)) await nextTurn()
}

/** Does beforehand what storing a long text would otherwise hold everything up for. */
export async function prepareText({ store }: ClipboardDatabase, clip: CapturedClip): Promise<TextAhead> {
  if (!isLongText(clip)) return { found: analyseText(clip) }
  await nextTurn()
  const sealedContent = await store.cipher.encryptAhead(clip.content)
  await nextTurn()
  const found = analyseText(clip)
  await nextTurn()
  return { found, sealedContent }
}
