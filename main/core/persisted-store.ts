import { existsSync, readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { appFolders } from '../../platform/folders.ts'
import { writeWholeFile } from './whole-files.ts'

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function kindOf(value: unknown): string {
  if (Array.isArray(value)) return 'list'
  return value === null ? 'null' : typeof value
}

/** Null when there is no such file. */
function textOf(path: string): string | null {
  try {
    return readFileSync(path, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}

function recordIn(text: string): Record<string, unknown> | null {
  try {
    const content: unknown = JSON.parse(text)
    return isRecord(content) ? content : null
  } catch {
    return null
  }
}

/** A default of null stands for "nothing yet" and says nothing of what may come. */
function fits(value: unknown, fallback: unknown): boolean {
  return fallback == null || kindOf(value) === kindOf(fallback)
}

/**
 * A small record that outlives the program: one JSON file in the data folder. Nothing is kept in memory, so all
 * instances see each other's changes, and every change is on disk when the call returns.
 */
export class PersistedStore<Content extends object> {
  readonly #keepsCopy: boolean
  readonly #isLasting: boolean
  #unreadable = false
  /** The file was damaged when it was last read, and nothing could take its place. */
  wasLost = false

  /**
   * The defaults stand in for what the file lacks, and for values of a wrong kind. With `keepsCopy`, a copy of the last
   * record takes the place of a file that is damaged or gone. What changes many times a second and can be worked out
   * again is not `isLasting`: it survives the program's end, but perhaps no power cut.
   */
  constructor(
    readonly name: string,
    readonly defaults: Content,
    { keepsCopy = false, isLasting = true } = {},
  ) {
    this.#keepsCopy = keepsCopy
    this.#isLasting = isLasting
  }

  get path(): string {
    return join(appFolders().data, `${this.name}.json`)
  }

  get #copyPath(): string {
    return join(appFolders().data, `${this.name}.last-good.json`)
  }

  /** What the file holds. Throws when it is there but cannot be read, so that no change overwrites it. */
  stored(): Partial<Content> {
    const text = textOf(this.path)
    const content = text === null ? null : recordIn(text)
    if (content) return content as Partial<Content>
    if (text !== null) {
      const aside = `${this.path}.corrupt-${Date.now()}`
      renameSync(this.path, aside)
      console.warn(`[stores] "${this.name}" was damaged; the old file is kept as ${aside}`)
    }
    const copy = this.#copy()
    this.wasLost = text !== null && !copy
    if (!copy) return {}
    console.warn(`[stores] "${this.name}" is back as it was last`)
    this.replace(copy)
    return copy
  }

  get hasCopy(): boolean {
    return this.#readableCopy() !== null
  }

  #copy(): Partial<Content> | null {
    const text = this.#keepsCopy && existsSync(this.#copyPath) ? readFileSync(this.#copyPath, 'utf8') : ''
    return recordIn(text) as Partial<Content> | null
  }

  /** For a file that cannot be read: what holds it back may hold back its copy too. */
  #readableCopy(): Partial<Content> | null {
    try {
      return this.#copy()
    } catch {
      return null
    }
  }

  read(): Content {
    let stored: Partial<Content> = {}
    try {
      stored = this.stored()
      this.#unreadable = false
    } catch (error) {
      if (!this.#unreadable) console.warn(`[stores] "${this.name}" cannot be read:`, error)
      this.#unreadable = true
      stored = this.#readableCopy() ?? {}
    }
    return this.#complete(stored)
  }

  /** Replaces the values of the named keys and leaves all others; undefined removes one. */
  update(values: Partial<Content>): void {
    this.replace({ ...this.#complete(this.stored()), ...values })
  }

  #complete(stored: Partial<Content>): Content {
    const content = { ...structuredClone(this.defaults), ...stored }
    for (const [key, fallback] of Object.entries(this.defaults)) {
      if (!fits(content[key as keyof Content], fallback)) Object.assign(content, { [key]: structuredClone(fallback) })
    }
    return content
  }

  replace(content: Partial<Content>): void {
    const text = `${JSON.stringify(content, null, 2)}\n`
    writeWholeFile(this.path, text, { isLasting: this.#isLasting })
    if (this.#keepsCopy) writeWholeFile(this.#copyPath, text)
  }

  /** For a file that was written before there were copies. */
  copyOnce(): void {
    if (!existsSync(this.#copyPath) && existsSync(this.path)) writeWholeFile(this.#copyPath, readFileSync(this.path))
  }
}

/** A value for each account, in a map under one key of a store. */
export class AccountValues<Content extends object, Key extends keyof Content> {
  constructor(
    readonly store: PersistedStore<Content>,
    readonly key: Key,
  ) {}

  get(userId: string): ValueIn<Content[Key]> | undefined {
    const values = this.#values()
    return Object.hasOwn(values, userId) ? values[userId] : undefined
  }

  set(userId: string, value: ValueIn<Content[Key]>): void {
    this.#write({ ...this.#values(), [userId]: value })
  }

  delete(userId: string): void {
    const { [userId]: gone, ...others } = this.#values()
    if (gone !== undefined) this.#write(others)
  }

  #values(): Record<string, ValueIn<Content[Key]>> {
    return this.store.read()[this.key] as Record<string, ValueIn<Content[Key]>>
  }

  #write(values: Record<string, ValueIn<Content[Key]>>): void {
    this.store.update({ [this.key]: values } as Partial<Content>)
  }
}

type ValueIn<Values> = Values extends Record<string, infer Value> ? Value : never
