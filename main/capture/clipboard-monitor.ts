import { join } from 'node:path'
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import { isCapturePaused } from '../../packages/shared/capture-policy.ts'
import type { CaptureMode } from '../../packages/shared/capture-policy.ts'
import type { CapturedClip, ClipboardItem, ItemMetadata } from '../../packages/shared/clip.ts'
import type { RetentionPolicy } from '../../packages/shared/search-filters.ts'
import type { IpcResult } from '../../packages/shared/vellumate-api.ts'
import type { ClipboardSnapshot } from '../../platform/clipboard.ts'
import { appFolders } from '../../platform/folders.ts'
import { contentHash, withHash } from '../core/content-hash.ts'
import { ifQuick, TimeLimitError, withinLimit } from '../core/time-limit.ts'
import { isDiskFull } from '../core/whole-files.ts'
import { getDeviceId } from '../core/device-identity.ts'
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
import { findLeftOver, rememberLast, rememberRefusal } from './clipboard/last-clipboard.ts'
import { clipIdentityHash, computePollSignature, type PollSignature } from './clipboard/clipboard-signature.ts'
import { analyseText, describeCopy, isSensitiveCopy } from './describe-copy.ts'
import { captureFileFromDisk } from './file-from-disk.ts'
import { reconcileStuckFileTransfers } from './file-transfers.ts'
import type { ForegroundSource } from './sources/foreground-source.ts'
import { DEFAULT_IGNORE_SETTINGS, shouldIgnoreCopy, type IgnoreSettings } from './ignore-rules.ts'
import { countsAsOwnWrite, DEFAULT_COPY_RULES, judgeCopy, type Copy, type CopyVerdict } from './judge-copy.ts'
import { hydratePendingImages } from './pending-images.ts'
import type { SharedClipboard } from './clipboard/shared-clipboard.ts'
import { sweepClearCopies } from './clipboard/sweep-clear-copies.ts'
import { isRecentlySyncedDupKey } from './synced-pictures.ts'
import { UnstoredCopies } from './unstored-copies.ts'

const POLL_MS = 100
/** Programs put a copy on the clipboard in two or three steps: the last one counts. */
const SETTLE_MS = 10
/** While the clipboard is read, nothing can be pasted. */
const SNAPSHOT_MS = 2000
/** After a burst of copies, retention runs once. */
const RETENTION_DELAY_MS = 2000
/** Once the start is over. */
const SWEEP_DELAY_MS = 60_000
/** A busy program or a full disk may do better in a moment; beyond that, reading the same state again is no use. */
const MAX_ATTEMPTS = 3
/** A clipboard manager that takes over what another program copied, or we have written, does so at once. */
const TAKE_OVER_MS = 1000

type HashedClip = CapturedClip & { hash: string }
type PreparedCopy = Awaited<ReturnType<ClipboardDatabase['prepareCopy']>>
type Outcome = CopyVerdict | 'empty' | 'disk-full' | 'changed' | 'failed'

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

  #interval: NodeJS.Timeout | undefined
  #soon: NodeJS.Timeout | undefined
  #retentionTimer: NodeJS.Timeout | undefined
  #sweepTimer: NodeJS.Timeout | undefined
  #stopListening = () => {}
  /** Replaced when the monitor stops: work that began before must not go on. */
  #life = {}
  #isOver = false
  /** The clipboard could not be read in time. */
  #isSlow = false
  #isReadingAhead = false
  /** Where the last copy was made. */
  #origin: { serial: number; front: Promise<ForegroundSource> } | undefined

  /** The last copy that a rule of the user's has taken back: nothing but a copy of something else lets it in. */
  #withdrawn = ''
  /** Clips whose pictures are on their way. */
  readonly #hydrating = new Set<string>()
  /** Of the last clip, when it seems to be copied once more; null while that is not known. */
  #wereFilesEdited: boolean | null = false
  #needsPrimeOnResume = false
  #guardTrashedOnFirstRead = false
  #attempts = { state: '', count: 0 }
  #lastFailure = ''

  constructor({ database, clipboard, assetStore, lookups = systemLookups, cloud }: CaptureServices) {
    this.#clipboard = clipboard
    this.#context = {
      database,
      assetStore: assetStore ?? new AssetStore({ rootDir: join(appFolders().data, 'vellumate-assets') }),
      lookups,
      cloud,
      settings: this.#settings,
      isOver: () => this.#isOver,
      noteWithdrawn: (hash) => {
        this.#withdrawn = hash
        rememberRefusal()
      },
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
    if (pausedUntil === undefined) return
    this.#rules.capturePausedUntil = pausedUntil
    if (isCapturePaused(pausedUntil)) this.#needsPrimeOnResume = true
  }

  start(): void {
    if (this.#interval) return
    this.#isOver = false
    const { seen, port } = this.#clipboard
    seen.lastHash = ''
    seen.lastHashSeenAt = 0
    seen.lastHashFromOwnWrite = false
    this.#guardTrashedOnFirstRead = true
    this.#interval = setInterval(() => this.#tick(), POLL_MS)
    this.#stopListening = port.on('changed', () => {
      clearTimeout(this.#soon)
      this.#soon = setTimeout(() => void this.#pollWhenRead(), SETTLE_MS)
    })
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
    this.#isOver = true
    this.#life = {}
    this.#unstored.stop()
    clearInterval(this.#interval)
    clearTimeout(this.#soon)
    clearTimeout(this.#retentionTimer)
    clearTimeout(this.#sweepTimer)
    this.#interval = undefined
    this.#stopListening()
  }

  /** Reads the clipboard at once, even when it looks unchanged. */
  captureNow(): Promise<void> {
    return this.#clipboard.runExclusively(async () => {
      this.#clipboard.seen.forgetSignature()
      await this.#poll()
    })
  }

  /** Stores what is on the clipboard because the user wants it, whatever the rules say, or tells why it could not. */
  keepCurrent(): Promise<IpcResult> {
    return this.#clipboard.runExclusively(async () => {
      this.#needsPrimeOnResume = false
      let outcome: Outcome = 'failed'
      for (let attempt = 0; attempt < MAX_ATTEMPTS && /^(?:changed|failed)$/.test(outcome); attempt++) {
        if (attempt > 0) await wait(POLL_MS)
        this.#clipboard.seen.forgetSignature()
        outcome = await this.#poll(true)
      }
      return outcome === 'store' ? { ok: true } : { ok: false, error: NOT_KEPT[outcome] ?? NOT_READ }
    })
  }

  /** Keeps what is on the clipboard out of the library: the program put it there itself. */
  async suppressNext(): Promise<void> {
    await this.#clipboard.takeNote()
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

  #tick(): void {
    const { busy, port, seen } = this.#clipboard
    const isPaused = this.#needsPrimeOnResume || isCapturePaused(this.#rules.capturePausedUntil)
    // Ten times a second, so nothing more than this while nothing has changed.
    if (busy || (!isPaused && port.serial !== null && port.serial === seen.lastSerial)) return
    void this.#pollWhenRead()
  }

  /** While a program takes its time to hand out what was copied, the user can paste something else. */
  async #pollWhenRead(): Promise<void> {
    const { port } = this.#clipboard
    if (this.#isReadingAhead) return
    if (this.#isSlow && port.readAhead) {
      this.#isReadingAhead = true
      void this.#originOf(port.serial)
      await port.readAhead().catch(() => {}) // The poll tells what is wrong.
      this.#isReadingAhead = this.#isSlow = false
    }
    const { seen } = this.#clipboard
    let last: number | null
    do {
      last = seen.lastSerial
      await this.#clipboard.runExclusively(() => this.#poll())
      // Copies that were replaced before they were looked at come one after another.
    } while (port.serial !== null && last !== seen.lastSerial && seen.lastSerial !== port.serial)
  }

  /** Looks at the clipboard once. Never rejects. */
  async #poll(isKeep = false): Promise<Outcome> {
    try {
      const outcome = await this.#look(isKeep)
      this.#lastFailure = ''
      return outcome
    } catch (error) {
      this.#isSlow = error instanceof TimeLimitError
      const failure = String(error)
      // Ten lines a second would say no more than the first, and after `stop` the library may be closed.
      if (failure !== this.#lastFailure && !this.#isOver) console.error('[clipboard] poll failed:', error)
      this.#lastFailure = failure
      return 'failed'
    }
  }

  async #look(isKeep: boolean): Promise<Outcome> {
    if (this.#isOver) return 'failed'
    const { seen, port, tools } = this.#clipboard
    const { tell } = this.#context
    const now = Date.now()
    if (!isKeep && isCapturePaused(this.#rules.capturePausedUntil, now)) {
      this.#needsPrimeOnResume = true
      if (port.serial !== null && port.serial !== seen.lastSerial) {
        if (port.serial !== this.#origin?.serial) rememberRefusal()
        void this.#originOf(port.serial)
        tell('onNotKept')
      }
      return 'unwanted'
    }
    if (!isKeep && this.#needsPrimeOnResume) {
      // What was copied during the pause stays out of the library.
      this.#guardTrashedOnFirstRead = false
      this.#needsPrimeOnResume = !(await this.#clipboard.takeNote())
      return 'unwanted'
    }
    if (port.serial !== null && port.serial === seen.lastSerial) return 'seen-before'

    const life = this.#life
    const snapshot = await withinLimit(port.snapshot(isKeep ? null : seen.lastSerial), SNAPSHOT_MS)
    if (life !== this.#life) return 'failed'
    const signature = computePollSignature(snapshot, tools.platform, seen.imageFingerprintCache, now)
    const isSame = signature?.sig === seen.lastPollSig
    this.#wereFilesEdited = isSame && port.serial !== null && (await this.#lookAtFiles())
    const isUnchanged = isSame && !this.#isCopiedAnew(snapshot, () => seen.lastContentHash, now)
    if (!signature || !isUnchanged) return this.#handleChange(snapshot, signature, isKeep, now)
    seen.lastSerial = snapshot.serial
    return 'seen-before'
  }

  /** A drive that does not answer must hold up nothing. */
  #lookAtFiles = () => ifQuick(this.#clipboard.seen.wereFilesEdited())

  /**
   * Whether the last clip was copied once more in another formatting, such as a link with the same words, after its files
   * were edited, or after it had lost its place in front, being deleted meanwhile or only pasted.
   */
  #isCopiedAnew({ serial, formats }: ClipboardSnapshot, hash: () => string, now: number, html = ''): boolean {
    const { seen, port } = this.#clipboard
    const last = seen.lastClipState
    if (port.serial === null || !last || serial === last.serial || seen.lastContentHash === this.#withdrawn)
      return false
    // After a crash of the desktop's helper, the program puts back what it had written: no copy of the user's.
    if (serial === port.writtenSerial) return false
    if (html.trim() && html !== seen.lastHtml) return true
    // When a program ends, its desktop goes on offering what it had copied, mostly in fewer formats. That must not bring
    // back what the user has deleted.
    if (!seen.lastHashFromOwnWrite && formats.join() !== last.formats.join()) return false
    if (this.#wereFilesEdited) return true
    if (now - seen.lastHashSeenAt < TAKE_OVER_MS) return false
    return this.#wereFilesEdited === null || this.#context.database.newestHash() !== hash()
  }

  /** Reads a state of the clipboard that was not seen before. When that fails, the next polls try it again. */
  async #handleChange(
    snapshot: ClipboardSnapshot,
    signature: PollSignature | null,
    isKeep: boolean,
    now: number,
  ): Promise<Outcome> {
    const { seen } = this.#clipboard
    const { tell } = this.#context
    const state = signature?.sig ?? `unreadable ${snapshot.serial}`
    const count = state === this.#attempts.state ? this.#attempts.count + 1 : 1
    this.#attempts = { state, count }

    const isSilent = !signature && seen.lastPollSig === null
    const before = seen.recall()
    const guardTrashed = this.#guardTrashedOnFirstRead
    const startOver = () => {
      Object.assign(seen, before)
      this.#guardTrashedOnFirstRead = guardTrashed
    }

    seen.lastPollSig = signature?.sig ?? null
    if (!isSilent) tell('onCaptureStart')
    try {
      const outcome = await this.#capture(snapshot, signature?.rest ?? '', isKeep, now)
      if (outcome === 'unwanted') void this.#originOf(snapshot.serial)
      if (NO_CLIP.has(outcome)) tell('onNotKept')
      if (outcome === 'changed') startOver()
      else if (signature || count >= MAX_ATTEMPTS) seen.lastSerial = snapshot.serial
      if (signature) this.#attempts.count = 0
      return outcome
    } catch (error) {
      if (count < MAX_ATTEMPTS) startOver()
      else seen.lastSerial = snapshot.serial
      throw error
    } finally {
      if (!isSilent) tell('onCaptureSettled')
    }
  }

  async #capture(snapshot: ClipboardSnapshot, rest: string, isKeep: boolean, now: number): Promise<Outcome> {
    const life = this.#life
    const { seen } = this.#clipboard
    const { database, tell } = this.#context
    const clip = await this.#read(snapshot)
    if (clip === undefined) return 'changed'
    const isFirstRead = this.#guardTrashedOnFirstRead
    this.#guardTrashedOnFirstRead = false
    if (!clip) {
      seen.isLastClipThere = false
      return 'empty'
    }
    if (life !== this.#life) return 'failed'
    await nextTurn()

    const leftOver = findLeftOver(database, clip, { formats: snapshot.formats, isFirstRead })
    const copied = { ...(await this.#compare(clip, snapshot, now)), rest, now, isKeep, isLeftOver: leftOver !== null }
    const judge = () => judgeCopy(copied, seen, this.#rules)
    const prepared = life === this.#life && judge() === 'store' ? await database.prepareCopy(clip) : null
    const found = prepared ? analyseText(clip) : {}
    await nextTurn()

    // Nothing is awaited from here to the end, so that no other copy and no change of settings comes between.
    const verdict = judge()
    if (life !== this.#life || verdict !== 'store') prepared?.discard()
    if (life !== this.#life) return 'failed'
    const ownWrite = countsAsOwnWrite(verdict, seen)
    const isStored = !prepared || verdict !== 'store' || this.#store(prepared, copied, snapshot, found)
    if (verdict === 'not-a-copy' && leftOver?.clipId) tell('onStillThere', leftOver.clipId)
    if (verdict === 'store' || leftOver?.clipId) rememberLast(clip)
    else if (verdict === 'unwanted') rememberRefusal()
    seen.rememberLastClip(clip, ownWrite, snapshot)
    seen.lastPollRest = rest
    return isStored ? verdict : 'disk-full'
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
    return clip && withHash(clip)
  }

  /** How the copy compares with the last one, and with what other devices have sent. */
  async #compare(clip: HashedClip, snapshot: ClipboardSnapshot, now: number) {
    const { seen } = this.#clipboard
    const isPicture = clip.type === 'image'
    const hash = isPicture && !(await seen.wasPicture(clip)) ? contentHash(clip) : clipIdentityHash(clip)
    const isSynced = isPicture && (await this.#isFromOtherDevice(clip, now))
    const sensitive = isSensitiveCopy(clip, snapshot.formats, this.#settings.detectSensitiveContent)
    if (this.#wereFilesEdited === false && hash === seen.lastHash) this.#wereFilesEdited = await this.#lookAtFiles()
    const isAnew = this.#isCopiedAnew(snapshot, () => this.#context.database.hashOf(clip), now, clip.metadata.html)
    return { clip, hash, isSynced, sensitive, isAnew }
  }

  /** Returns false while the disk is full: the copy is stored once there is space. */
  #store(
    prepared: PreparedCopy,
    { clip, sensitive, isKeep }: Copy & { clip: CapturedClip },
    { formats, serial }: ClipboardSnapshot,
    found: ItemMetadata,
  ): boolean {
    const metadata = describeCopy(clip, formats, sensitive, this.#clipboard.tools.platform, found)
    let front = () => this.#originOf(serial)
    const onStored = (item: ClipboardItem) => {
      this.#announce(item)
      this.#finish({ item, clip, formats, sensitive, isKept: isKeep, front })
    }
    try {
      onStored(prepared.store(metadata))
      return true
    } catch (error) {
      if (!isDiskFull(error)) throw error
      // Once there is space, another window is in front.
      const origin = front()
      front = () => origin
      this.#unstored.add({ clip, metadata, onStored })
      return false
    }
  }

  /**
   * Where the user worked at the copy of this number. Asked once, at its first sight: when its program has handed it out
   * at last, or when the user keeps it, another window is in front.
   */
  #originOf(serial: number | null): Promise<ForegroundSource> {
    const { lookups } = this.#context
    if (serial === null) return lookups.foregroundSource()
    if (this.#origin?.serial !== serial) this.#origin = { serial, front: lookups.foregroundSource() }
    return this.#origin.front
  }

  /** A picture that was copied on another device can arrive on this clipboard too, re-encoded. */
  async #isFromOtherDevice(clip: CapturedClip, now: number): Promise<boolean> {
    if (!isRecentlySyncedDupKey(clipIdentityHash(clip), now)) return false
    const metadata = { ...clip.metadata, deviceId: getDeviceId() }
    const copy = { content: clip.content, metadata, createdAt: now, remote: true }
    return (await this.#context.database.findSamePicture(copy, now)) !== null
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
