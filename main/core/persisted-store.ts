import { readFileSync, renameSync } from 'node:fs'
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

/** A default of null stands for "nothing yet" and says nothing of what may come. */
function fits(value: unknown, fallback: unknown): boolean {
  return fallback == null || kindOf(value) === kindOf(fallback)
}

/**
 * A small record that outlives the program: one JSON file in the data folder. Nothing is kept in memory, so all
 * instances see each other's changes, and every change is on disk when the call returns.
 */
export class PersistedStore<Content extends object> {
  #unreadable = false

  /** The defaults stand in for what the file lacks, and for values of a wrong kind. */
  constructor(
    readonly name: string,
    readonly defaults: Content,
  ) {}

  get path(): string {
    return join(appFolders().data, `${this.name}.json`)
  }

  /** What the file holds. Throws when it is there but cannot be read, so that no change overwrites it. */
  stored(): Partial<Content> {
    let text
    try {
      text = readFileSync(this.path, 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
      throw error
    }
    try {
      const content: unknown = JSON.parse(text)
      if (isRecord(content)) return content as Partial<Content>
    } catch {
      // Handled like any other text that is no record.
    }
    const aside = `${this.path}.corrupt-${Date.now()}`
    renameSync(this.path, aside)
    console.warn(`[stores] "${this.name}" was damaged and starts anew; the old file is kept as ${aside}`)
    return {}
  }

  read(): Content {
    let stored: Partial<Content> = {}
    try {
      stored = this.stored()
      this.#unreadable = false
    } catch (error) {
      if (!this.#unreadable) console.warn(`[stores] "${this.name}" cannot be read, its defaults hold:`, error)
      this.#unreadable = true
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
    writeWholeFile(this.path, `${JSON.stringify(content, null, 2)}\n`)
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
