import { join } from 'node:path'
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import { isCapturePaused } from '../../packages/shared/capture-policy.ts'
import type { CaptureMode } from '../../packages/shared/capture-policy.ts'
import type { CapturedClip, ClipboardItem } from '../../packages/shared/clip.ts'
import type { RetentionPolicy } from '../../packages/shared/search-filters.ts'
import type { IpcResult } from '../../packages/shared/vellumate-api.ts'
import type { ClipboardSnapshot } from '../../platform/clipboard.ts'
import { appFolders } from '../../platform/folders.ts'
import { withHash } from '../core/content-hash.ts'
import { withinLimit } from '../core/time-limit.ts'
import { isDiskFull } from '../core/whole-files.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import { AssetStore } from './files/asset-store.ts'
import type { CaptureCallbacks } from './capture-context.ts'
import { debugCapture } from './capture-debug.ts'
import {
  enrichCapture,
  systemLookups,
  type CloudHelp,
  type EnrichmentContext,
  type EnrichmentSettings,
  type Lookups,
  type StoredCapture,
} from './capture-enrichment.ts'
import { ClipboardWatch, POLL_MS } from './clipboard-watch.ts'
import { analyseText, describeCopy, isSensitiveCopy } from './describe-copy.ts'
import { captureFileFromDisk } from './file-from-disk.ts'
import { keepDuplicatedFiles, reconcileStuckFileTransfers } from './file-transfers.ts'
import type { ForegroundSource } from './sources/foreground-source.ts'
import { DEFAULT_IGNORE_SETTINGS, shouldIgnoreCopy, type IgnoreSettings } from './ignore-rules.ts'
import { DEFAULT_COPY_RULES, judgeCopy } from './judge-copy.ts'
import { type HashedClip, type Sight, whyNoNewCopy } from './new-copy.ts'
import { hydratePendingImages } from './pending-images.ts'
import type { SharedClipboard } from './clipboard/shared-clipboard.ts'
import { sweepClearCopies } from './clipboard/sweep-clear-copies.ts'
import { UnstoredCopies } from './unstored-copies.ts'

/** While the clipboard is read, nothing can be pasted. */
const SNAPSHOT_MS = 2000
/** After a burst of copies, retention runs once. */
const RETENTION_DELAY_MS = 2000
/** Once the start is over. */
const SWEEP_DELAY_MS = 60_000
/** A busy program or a full disk may do better in a moment; beyond that, reading the same state again is no use. */
const MAX_ATTEMPTS = 3

/** "known" is no new copy. "changed" is none at all: another one has taken its place, or the program ends. */
type Outcome = ReturnType<typeof judgeCopy> | 'known' | 'empty' | 'disk-full' | 'changed' | 'failed'

/** Why a copy that the user wanted kept was not; for the user. */
const NOT_KEPT: Partial<Record<Outcome, string>> = {
  empty: 'There is nothing on the clipboard that can be kept.',
  'too-large': 'This copy is larger than your settings allow for one clip.',
  'disk-full': 'The disk is full. This copy is kept as soon as there is space.',
}
/** After these, what lies on the clipboard is none of the library's clips. */
const NO_CLIP: ReadonlySet<Outcome> = new Set(['empty', 'unwanted', 'too-large', 'disk-full'])
const NOT_READ = 'The clipboard could not be read. Copy it once more and try again.'

interface CaptureServices {
  database: ClipboardDatabase
  clipboard: SharedClipboard
  assetStore?: AssetStore
  lookups?: Lookups
  cloud?: CloudHelp
}

/** Notices what the user copies, judges it by the user's rules and stores it. */
export class ClipboardMonitor {
  readonly #clipboard: SharedClipboard
  readonly #context: EnrichmentContext
  readonly #callbacks: Partial<CaptureCallbacks> = {}
  readonly #unstored: UnstoredCopies
  readonly #rules = { ...DEFAULT_COPY_RULES }
  readonly #settings: EnrichmentSettings = {
    ignore: DEFAULT_IGNORE_SETTINGS,
    aiEnabled: false,
    aiImageCaptions: false,
    detectSensitiveContent: true,
    linkPreviews: false,
  }
  #retention: RetentionPolicy = { maxDays: 0, maxCount: 0 }

  readonly #watch: ClipboardWatch<Outcome>
  #retentionTimer: NodeJS.Timeout | undefined
  #sweepTimer: NodeJS.Timeout | undefined
  /** Where the last copy was made. */
  #origin: { serial: number; front: Promise<ForegroundSource> } | undefined
  /** How often one state of the clipboard was read in vain. */
  #attempts = { serial: 0, count: 0 }
  /** Clips whose pictures are on their way. */
  readonly #hydrating = new Set<string>()

  constructor({ database, clipboard, assetStore, lookups = systemLookups, cloud }: CaptureServices) {
    this.#clipboard = clipboard
    this.#watch = new ClipboardWatch(clipboard, (isKeep) => this.#look(isKeep))
    this.#context = {
      database,
      assetStore: assetStore ?? new AssetStore({ rootDir: join(appFolders().data, 'vellumate-assets') }),
      lookups,
      cloud,
      settings: this.#settings,
      isOver: () => this.#watch.isOver,
      noteWithdrawn: (hash) => clipboard.seen.rememberWithdrawn(hash),
      tell: (name, ...args) => {
        try {
          ;(this.#callbacks[name] as ((...args: unknown[]) => void) | undefined)?.(...args)
        } catch (error) {
          console.error(`[clipboard] ${name} failed:`, error)
        }
      },
    }
    this.#unstored = new UnstoredCopies(database, () => this.#context.tell('onDiskFull'))
  }

  setOnDiskFull = (callback: CaptureCallbacks['onDiskFull']) => void (this.#callbacks.onDiskFull = callback)
  setOnCapture = (callback: CaptureCallbacks['onCapture']) => void (this.#callbacks.onCapture = callback)
  setOnSourceUnknown = (callback: CaptureCallbacks['onSourceUnknown']) =>
    void (this.#callbacks.onSourceUnknown = callback)
  setOnStillThere = (callback: CaptureCallbacks['onStillThere']) => void (this.#callbacks.onStillThere = callback)
  setOnNotKept = (callback: CaptureCallbacks['onNotKept']) => void (this.#callbacks.onNotKept = callback)
  setOnItemUpdate = (callback: CaptureCallbacks['onItemUpdate']) => void (this.#callbacks.onItemUpdate = callback)
  setOnCaptureStart = (callback: CaptureCallbacks['onCaptureStart']) => void (this.#callbacks.onCaptureStart = callback)
  setOnCaptureSettled = (callback: CaptureCallbacks['onCaptureSettled']) =>
    void (this.#callbacks.onCaptureSettled = callback)
  setOnClipProgress = (callback: CaptureCallbacks['onClipProgress']) => void (this.#callbacks.onClipProgress = callback)
  setOnRetained = (callback: CaptureCallbacks['onRetained']) => void (this.#callbacks.onRetained = callback)
  setOnRejectedCapture = (callback: CaptureCallbacks['onRejectedCapture']) =>
    void (this.#callbacks.onRejectedCapture = callback)

  setRetention = (retention: RetentionPolicy) => void (this.#retention = retention)
  /** 0 or less for no cap. */
  setMaxItemBytes = (bytes: number) => void (this.#rules.maxItemBytes = bytes > 0 ? bytes : Infinity)
  setPersistSensitiveContent = (on: boolean) => void (this.#rules.persistSensitiveContent = on)
  setDetectSensitiveContent = (on: boolean) => void (this.#settings.detectSensitiveContent = on)
  setAiEnabled = (on: boolean) => void (this.#settings.aiEnabled = on)
  setAiImageCaptions = (on: boolean) => void (this.#settings.aiImageCaptions = on)
  setLinkPreviews = (on: boolean) => void (this.#settings.linkPreviews = on)
  setIgnoredApps = (apps: readonly string[]) => this.setIgnoreSettings({ apps })
  setIgnoreSettings(settings: Partial<IgnoreSettings>): void {
    this.#settings.ignore = { ...this.#settings.ignore, ...settings }
  }

  setCapturePolicy({ mode, pausedUntil }: { mode?: CaptureMode; pausedUntil?: number }): void {
    if (mode !== undefined) this.#rules.captureMode = mode
    if (pausedUntil !== undefined) this.#rules.capturePausedUntil = pausedUntil
  }

  start(): void {
    if (this.#watch.isRunning) return
    this.#clipboard.seen.start()
    this.#watch.start()
    this.#sweepTimer = setTimeout(() => {
      sweepClearCopies(this.#context.database).catch((error: Error) => {
        console.error('[clipboard] old pictures could not be removed:', error.message)
      })
    }, SWEEP_DELAY_MS)
    debugCapture(() => 'monitor.start() — interval armed')
    if (process.env.VELLUMATE_DEBUG_CAPTURE) setTimeout(() => debugCapture(() => 'setTimeout(1s) fired'), 1000).unref()
  }

  /** Nothing touches the library afterwards, so that it can be closed. */
  stop(): void {
    this.#watch.stop()
    this.#unstored.stop()
    clearTimeout(this.#retentionTimer)
    clearTimeout(this.#sweepTimer)
  }

  /** Looks at the clipboard at once. */
  async captureNow(): Promise<void> {
    await this.#clipboard.runExclusively(() => this.#watch.look())
  }

  /** Stores what is on the clipboard because the user wants it, whatever the rules say, or tells why it could not. */
  keepCurrent(): Promise<IpcResult> {
    return this.#clipboard.runExclusively(async () => {
      let outcome: Outcome = 'failed'
      for (let attempt = 0; attempt < MAX_ATTEMPTS && /^(?:changed|failed)$/.test(outcome); attempt++) {
        if (attempt > 0) await wait(POLL_MS)
        outcome = await this.#watch.look({ isKeep: true })
      }
      return outcome === 'store' ? { ok: true } : { ok: false, error: NOT_KEPT[outcome] ?? NOT_READ }
    })
  }

  async runRetention(): Promise<{ id: string; hash: string }[]> {
    try {
      const erased = await this.#context.database.enforceRetention(this.#retention)
      if (erased.length > 0) this.#context.tell('onRetained', erased)
      return erased
    } catch (error) {
      console.error('[clipboard] retention failed:', (error as Error).message)
      return []
    }
  }

  scheduleRetention(): void {
    clearTimeout(this.#retentionTimer)
    this.#retentionTimer = setTimeout(() => void this.runRetention(), RETENTION_DELAY_MS)
  }

  shouldIgnore(source: ForegroundSource, captured: CapturedClip, formats: readonly string[]): boolean {
    return shouldIgnoreCopy(this.#settings.ignore, source, captured, formats)
  }

  reconcileStuckFileTransfers(staleAfterMs?: number): Promise<number> {
    return reconcileStuckFileTransfers(this.#context, staleAfterMs)
  }

  keepDuplicatedFiles(copy: ClipboardItem, first: ClipboardItem): Promise<void> {
    return keepDuplicatedFiles(this.#context, copy, first)
  }

  /** Stores a file that never was on the clipboard. */
  async captureFileFromDisk(filePath: string, sourceApp?: string): Promise<void> {
    const item = await captureFileFromDisk(this.#context, this.#clipboard.tools.platform, filePath, sourceApp)
    if (item) this.#announce(item)
  }

  hydratePendingImages(itemId: string, srcs: readonly string[], asFile: boolean): void {
    if (this.#hydrating.has(itemId)) return
    this.#hydrating.add(itemId)
    hydratePendingImages(this.#context, itemId, srcs, asFile)
      .catch((error: Error) => console.error('[clipboard] the pictures of a clip were lost:', error.message))
      .finally(() => this.#hydrating.delete(itemId))
  }

  #announce(item: ClipboardItem): void {
    this.scheduleRetention()
    this.#context.tell('onCapture', item)
  }

  /** Looks at the clipboard once. What could not be read or stored is tried again at the next looks. */
  async #look(isKeep: boolean): Promise<Outcome> {
    if (this.#watch.isOver) return 'changed'
    const { seen, port } = this.#clipboard
    const { tell } = this.#context
    const isPaused = isCapturePaused(this.#rules.capturePausedUntil)
    if (!isKeep && (isPaused || seen.unreadSerial === port.serial)) return this.#passOver(isPaused)
    if (!isKeep && port.serial === seen.lastSerial) return 'known'

    const noticedAt = Date.now()
    void this.#whereCopied(port.serial)
    const snapshot = await withinLimit(port.snapshot(isKeep ? null : seen.lastSerial), SNAPSHOT_MS)
    const isSame = snapshot.serial === this.#attempts.serial
    this.#attempts = { serial: snapshot.serial, count: isSame ? this.#attempts.count + 1 : 1 }
    let isDone = this.#attempts.count >= MAX_ATTEMPTS
    tell('onCaptureStart')
    try {
      const outcome = await this.#capture({ snapshot, noticedAt }, isKeep)
      if (snapshot.isWhole && outcome !== 'changed') isDone = true
      if (NO_CLIP.has(outcome)) tell('onNotKept')
      return outcome
    } finally {
      if (isDone) {
        seen.lastSerial = snapshot.serial
        this.#attempts.count = 0
      }
      tell('onCaptureSettled')
    }
  }

  /** What is copied during a pause is not read before it ends; then it is, to be known when it is offered once more. */
  async #passOver(isPaused: boolean): Promise<Outcome> {
    const { seen, port } = this.#clipboard
    if (!isPaused) {
      await this.#clipboard.takeNote()
      return 'unwanted'
    }
    if (![seen.unreadSerial, seen.lastClipSerial].includes(port.serial)) {
      seen.rememberUnread(port.serial)
      void this.#whereCopied(port.serial)
      this.#context.tell('onNotKept')
    }
    seen.lastSerial = port.serial
    return 'unwanted'
  }

  async #capture(sight: Sight, isKeep: boolean): Promise<Outcome> {
    const { seen } = this.#clipboard
    const { snapshot } = sight
    const clip = await this.#read(snapshot)
    if (clip === undefined) return 'changed'
    if (clip === null) {
      seen.rememberEmpty()
      return 'empty'
    }

    const known = isKeep ? null : await whyNoNewCopy(clip, sight, this.#clipboard, this.#context.database)
    if (this.#watch.isOver) return 'changed'
    if (known) {
      debugCapture(() => `no new copy: ${known.why}`)
      if (known.why === 'repeat') seen.rememberRepeat(snapshot.serial)
      else seen.rememberLastClip(clip, known.isRefused ? 'refused' : 'ours', snapshot.serial)
      if (known.clipId) this.#context.tell('onStillThere', known.clipId)
      return 'known'
    }

    const outcome = await this.#keep(clip, snapshot, isKeep)
    if (outcome !== 'changed')
      seen.rememberLastClip(clip, outcome === 'unwanted' ? 'refused' : 'copied', snapshot.serial)
    return outcome
  }

  /** The clip that is there, or null; undefined when the clipboard has changed meanwhile. */
  async #read(snapshot: ClipboardSnapshot): Promise<HashedClip | null | undefined> {
    const clip = await this.#clipboard.readSnapshot(snapshot)
    // Each step with a long text takes some milliseconds: between two of them, everything else goes on.
    await nextTurn()
    debugCapture(() => {
      const textLength = snapshot.text().length
      return `poll formats=${JSON.stringify(snapshot.formats)} captured=${clip?.type ?? null} textLen=${textLength}`
    })
    const hashed = clip && (await withHash(clip))
    await nextTurn()
    return hashed
  }

  /** Stores a new copy, unless the user's rules are against it. */
  async #keep(clip: HashedClip, { formats, serial }: ClipboardSnapshot, isKeep: boolean): Promise<Outcome> {
    const sensitive = isSensitiveCopy(clip, formats, this.#settings.detectSensitiveContent)
    const judge = () => judgeCopy(clip, { sensitive, isKeep }, this.#rules)
    if (judge() !== 'store') return judge()
    const prepared = await this.#context.database.prepareCopy(clip)
    const found = analyseText(clip)
    await nextTurn()

    // Nothing is awaited from here to the end, so that no change of the rules comes between.
    const verdict = this.#watch.isOver ? 'changed' : judge()
    if (verdict !== 'store') {
      prepared.discard()
      return verdict
    }
    const front = this.#whereCopied(serial)
    const metadata = describeCopy(clip, formats, sensitive, this.#clipboard.tools.platform, found)
    const onStored = (item: ClipboardItem) => {
      this.#announce(item)
      this.#finish({ item, clip, formats, sensitive, isKept: isKeep, front: () => front })
    }
    try {
      onStored(prepared.store(metadata))
      return 'store'
    } catch (error) {
      if (!isDiskFull(error)) throw error
      this.#unstored.add({ clip, metadata, onStored })
      return 'disk-full'
    }
  }

  /**
   * Where the user worked at the copy of this number. Asked once, at its first sight: when its program has handed it out
   * at last, or when the user keeps it, another window is in front.
   */
  #whereCopied(serial: number): Promise<ForegroundSource> {
    if (!this.#origin || serial > this.#origin.serial)
      this.#origin = { serial, front: this.#context.lookups.foregroundSource() }
    return this.#origin.front
  }

  /** Starts what a stored copy still needs; it arrives later, as updates of the clip. */
  #finish(copy: StoredCapture): void {
    const { item, clip } = copy
    const { pendingImageSrcs } = clip.metadata
    // Copied once more, the clip has its pictures, unless they could not be had.
    const { pendingImageSrcs: missing, pendingImageError } = item.metadata
    if (pendingImageSrcs?.length && (missing?.length || pendingImageError))
      this.hydratePendingImages(item.id, pendingImageSrcs, clip.type === 'file')
    // A picture's content is large, and none of this looks at it.
    const captured = clip.type === 'image' ? { ...clip, content: '' } : clip
    void enrichCapture(this.#context, { ...copy, clip: captured })
  }
}
