import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises'
import { readClipDocument } from '../../../packages/shared/cloud-clip-document.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import { setPullCursor } from '../../core/sync-progress.ts'
import { isDiskFull } from '../../core/whole-files.ts'
import { applyCloudClip } from './apply-cloud-clip.ts'
import type { CloudDocument } from '../../cloud/cloud.ts'
import { clockBehind } from '../../cloud/server-clock.ts'
import type { Listening, SyncContext } from '../sync-context.ts'

/** So many clips of a backlog come in before the pages are told for the first time. */
const FIRST_BATCH = 60
const BATCH = 300
/** A copy or a keystroke never waits much longer than this for clips that come in. */
const SLICE_MS = 6
const ROOM_CHECK_MS = 2000
const DISK_FULL = 'Your disk is full. Clips from your other devices arrive as soon as there is space.'

/**
 * Clips of the cloud on their way into the library, in the order of their coming and a few milliseconds at a time. The
 * account's cursor follows only when all that came before it has been applied.
 */
export class PullInbox {
  #waiting: CloudDocument[] = []
  readonly #clock: Promise<void>
  #draining: Promise<void> | null = null
  /** The server's time of the newest change that is in the library. */
  newest = 0
  /** More is known to come: sync is not done yet. */
  isBehind = true
  /** The server's time of what the listener has told meanwhile: a page that was read before can arrive after it. */
  readonly toldMeanwhile = new Map<string, number>()
  /** So many clips of the backlog the pages have not been told of. */
  #untold = 0
  #hasTold = false

  constructor(
    readonly context: SyncContext,
    readonly listening: Listening,
    /** Resolves when clips may come in. */
    readonly isTime: () => Promise<unknown>,
    /** False while the history is fetched for the first time: a start in between has to start over. */
    public mayMoveCursor: boolean,
  ) {
    const { cloud, userId } = listening
    // Also for an account without clips: changes of snippets are dated by it.
    this.#clock = clockBehind({ documents: cloud.documents, userId }).then((ms) => {
      // 0 when the server did not say.
      if (ms !== 0) context.clockBehind = ms
    })
  }

  /** Resolves when these and all before them are in the library, or when listening ended. */
  take(documents: readonly CloudDocument[]): Promise<void> {
    this.#waiting.push(...documents)
    this.#draining ??= this.#drain()
    return this.#draining
  }

  async #drain(): Promise<void> {
    await nextTurn()
    try {
      while (this.#waiting.length > 0 && this.listening.isCurrent()) await this.#applyWaiting()
    } finally {
      this.#draining = null
    }
  }

  async #applyWaiting(): Promise<void> {
    while (this.#waiting.length > 0) {
      const batch = this.#waiting.splice(0, this.#hasTold ? BATCH : FIRST_BATCH)
      if (await this.#apply(batch)) this.#untold += batch.length
      if (!this.listening.isCurrent()) return
      if (!this.isBehind || !this.#hasTold || this.#untold >= BATCH) this.#tellPages()
    }
    if (this.mayMoveCursor) await this.#withRoom(() => this.moveCursor())
  }

  /** A step that finds the disk full is tried again until there is space: a skipped clip would never come again. */
  async #withRoom<Answer>(step: () => Answer | Promise<Answer>): Promise<Answer> {
    const { published } = this.context
    for (;;) {
      try {
        const answer = await step()
        if (published.get().error === DISK_FULL) published.emitState({ status: 'syncing', error: null })
        return answer
      } catch (error) {
        if (!isDiskFull(error) || !this.listening.isCurrent()) throw error
        published.emitState({ status: 'error', error: DISK_FULL })
        await pause(ROOM_CHECK_MS, undefined, { ref: false })
      }
    }
  }

  /** The pages read their lists again each time: during a backlog that happens seldom. */
  #tellPages(): void {
    if (this.#untold === 0) return
    this.#untold = 0
    this.#hasTold = true
    this.context.callbacks().remoteRefresh()
  }

  /** All that was known to come is in the library. */
  finishBacklog(): void {
    this.isBehind = false
    this.toldMeanwhile.clear()
    this.#tellPages()
  }

  /** Returns whether lists of the pages are out of date. */
  async #apply(batch: readonly CloudDocument[]): Promise<boolean> {
    let isListed = false
    const deviceId = getDeviceId()
    await this.#clock
    await this.isTime()
    await this.context.library.waitForLog()
    for (let begin = performance.now(), at = 0; at < batch.length && this.listening.isCurrent(); at++) {
      const document = batch[at]!
      const applied = await this.#withRoom(() => applyCloudClip(this.context, document, deviceId))
      if (applied === 'listed') isListed = true
      this.newest = Math.max(this.newest, readClipDocument(document).syncedAt)
      if (performance.now() - begin < SLICE_MS) continue
      await nextTurn()
      begin = performance.now()
    }
    return isListed
  }

  moveCursor(atLeast = 0): void {
    const seen = Math.max(this.newest, atLeast)
    if (seen > 0) setPullCursor(this.listening.userId, seen)
  }
}
