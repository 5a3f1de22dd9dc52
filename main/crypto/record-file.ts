import { readFileSync } from 'node:fs'
import { writeWholeFile } from '../core/whole-files.ts'

/**
 * Small records by name in one JSON file, read once. A file that cannot be written is no reason to forget what this run
 * knows: the records hold until the end of the run, and the next write takes them along.
 */
export class RecordFile<Value extends object> {
  #records: Map<string, Value> | undefined

  constructor(
    readonly path: string,
    /** Makes a record of whatever the file holds. */
    readonly parse: (stored: unknown) => Value,
  ) {}

  has(name: string): boolean {
    return this.#all().has(name)
  }

  get(name: string): Value {
    return structuredClone(this.#all().get(name)) ?? this.parse(null)
  }

  set(name: string, value: Value): void {
    const known = this.#all().get(name)
    if (known && JSON.stringify(known) === JSON.stringify(value)) return
    this.#all().set(name, structuredClone(value))
    this.#write()
  }

  clear(name: string): void {
    if (this.#all().delete(name)) this.#write()
  }

  #all(): Map<string, Value> {
    return (this.#records ??= this.#read())
  }

  #read(): Map<string, Value> {
    try {
      const stored = JSON.parse(readFileSync(this.path, 'utf8')) as object
      return new Map(Object.entries(stored).map(([name, value]) => [name, this.parse(value)]))
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') console.warn(`[e2ee] ${this.path} starts over:`, error)
      return new Map()
    }
  }

  #write(): void {
    try {
      writeWholeFile(this.path, JSON.stringify(Object.fromEntries(this.#all())))
    } catch (error) {
      console.warn(`[e2ee] ${this.path} could not be written:`, error)
    }
  }
}
