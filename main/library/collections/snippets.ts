import { randomUUID } from 'node:crypto'
import type { Snippet } from '../../../packages/shared/search-filters.ts'
import type { Store } from '../store/store.ts'

interface SnippetRow {
  id: string
  trigger: string
  body: string
  name: string | null
  created_at: number
  updated_at: number
}

const toSnippet = (store: Store, row: SnippetRow): Snippet => ({
  id: row.id,
  trigger: row.trigger,
  body: store.cipher.decrypt(row.body),
  ...(row.name && { name: row.name }),
  createdAt: row.created_at,
  updatedAt: row.updated_at,
})

function checkedTrigger(trigger: string): string {
  const trimmed = trigger.trim()
  if (!trimmed) throw new Error('Trigger is required')
  return trimmed
}

/** Writes a snippet under its id; one that is there keeps the time when it was made. */
function write(store: Store, { id, trigger, body, name, createdAt, updatedAt }: Snippet): void {
  store.run(
    `INSERT INTO snippets (id, trigger, body, name, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT (id) DO UPDATE SET
       trigger = excluded.trigger, body = excluded.body, name = excluded.name, updated_at = excluded.updated_at`,
    id,
    trigger,
    store.cipher.encrypt(body),
    name || null,
    createdAt,
    updatedAt,
  )
}

// The engine ignores letter case in ASCII only, so triggers are compared here; there are never many.
const caseless = (text: string) => text.toLowerCase()
const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)
const snippetRows = (store: Store) => store.all<SnippetRow>('SELECT * FROM snippets ORDER BY trigger')

export const listSnippets = (store: Store): Snippet[] =>
  snippetRows(store)
    .toSorted((a, b) => compare(caseless(a.trigger), caseless(b.trigger)))
    .map((row) => toSnippet(store, row))

export function createSnippet(
  store: Store,
  { trigger, body, name }: Pick<Snippet, 'trigger' | 'body' | 'name'>,
  now = Date.now(),
): Snippet {
  const snippet = { id: randomUUID(), trigger: checkedTrigger(trigger), body, createdAt: now, updatedAt: now }
  const named = name ? { ...snippet, name } : snippet
  write(store, named)
  return named
}

export interface SnippetPatch {
  trigger?: string
  body?: string
  /** Null takes the name away. */
  name?: string | null
}

/** Null when there is no such snippet. */
export function updateSnippet(store: Store, id: string, patch: SnippetPatch, now = Date.now()): Snippet | null {
  const row = store.get<SnippetRow>('SELECT * FROM snippets WHERE id = ?', id)
  if (!row) return null
  const stored = toSnippet(store, row)
  const { name: _name, ...rest } = stored
  const name = patch.name === undefined ? stored.name : patch.name
  const changed = {
    ...rest,
    trigger: checkedTrigger(patch.trigger ?? stored.trigger),
    body: patch.body ?? stored.body,
    ...(name && { name }),
    updatedAt: now,
  }
  write(store, changed)
  return changed
}

/**
 * Takes over a snippet of another device. Null when a different snippet has its trigger: the device that made the
 * second one decides, and the others of the same delivery must not wait for it.
 */
export function upsertSnippet(store: Store, snippet: Snippet): Snippet | null {
  try {
    write(store, snippet)
    return snippet
  } catch (error) {
    const { code, message } = error as { code?: string; message: string }
    if (!code?.startsWith('SQLITE_CONSTRAINT')) throw error
    console.warn(`[sync] snippet ${snippet.id} was skipped: ${message}`)
    return null
  }
}

/** Does nothing when a snippet has its id or trigger. */
export function insertSnippet(store: Store, snippet: Snippet): void {
  const isThere = snippetRows(store).some(({ id, trigger }) => id === snippet.id || trigger === snippet.trigger)
  if (!isThere) write(store, snippet)
}

/** By its trigger, in any letter case. */
export function findSnippet(store: Store, query: string): Snippet | null {
  const wanted = query.trim()
  const rows = wanted ? snippetRows(store).filter(({ trigger }) => caseless(trigger) === caseless(wanted)) : []
  const row = rows.find(({ trigger }) => trigger === wanted) ?? rows[0]
  return row ? toSnippet(store, row) : null
}

export const deleteSnippet = (store: Store, id: string): boolean =>
  store.run('DELETE FROM snippets WHERE id = ?', id) > 0
