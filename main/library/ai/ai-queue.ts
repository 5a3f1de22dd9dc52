import { setImmediate as nextTurn } from 'node:timers/promises'
import { isAiQuotaError } from './ai-complete.ts'

/** After a refusal for asking too much, nothing is asked for this long. */
export const AI_QUOTA_PAUSE_MS = 300_000

const SHOWN_MESSAGE = 200

/** What went wrong, short enough to be kept with a clip, and whether it is only a matter of time. */
export function aiFailure(error: unknown): { message: string; isQuota: boolean } {
  const { code = '', message = String(error) } = error as { code?: string; message?: string }
  return { message: message.slice(0, SHOWN_MESSAGE), isQuota: isAiQuotaError(`${code} ${message}`) }
}

export interface AiQueueWork {
  /** Does what is to be done for one clip, unless that is nothing; "again" leaves it first in the queue. */
  handle(id: string): Promise<'done' | 'nothing' | 'again'>
  canRun(): boolean
  /** Between two clips. */
  waitMs: number
  onChange?(): void
}

/** Clips that the cloud is asked about one at a time, in the order of their coming, while the user allows it. */
export class AiQueue {
  running = false
  /** Epoch ms; 0 when not paused. */
  pausedUntil = 0
  finished = 0
  isStopped = false

  private readonly work: AiQueueWork
  private readonly ids: string[] = []
  private readonly known = new Set<string>()
  private pauseTimer: NodeJS.Timeout | undefined

  constructor(work: AiQueueWork) {
    this.work = work
  }

  get length() {
    return this.ids.length
  }

  /** A clip that waits already, or is being worked on, is not added again. */
  add(id: string): void {
    if (this.known.has(id)) return
    this.known.add(id)
    this.ids.push(id)
  }

  pause(): void {
    clearTimeout(this.pauseTimer)
    this.pausedUntil = Date.now() + AI_QUOTA_PAUSE_MS
    this.pauseTimer = setTimeout(() => this.resume(), AI_QUOTA_PAUSE_MS).unref()
    this.work.onChange?.()
  }

  /** Ends a pause, and goes on with what waits. */
  resume(): void {
    this.endPause()
    void this.run()
  }

  /** The user has turned the queue's work off: what was copied until then is not sent later either. */
  clear(): void {
    for (const id of this.ids.splice(0)) this.known.delete(id)
    this.work.onChange?.()
  }

  endPause(): void {
    clearTimeout(this.pauseTimer)
    this.pausedUntil = 0
  }

  /** For good; what is under way comes to nothing. */
  stop(): void {
    this.isStopped = true
    this.endPause()
  }

  private mayGoOn = () => !this.isStopped && this.pausedUntil === 0 && this.work.canRun()

  /** Works off what waits, unless that is under way. */
  async run(): Promise<void> {
    if (this.running || this.isStopped) return
    this.running = true
    this.work.onChange?.()
    while (this.ids.length > 0 && this.mayGoOn()) {
      const id = this.ids.shift()!
      const outcome = await this.work.handle(id).catch((error: Error) => {
        console.warn(`[ai] clip ${id} was skipped: ${error.message}`)
        return 'done' as const
      })
      if (this.isStopped) return
      if (outcome === 'again') this.ids.unshift(id)
      else this.known.delete(id)
      this.finished++
      this.work.onChange?.()
      if (outcome === 'nothing') await nextTurn()
      else await new Promise((resolve) => setTimeout(resolve, this.work.waitMs))
    }
    this.running = false
    this.work.onChange?.()
  }
}
