/** The one road of a paste: a clip is made local, written, counted as used, and the keys go to the program in front. */
import { setTimeout as wait } from 'node:timers/promises'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { tellLeftBehind } from '../../../packages/shared/files-left-behind.ts'
import { formatItem, writeToClipboard } from '../../capture/clipboard/write-clipboard.ts'
import { storedPaths } from '../../capture/files/file-clips.ts'
import { getSettings } from '../../core/settings-store.ts'
import type { CoreServices } from '../../services/core-services.ts'
import type { RemoteCopies } from './remote-copies.ts'

/** The overlay gives the focus back first. */
const AFTER_HIDE_MS = 300
/** The user is still letting go of the shortcut. */
const AFTER_SHORTCUT_MS = 200

export type PasteDeps = Pick<
  CoreServices,
  'library' | 'clipboard' | 'syncEngine' | 'overlay' | 'pasteAutomation' | 'pasteTurns' | 'currentClip'
> & { remoteCopies: Pick<RemoteCopies, 'noteLocalCopy'> }

/** Hides the overlay where it is shown, waits until the program in front has the focus, and presses the paste keys. */
async function pressPaste({ overlay, pasteAutomation }: Pick<PasteDeps, 'overlay' | 'pasteAutomation'>) {
  const isShown = overlay.isOverlayVisible()
  if (isShown) overlay.hideOverlay()
  await wait(isShown ? AFTER_HIDE_MS : AFTER_SHORTCUT_MS)
  await pasteAutomation.simulatePaste({ isElsewhere: isShown })
}

interface PasteTurn<Written> {
  /** Puts something on the clipboard, or rejects. */
  write(): Promise<Written>
  /** Whether the paste keys follow. */
  pastes(written: Written): boolean
  /** When the user asked for it, where that was earlier. */
  askedAt?: number
}

/**
 * Pastes once all is pasted that was asked for before: what is written earlier would come in the place of that. Resolves
 * with what was written when the keys are still to come, and with null for a paste that came too late.
 */
export function pasteInTurn<Written>(
  deps: Pick<PasteDeps, 'overlay' | 'pasteAutomation' | 'pasteTurns'>,
  { write, pastes, askedAt = Date.now() }: PasteTurn<Written>,
): Promise<Written | null> {
  return new Promise((resolve, reject) => {
    const turn = deps.pasteTurns.run(async () => {
      if (deps.pasteAutomation.isOutdated(askedAt)) return resolve(null)
      const written = await write()
      resolve(written)
      if (pastes(written)) await pressPaste(deps)
    })
    turn.catch(reject)
  })
}

/** The clip with its picture in full size and its files on this device; rejects when the files cannot be had. */
export async function makeClipLocal(
  { library, syncEngine }: Pick<PasteDeps, 'library' | 'syncEngine'>,
  clip: ClipboardItem,
): Promise<ClipboardItem> {
  if (clip.type === 'file') {
    // One that is missing stays a part of the clip, but nobody can paste it.
    const content = JSON.stringify(await syncEngine.materializeFileClip(clip))
    return { ...(library.getItem(clip.id) ?? clip), content }
  }
  if (clip.type !== 'image' || !clip.metadata.storagePath) return clip
  await syncEngine.resolveFullResImage(clip)
  return library.getItem(clip.id) ?? clip
}

/** Moves a clip to the front. On a full disk it keeps its place: it is on the clipboard, which is what its user waits for. */
function bump({ library }: Pick<PasteDeps, 'library'>, clip: ClipboardItem): ClipboardItem {
  try {
    return library.bumpItem(clip.id) ?? clip
  } catch (error) {
    console.warn('[paste-item] the clip keeps its place in the list:', (error as Error).message)
    return clip
  }
}

interface PasteOptions {
  /** Without formatting, whatever the settings say. */
  isPlain?: boolean
  /** Off where the order of clips must stay, such as under the quick-paste keys. */
  bumpToFront?: boolean
  /** Told what the user should know of a paste that lacks something. */
  tell?(message: string): void
}

/**
 * Puts a clip on the clipboard as the user's newest copy and returns it as it is then stored. Rejects, with the
 * clipboard as it was, when the clip cannot be had or holds nothing to paste.
 */
export async function pasteClip(
  deps: PasteDeps,
  found: ClipboardItem,
  { isPlain = false, bumpToFront = true, tell }: PasteOptions = {},
): Promise<ClipboardItem> {
  deps.library.refuseUnreadable(found)
  let clip = await makeClipLocal(deps, found)
  if (clip.type === 'file') {
    const here = storedPaths(clip).length
    const missing = storedPaths(found).length - here
    if (missing > 0) tell?.(`${missing} of the copied files ${missing === 1 ? 'is' : 'are'} not there any more.`)
    const lacks = tellLeftBehind(clip.metadata, here)
    if (lacks) tell?.(lacks)
  }
  const plainTextOnly = isPlain || getSettings().pasteWithoutFormatting
  const content = isPlain ? formatItem(clip, 'plain').item : clip
  if (!(await writeToClipboard(deps.clipboard, content, { plainTextOnly })))
    throw new Error('This clip holds nothing that can be pasted')

  // What others shared is not in this library: nothing here is newer for it, and no other device needs to hear.
  if (!clip.metadata.shared) {
    if (bumpToFront) clip = bump(deps, clip)
    deps.remoteCopies.noteLocalCopy()
    void deps.syncEngine.publishCopyEvent(clip)
  }
  deps.currentClip.setCurrentClipboardId(clip.id)
  return clip
}
