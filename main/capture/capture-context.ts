import type { ClipboardItem, ItemMetadata } from '../../packages/shared/clip.ts'
import type { ClipDownloadProgress } from '../../packages/shared/vellumate-api.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import type { AssetStore } from './files/asset-store.ts'

export interface ClipProgress extends ClipDownloadProgress {
  phase: 'hydrate'
}

/** What the rest of the program hears of capture. */
export interface CaptureCallbacks {
  /** A copy was stored; again, with `sourceKnown`, when its source application has been added. */
  onCapture(clip: ClipboardItem, sourceKnown?: boolean): void
  /** Nothing tells where a copy came from: there is no more to wait for. */
  onSourceUnknown(id: string): void
  /** The clipboard holds this clip, though nobody has copied it now: since before the start, or put back by the desktop. */
  onStillThere(id: string): void
  /** The clipboard holds something that is no clip: it was not kept. */
  onNotKept(): void
  /** Something was found out about a stored clip. */
  onItemUpdate(clip: ClipboardItem): void
  /** Copies wait in memory for space on the disk. */
  onDiskFull(): void
  onCaptureStart(): void
  onCaptureSettled(): void
  onClipProgress(progress: ClipProgress): void
  /** Retention erased clips. */
  onRetained(erased: { id: string; hash: string }[]): void
  /** A stored clip turned out to be one that the user wants ignored. */
  onRejectedCapture(clip: { id: string; hash: string }): void
}

/** What everything around a capture works with. */
export interface CaptureContext {
  readonly database: ClipboardDatabase
  readonly assetStore: AssetStore
  /** Calls the listener of that name; one that throws stops nothing here. */
  tell<Name extends keyof CaptureCallbacks>(name: Name, ...args: Parameters<CaptureCallbacks[Name]>): void
  /** The monitor was stopped: the library may be closed. */
  isOver(): boolean
}

/** Whether a clip can still be added to. One in Recently Deleted stays as it was. */
export const isPresent = ({ database, isOver }: CaptureContext, id: string): boolean => !isOver() && database.isLive(id)

/** Adds what was found out about a clip and announces the change; null when the clip has gone. */
export function addToClip(context: CaptureContext, id: string, found: ItemMetadata): ClipboardItem | null {
  if (!isPresent(context, id)) return null
  context.database.mergeItemMetadata(id, found)
  return announce(context, id)
}

export function announce(context: CaptureContext, id: string): ClipboardItem | null {
  const clip = context.database.getItem(id)
  if (clip) context.tell('onItemUpdate', clip)
  return clip
}
