import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { omitUndefinedDeep } from '../../../packages/shared/omit-undefined.ts'

/** One file on its way to or from the cloud, kept so that a later run of the program goes on with it. */
export interface TransferJob {
  /** "<clip>:<asset>:upload" or "…:download". */
  id: string
  clipId: string
  assetId: string
  direction: 'upload' | 'download'
  /** The file that is sent, or the one that is being filled. */
  localPath: string
  storagePath: string
  /** Bytes of the stored object. */
  totalBytes: number
  /** Bytes that have arrived. */
  offset: number
  state: 'queued' | 'running' | 'retrying' | 'complete' | 'cancelled'
  /** Failed tries. */
  attempts: number
  createdAt: number
  updatedAt: number
  /** Takes the pieces of an upload; secret, since it lets anyone write there. */
  sessionUrl?: string
  /** When another try makes sense; nothing waits for it. */
  retryAt?: number
  error?: string
  /** What a downloaded file must have once it is readable. */
  sha256?: string
}

type Jobs = Record<string, TransferJob>
const VERSION = 1

const isJob = (job: Partial<TransferJob> | null): boolean =>
  typeof job === 'object' &&
  job !== null &&
  [job.id, job.clipId, job.assetId, job.localPath, job.storagePath, job.state].every(
    (text) => typeof text === 'string',
  ) &&
  [job.totalBytes, job.offset, job.attempts, job.createdAt, job.updatedAt].every(Number.isFinite)

/** The table of all transfers: one file that is read once, and written after every change. */
export class TransferStore {
  readonly #path: string
  readonly #now: () => number
  #loading: Promise<Jobs> | undefined
  #writing: Promise<void> = Promise.resolve()

  constructor(path: string, now: () => number = Date.now) {
    this.#path = path
    this.#now = now
  }

  async load(): Promise<void> {
    await this.#jobs()
  }

  /** Oldest first; without states, all. */
  async list(states?: readonly TransferJob['state'][]): Promise<TransferJob[]> {
    const jobs = Object.values(await this.#jobs())
    return structuredClone(jobs.filter(({ state }) => states?.includes(state) ?? true)).toSorted(
      (a, b) => a.createdAt - b.createdAt,
    )
  }

  async get(id: string): Promise<TransferJob | null> {
    return structuredClone((await this.#jobs())[id] ?? null)
  }

  async put(job: TransferJob): Promise<TransferJob> {
    const jobs = await this.#jobs()
    const stored = (jobs[job.id] = omitUndefinedDeep({ ...job, updatedAt: this.#now() }))
    await this.#write(jobs)
    return { ...stored }
  }

  /** A field given as undefined is removed. */
  async patch(id: string, changes: Partial<TransferJob>): Promise<TransferJob> {
    const job = (await this.#jobs())[id]
    if (!job) throw new Error(`unknown transfer job: ${id}`)
    return this.put({ ...job, ...changes, id })
  }

  remove(id: string): Promise<number> {
    return this.#removeWhere((job) => job.id === id)
  }

  removeClip(clipId: string): Promise<number> {
    return this.#removeWhere((job) => job.clipId === clipId)
  }

  clear(): Promise<number> {
    return this.#removeWhere(() => true)
  }

  /** Forgets what ended at least that long ago. */
  async pruneCompleted(ageMs: number): Promise<number> {
    const until = this.#now() - ageMs
    const isOld = ({ state, updatedAt }: TransferJob) =>
      (state === 'complete' || state === 'cancelled') && updatedAt <= until
    return Object.values(await this.#jobs()).some(isOld) ? this.#removeWhere(isOld) : 0
  }

  async #removeWhere(isGone: (job: TransferJob) => boolean): Promise<number> {
    const jobs = await this.#jobs()
    const gone = Object.values(jobs).filter(isGone)
    for (const { id } of gone) delete jobs[id]
    await this.#write(jobs)
    return gone.length
  }

  #jobs(): Promise<Jobs> {
    return (this.#loading ??= this.#read())
  }

  async #read(): Promise<Jobs> {
    const jobs: Jobs = Object.create(null) as Jobs
    try {
      const stored = JSON.parse(await readFile(this.#path, 'utf8')) as { version?: unknown; jobs?: Jobs }
      if (stored.version === VERSION)
        for (const [id, job] of Object.entries(stored.jobs ?? {})) if (isJob(job)) jobs[id] = job
    } catch {
      // Transfers then start over, which is all that the table saves.
    }
    return jobs
  }

  /** Each write begins after the one before, so that the file always holds one whole table. */
  #write(jobs: Jobs): Promise<void> {
    const write = async () => {
      const partial = `${this.#path}.partial`
      await mkdir(dirname(this.#path), { recursive: true, mode: 0o700 })
      await writeFile(partial, JSON.stringify({ version: VERSION, jobs }), { mode: 0o600 })
      await rename(partial, this.#path)
    }
    const written = this.#writing.then(write)
    this.#writing = written.catch(() => {}) // Told to the one who asked; the next write is another's.
    return written
  }
}
