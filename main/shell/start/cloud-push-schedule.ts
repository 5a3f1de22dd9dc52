import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'
import type { SyncEngine } from '../../sync/sync-engine.ts'

/** Several things become known of a clip in a row: one write to the cloud carries them all. */
const PUSH_DELAY_MS = 150
/** A copy leaves the device only once it is known where it came from, or when that takes longer than this. */
export const SOURCE_WAIT_MS = 2000

interface Pending {
  timer: NodeJS.Timeout
  kind: 'push' | 'patch'
  handoff: boolean
  due: number
}

interface CloudPushDeps {
  library: Pick<ClipboardDatabase, 'getItem' | 'isTrashed'>
  syncEngine: Pick<SyncEngine, 'pushItem' | 'patchItemMetadata'>
  isSyncOn(): boolean
}

/** At most one waiting cloud write for each clip; it sends the clip as it is when its time comes. */
export class CloudPushSchedule {
  readonly #pending = new Map<string, Pending>()

  constructor(readonly deps: CloudPushDeps) {}

  /** `wait` holds the push back until the clip's source is known; the next call for the clip releases it. */
  scheduleSyncPush(item: ClipboardItem, { handoff = false, wait = PUSH_DELAY_MS } = {}): void {
    const before = this.#pending.get(item.id)
    this.#arm(item, 'push', handoff || Boolean(before?.handoff), wait)
  }

  /** Nothing when the whole clip is about to be pushed: that carries the new metadata too. */
  scheduleSyncMetadataPatch(item: ClipboardItem): void {
    if (this.#pending.get(item.id)?.kind !== 'push') this.#arm(item, 'patch', false, PUSH_DELAY_MS)
  }

  /** What has become known about a clip that still waits for its source does not send it earlier. */
  scheduleUpdate(item: ClipboardItem): void {
    const before = this.#pending.get(item.id)
    const left = before?.kind === 'push' ? before.due - Date.now() : 0
    this.scheduleSyncPush(item, { wait: Math.max(PUSH_DELAY_MS, left) })
  }

  /** Where the clip came from will not become known. */
  release(id: string): void {
    const item = this.#pending.has(id) && this.deps.library.getItem(id)
    if (item) this.scheduleSyncPush(item)
  }

  /** The clip was withdrawn before it left the device. */
  forget(id: string): void {
    clearTimeout(this.#pending.get(id)?.timer)
    this.#pending.delete(id)
  }

  stop(): void {
    for (const id of this.#pending.keys()) this.forget(id)
  }

  #arm(item: ClipboardItem, kind: Pending['kind'], handoff: boolean, wait: number): void {
    this.forget(item.id)
    const send = () => {
      this.#pending.delete(item.id)
      const { library, syncEngine, isSyncOn } = this.deps
      if (!isSyncOn() || library.isTrashed(item.id)) return
      const newest = library.getItem(item.id) ?? item
      void (kind === 'push' ? syncEngine.pushItem(newest, { handoff }) : syncEngine.patchItemMetadata(newest))
    }
    this.#pending.set(item.id, { timer: setTimeout(send, wait), kind, handoff, due: Date.now() + wait })
  }
}
