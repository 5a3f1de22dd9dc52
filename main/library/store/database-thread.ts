import { Worker } from 'node:worker_threads'

interface Tasks {
  /** How many tables and indexes the file has. */
  readSchema: number
  /** What is wrong with the file, or "ok" alone. */
  quickCheck: string[]
  /** Moves what was written from the log into the file, and waits for the disk. */
  moveLog: void
  /** Removes the log's old contents too, unless somebody reads them at this moment. */
  emptyLog: void
  /** Stops the upkeep of the full-text index; the next start rebuilds it. */
  forgetIndex: void
  /** Copies the whole library into the file `target`, which is then there whole or not at all; with the files, if told. */
  copy: void
  /** Writes the files that such a copy holds into a folder, and takes them out of it. */
  unpackFiles: void
  /** The same without the full-text index, which the next start rebuilds. Fails when the rest is not whole. */
  copyWithoutIndex: void
  /** Adds what can still be read of a damaged library to the copy of a backup, `target`. Returns how many clips. */
  addReadable: number
}

interface Reply {
  result: never
  error?: { message: string; code?: string }
}

/** Files beside the library. */
export interface LibraryFiles {
  folder: string
  /** The folders in it that count. */
  names: readonly string[]
  /** The library's own, which seals them too. */
  key: Buffer
}

/** Does something that takes seconds with a large database file. Fails with the engine's error and its code. */
export function workOnDatabase<Task extends keyof Tasks>(
  task: Task,
  path: string,
  target?: string,
  files?: LibraryFiles,
): Promise<Tasks[Task]> {
  return new Promise((resolve, reject) => {
    // It lies beside this file in the sources, and beside the whole program once that is built.
    const worker = new Worker(new URL('./database-worker.cjs', import.meta.url), {
      workerData: { task, path, target, files },
    })
    worker.once('message', ({ result, error }: Reply) => {
      if (error) reject(Object.assign(new Error(error.message), { code: error.code }))
      else resolve(result)
    })
    worker.once('error', reject)
    worker.once('exit', () => reject(new Error('The database thread ended early')))
  })
}
