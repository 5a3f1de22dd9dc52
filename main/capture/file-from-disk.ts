import { stat } from 'node:fs/promises'
import type { ClipboardItem } from '../../packages/shared/clip.ts'
import type { CaptureContext } from './capture-context.ts'
import { thisDevice } from './describe-copy.ts'
import { buildFileClipFromPaths } from './files/file-clips.ts'

/** Stores a finished screen recording that could not go through the clipboard. Null when the file is not there. */
export async function captureFileFromDisk(
  { database, isOver }: CaptureContext,
  platform: NodeJS.Platform,
  filePath: string,
  sourceApp = 'Screen Recordings',
): Promise<ClipboardItem | null> {
  if (!(await stat(filePath).catch(() => null))) return null
  const clip = await buildFileClipFromPaths([filePath], { autoCaptured: true, captureKind: 'screen-recording' })
  const copy = await database.prepareCopy(clip)
  return isOver() ? null : copy.store(thisDevice(platform), sourceApp)
}
