import { readFile } from 'node:fs/promises'
import type { Clipboard } from '../../platform/clipboard.ts'
import { asPng, pictureSize, pngDataUrl } from '../core/pictures.ts'
import { systemTools, type Tools } from '../core/processes.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import { stableImageHash } from '../core/pictures.ts'
import type { SharedClipboard } from './clipboard/shared-clipboard.ts'
import { FILE_READ_TIMEOUT_MS, FolderWatcher, type FileKind } from './folder-watcher.ts'
import { isRecordingName, isScreenshotName, resolveRecordingDirs, resolveScreenshotDirs } from './landing-folders.ts'
import { withinLimit } from '../core/time-limit.ts'

const UNFINISHED_NAME = /\.(?:tmp|part|download)$/i

/** An empty or barely begun video says nothing. */
const MIN_READY_BYTES = 1024
/** Encoders write in bursts. */
const RECORDING_REST_MS = 1000

/** Decoders fill up a picture that breaks off: only its end mark tells that it has been written out. */
const endsAsItShould = (bytes: Buffer): boolean =>
  bytes[0] === 0x89 ? bytes.subarray(-16).includes('IEND') : bytes.includes(Buffer.from([0xff, 0xd9]), -1024)

const readPicture = (path: string): Promise<Buffer> => withinLimit(readFile(path), FILE_READ_TIMEOUT_MS)

function warnOnce(platform: NodeJS.Platform): FileKind['onListingError'] {
  const warned = new Set<string>()
  return (folder, error) => {
    const tag = '[screenshot-watcher]'
    const isRefused = error.code === 'EACCES' || error.code === 'EPERM'
    const isSlow = error.code === undefined
    const warning = `${folder}|${isRefused ? 'refused' : 'slow'}`
    if (error.code === 'ENOENT' || ((isRefused || isSlow) && warned.has(warning))) return
    warned.add(warning)
    if (isSlow) {
      console.warn(
        `${tag} listing ${folder} timed out (iCloud/File Provider stall) — capture continues on other folders`,
      )
    } else if (isRefused) {
      const where =
        platform === 'darwin'
          ? ' (grant "Desktop Folder" / "Pictures Folder" access in System Settings > Privacy & Security > Files and Folders)'
          : ''
      console.warn(
        `${tag} permission denied reading ${folder} — ensure Vellumate can read that folder${where} and restart.`,
      )
    } else console.warn(`${tag} readdir error ${folder} ${error.message}`)
  }
}

/** How long a screenshot may wait to be saved after its desktop has copied it. */
const SAVED_LATE_MS = 60 * 60_000

/** Whether a picture was copied not long ago. Asked between copies: the last one may still be on its way. */
export async function wasJustCopied(
  { clipboard, library }: { clipboard: SharedClipboard; library: Pick<ClipboardDatabase, 'findSamePicture'> },
  picture: Uint8Array,
): Promise<boolean> {
  const [size, dupKey] = await Promise.all([pictureSize(picture), stableImageHash(picture)])
  const copy = { content: pngDataUrl(picture), metadata: { ...size, ...(dupKey && { dupKey }) } }
  return (await clipboard.runExclusively(() => library.findSamePicture({ ...copy, withinMs: SAVED_LATE_MS }))) !== null
}

/** Puts each new screenshot on the clipboard, where capture finds it like any other copy. */
export class ScreenshotWatcher {
  readonly #watcher: FolderWatcher
  /** Look-alike keys of the screenshots that this put on the clipboard: the same one taken again is put there again. */
  readonly #written = new Set<string | null>()
  #onScreenshot: (path: string) => void = () => {}

  /** `wasCopied` returns whether the desktop has already copied a picture by itself. */
  constructor(
    clipboard: Pick<Clipboard, 'write'>,
    tools: Tools = systemTools,
    wasCopied: (picture: Uint8Array) => Promise<boolean> = async () => false,
  ) {
    const kind: FileKind = {
      tag: 'screenshot-watcher',
      otherFolders: 'desktop',
      maxLooks: 25,
      isOfType: (name) => /\.(?:png|jpe?g)$/i.test(name),
      isNamedSo: isScreenshotName,
      resolveDirs: () => resolveScreenshotDirs(tools),
      isWhole: async (path) => endsAsItShould(await readPicture(path).catch(() => Buffer.alloc(0))),
      onListingError: warnOnce(tools.platform),
    }
    this.#watcher = new FolderWatcher(kind, async (path) => {
      try {
        const image = await asPng(await readPicture(path))
        if (!image) return
        const look = await stableImageHash(image)
        if (!this.#written.has(look) && (await wasCopied(image))) return
        this.#written.add(look)
        await clipboard.write({ image })
        if (process.env.VELLUMATE_DEBUG) console.log('[screenshot-watcher] captured screenshot -> clipboard:', path)
        this.#onScreenshot(path)
      } catch (error) {
        console.error('[screenshot-watcher] failed to read', path, (error as Error).message)
      }
    })
  }

  setEnabled = (enabled: boolean): void => this.#watcher.setEnabled(enabled)
  setOnScreenshot = (callback: (path: string) => void): void => void (this.#onScreenshot = callback)
  stop = (): void => this.#watcher.stop()

  /** Resolves when the files that are there already are known. */
  async start(): Promise<void> {
    if (!this.#watcher.isRunning) await this.#watcher.start()
  }
}

/** Hands on each new screen recording once it is finished. */
export class ScreenRecordingWatcher {
  readonly #watcher: FolderWatcher
  #onRecording: (path: string) => unknown = () => {}

  constructor(tools: Tools = systemTools) {
    // Linux desktops record WebM; nothing else lands in their folder for recordings.
    const type = tools.platform === 'linux' ? /\.(?:mov|mp4|m4v|webm)$/i : /\.(?:mov|mp4|m4v)$/i
    const kind: FileKind = {
      tag: 'screen-recording-watcher',
      otherFolders: 'named',
      maxLooks: 150,
      isOfType: (name) => type.test(name),
      isNamedSo: (name) => isRecordingName(name) && !UNFINISHED_NAME.test(name),
      resolveDirs: () => resolveRecordingDirs(tools),
      isWhole: async (_path, size, restedMs) => size >= MIN_READY_BYTES && restedMs >= RECORDING_REST_MS,
    }
    this.#watcher = new FolderWatcher(kind, async (path) => {
      try {
        await this.#onRecording(path)
      } catch (error) {
        console.error('[screen-recording-watcher] capture failed', path, (error as Error).message)
      }
    })
  }

  setEnabled = (enabled: boolean): void => this.#watcher.setEnabled(enabled)
  setOnRecording = (callback: (path: string) => unknown): void => void (this.#onRecording = callback)
  stop = (): void => this.#watcher.stop()

  async start(): Promise<void> {
    this.stop()
    await this.#watcher.start()
  }
}

const SCREENCAPTURE = 'com.apple.screencapture'
const TOOL_LIMIT_MS = 3000

/**
 * macOS shows a floating thumbnail for some seconds before it saves a screenshot. Without it the file is there at once.
 */
export async function applyFastScreenshotCapture(enabled: boolean, tools: Tools = systemTools): Promise<void> {
  if (tools.platform !== 'darwin') return
  for (const key of ['show-thumbnail', 'show-floating-thumbnail']) {
    const args = ['write', SCREENCAPTURE, key, '-bool', String(!enabled)]
    const { ok } = await tools.run('/usr/bin/defaults', args, { limit: TOOL_LIMIT_MS })
    if (!ok) console.warn(`[screenshot-watcher] defaults write exited with an error for ${key}`)
  }
  await tools.run('/usr/bin/killall', ['SystemUIServer'], { limit: TOOL_LIMIT_MS })
}

export async function isFastScreenshotCaptureActive(tools: Tools = systemTools): Promise<boolean> {
  if (tools.platform !== 'darwin') return false
  const args = ['read', SCREENCAPTURE, 'show-thumbnail']
  const { stdout } = await tools.run('defaults', args, { limit: TOOL_LIMIT_MS })
  return stdout.toString('utf8').trim() === '0'
}
