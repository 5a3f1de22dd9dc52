import { getPullCursor } from '../core/sync-progress.ts'
import type { CloudDocument, CloudDocuments } from '../cloud/cloud.ts'
import { type CryptoContext, signedIn } from './crypto-context.ts'
import type { SyncKey } from './encryption.ts'
import { isE2eePayload, normalizeE2eeKeyId, openText } from './envelopes.ts'

const COLLECTIONS = ['clipboard', 'snippets', 'collections'] as const
const PAGE = 200
const MAX_PAGES = 25
const MAX_UNLABELLED_PAGES = 10

const runOf = (userId: string, keyId: string) => `${userId}:${normalizeE2eeKeyId(keyId)}`

/** Lets the relabelling of a generation run once more. */
export const startRelabelAgain = ({ relabelRuns }: CryptoContext, userId: string, keyId: string): void =>
  void relabelRuns.delete(runOf(userId, keyId))

function opensWith(key: SyncKey, enc: unknown): boolean {
  const texts = typeof enc === 'object' && enc !== null ? Object.values(enc) : []
  return texts.some((text) => isE2eePayload(text) && openText(key, text) !== null)
}

/**
 * Documents name the generation of the key that seals them. When the same key got a new one, they still carry the old:
 * this renews the label of all that the key opens, and touches nothing else. What does not fit into one run is left to a
 * later one. Never rejects.
 */
export async function relabelDocuments(
  context: CryptoContext,
  userId: string,
  key: SyncKey,
  keyId: string,
): Promise<void> {
  const account = signedIn(context)
  const run = runOf(userId, keyId)
  const { relabelRuns, relabelRefused } = context
  if (!account || relabelRuns.has(run)) return
  relabelRuns.add(run)
  const label = normalizeE2eeKeyId(keyId)
  const { documents } = account

  async function relabel(page: readonly CloudDocument[]): Promise<void> {
    const stale = page.filter(({ path, fields }) => !relabelRefused.has(path) && opensWith(key, fields.enc))
    const written = await Promise.allSettled(stale.map(({ path }) => documents.update(path, { e2eeKeyId: label })))
    written.forEach(({ status }, i) => status === 'rejected' && relabelRefused.add(stale[i]!.path))
  }

  let isComplete = true
  const progress = context.relabelProgress.get(run)
  for (const name of COLLECTIONS) {
    const collection = `users/${userId}/${name}`
    try {
      for (const side of ['<', '>'] as const)
        if (!(await relabelMislabelled(documents, collection, side, label, relabel))) isComplete = false
    } catch (error) {
      isComplete = false
      console.warn(`[e2ee] relabel of ${name} failed:`, (error as Error).message)
    }
    if (progress.done.includes(name)) continue
    // A new device has enough to fetch: its next start looks for documents without a label.
    if (getPullCursor(userId) === null) {
      isComplete = false
      continue
    }
    try {
      const last = await relabelUnlabelled(documents, collection, progress.cursors[name], relabel)
      if (last) progress.cursors[name] = last
      else progress.done.push(name)
      if (last) isComplete = false
      context.relabelProgress.set(run, progress)
    } catch (error) {
      isComplete = false
      console.warn(`[e2ee] legacy relabel of ${name} failed:`, (error as Error).message)
    }
  }
  if (!isComplete) relabelRuns.delete(run)
}

type Relabel = (page: readonly CloudDocument[]) => Promise<void>

/** Relabels documents whose label sorts before or behind the right one; returns false when some are left. */
async function relabelMislabelled(
  documents: CloudDocuments,
  collection: string,
  side: '<' | '>',
  label: string,
  relabel: Relabel,
): Promise<boolean> {
  let startAfter: CloudDocument | undefined
  for (let pages = 0; pages < MAX_PAGES; pages++) {
    const page = await documents.query({
      collection,
      where: [['e2eeKeyId', side, label]],
      orderBy: ['e2eeKeyId', 'asc'],
      limit: PAGE,
      startAfter,
    })
    await relabel(page)
    // Behind the last one read, not the last one changed: what cannot be changed must not come up again.
    startAfter = page.at(-1)
    if (page.length < PAGE) return true
  }
  return false
}

/** Documents of early versions, without any label; returns where to go on, or null at the end. */
async function relabelUnlabelled(
  documents: CloudDocuments,
  collection: string,
  from: string | undefined,
  relabel: Relabel,
): Promise<string | null> {
  let startAfter = from
  for (let pages = 0; pages < MAX_UNLABELLED_PAGES; pages++) {
    const page = await documents.query({ collection, orderBy: ['__name__', 'asc'], limit: PAGE, startAfter })
    await relabel(page.filter(({ fields }) => fields.enc && typeof fields.e2eeKeyId !== 'string'))
    startAfter = page.at(-1)?.id ?? startAfter
    if (page.length < PAGE) return null
  }
  return startAfter ?? null
}
