import { isErased, readClipDocument } from '../../packages/shared/cloud-clip-document.ts'
import { textOf } from '../../packages/shared/metadata-values.ts'
import type { SmartCollectionRule } from '../../packages/shared/search-filters.ts'
import { LARGE_CONTENT_THRESHOLD } from '../core/configuration.ts'
import { addPendingPush } from '../core/pending-operations.ts'
import { type CloudDocument, type CloudDocuments, type CloudFields, REMOVE_FIELD, SERVER_TIME } from '../cloud/cloud.ts'
import {
  decryptCloudCollectionDocument,
  openSnippetTexts,
  type SealedCollectionTexts,
  type SealedSnippetTexts,
  wrapClipboardDocForE2ee,
  wrapCollectionDocForE2ee,
  wrapSnippetDocForE2ee,
} from './cloud-documents.ts'
import { sealErasure } from './readable-documents.ts'
import { E2eeLockedWriteError } from './blocked-writes.ts'
import { readKeyId } from './keywrap.ts'
import { isConnectionLoss } from '../cloud/sync-errors.ts'
import { type CryptoContext, isSignedIn, signedIn } from './crypto-context.ts'
import type { SyncKey } from './encryption.ts'
import { normalizeE2eeKeyId } from './envelopes.ts'

const PAGE = 100
const AT_ONCE = 20
const RETRY_MS = 10_000

/** What has to change in a document of each collection; null when it is sealed already, or not ours to open. */
type Reseal = (document: CloudDocument, key: SyncKey, keyId: string) => CloudFields | null

const resealClip: Reseal = (document, key, keyId) => {
  const clip = readClipDocument(document)
  // A device that is away must erase it, too.
  if (!clip.enc && isErased(clip))
    return {
      enc: sealErasure(key, clip.hash, clip.erasedAt),
      e2eeKeyId: normalizeE2eeKeyId(keyId),
      syncedAt: SERVER_TIME,
    }
  const sealed = wrapClipboardDocForE2ee(clip, key, keyId)
  if (!sealed) return null
  const { content, preview, title, metadata, sourceApp, deviceName, captureOrigin, enc, e2eeKeyId } = sealed
  const changes = { content, preview, title, metadata, sourceApp, deviceName, captureOrigin, enc, e2eeKeyId }
  return { ...changes, syncedAt: SERVER_TIME }
}

const resealSnippet: Reseal = ({ fields }, key, keyId) => {
  if (fields.enc) return null
  const { trigger, body, name } = fields
  return wrapSnippetDocForE2ee({ trigger: textOf(trigger), body: textOf(body), name: textOf(name) }, key, keyId)
}

const resealCollection: Reseal = ({ fields }, key, keyId) => {
  const enc = fields.enc as SealedCollectionTexts | null | undefined
  const name = textOf(fields.name)
  const rules = (fields.rules ?? null) as SmartCollectionRule | null
  if (enc && !name && !rules && !fields.deviceName) return null
  // Half sealed by an early version: what stands in the open is newer, and replaces only what it holds.
  const sealed = enc ? decryptCloudCollectionDocument({ name: '', rules: null, enc }, key) : { name, rules }
  if (!sealed) return null
  const whole = { name: name || sealed.name, rules: rules ?? sealed.rules, deviceName: '' }
  return { ...wrapCollectionDocForE2ee(whole, key, keyId), syncedAt: SERVER_TIME }
}

/** A clip's place in a collection carries some of its text, for devices that don't have the clip yet. */
const cleanMembership: Reseal = ({ fields }) =>
  fields.title || fields.preview || fields.deviceName
    ? { title: REMOVE_FIELD, preview: REMOVE_FIELD, deviceName: REMOVE_FIELD }
    : null

const COLLECTIONS: [string, Reseal][] = [
  ['clipboard', resealClip],
  ['snippets', resealSnippet],
  ['collections', resealCollection],
  ['collection_memberships', cleanMembership],
]

type Change = (document: CloudDocument) => CloudFields | null

/** Goes through documents page by page and changes those that need it; false when `documentsNow` ended it early. */
async function changeAll(
  userId: string,
  /** The account's key that the changes are for; null when it has none any more. */
  keyId: string | null,
  name: string,
  documentsNow: () => CloudDocuments | null,
  changeOf: Change,
): Promise<boolean> {
  const collection = `users/${userId}/${name}`
  for (let startAfter: string | undefined; ;) {
    const documents = documentsNow()
    if (!documents) return false
    const page = await documents.query({ collection, orderBy: ['__name__', 'asc'], limit: PAGE, startAfter })
    const stale = page.filter((document) => changeOf(document))
    for (let from = 0; from < stale.length; from += AT_ONCE)
      await Promise.all(
        stale.slice(from, from + AT_ONCE).map(({ path }) => changeNow(documents, userId, keyId, path, changeOf)),
      )
    if (page.length < PAGE) return true
    startAfter = page.at(-1)!.id
  }
}

const runOf = (userId: string, keyId: string) => `${userId}:${normalizeE2eeKeyId(keyId)}:sealed`

/** This device turns encryption on: what is readable in the cloud is the user's own, and for this device to seal. */
export const oweSealing = ({ relabelProgress }: CryptoContext, userId: string, keyId: string): void =>
  relabelProgress.set(runOf(userId, keyId), { cursors: {}, done: [] })

/**
 * Seals what the account had in the cloud before it was encrypted. Only the device that turned encryption on does so, once:
 * what is readable later may come from somebody without the key, and sealed it would look genuine. When the connection is
 * lost on the way it goes on soon; after any other failure, the next start does.
 */
export function sealExistingDocuments(context: CryptoContext, userId: string): Promise<void> {
  context.sealing ??= sealAll(context, userId)
    .catch((error: unknown) => {
      if (isConnectionLoss(error)) setTimeout(goOn, RETRY_MS).unref()
      throw error
    })
    .finally(() => (context.sealing = null))
  const goOn = () =>
    sealExistingDocuments(context, userId).catch((error: Error) =>
      console.warn('[e2ee] readable documents are not sealed yet:', error.message),
    )
  return context.sealing
}

async function sealAll(context: CryptoContext, userId: string): Promise<void> {
  const { held } = context.sync
  const { key, keyId } = held
  if (!key || held.owner !== userId) return
  const run = runOf(userId, keyId)
  const { done } = context.relabelProgress.get(run)
  const left = context.relabelProgress.has(run) ? COLLECTIONS.filter(([name]) => !done.includes(name)) : []
  const documentsNow = () =>
    (isSignedIn(context, userId) && held.key?.equals(key) && signedIn(context)?.documents) || null
  // Without a proof of the new key, the other devices would take over no more than the blocked ones.
  if (left.length > 0) void context.sync.captureRules.confirmRules()
  const withObjects = new Set<unknown>()
  for (const [name, reseal] of left) {
    const isWhole = await changeAll(userId, normalizeE2eeKeyId(keyId), name, documentsNow, (document) => {
      const { enc, type, storagePath, hash } = document.fields
      if (!enc && (type === 'file' || storagePath)) withObjects.add(hash)
      return reseal(document, key, keyId)
    })
    if (!isWhole) return
    done.push(name)
    context.relabelProgress.set(run, { cursors: {}, done })
  }
  sendAgain(context, userId, withObjects)
}

/** Files and large pictures lie beside the documents, readable too. Those that are here go up again, in their place. */
function sendAgain({ sync }: CryptoContext, userId: string, hashes: ReadonlySet<unknown>): void {
  for (const hash of hashes) {
    const id = typeof hash === 'string' && sync.library.getListItemByHash(hash)?.id
    const clip = id ? sync.library.getItem(id) : null
    if (!clip) continue
    const isHere = clip.type === 'file' ? sync.files.hasToBeSealed(clip) : clip.content.length > LARGE_CONTENT_THRESHOLD
    if (isHere) addPendingPush(userId, clip.id)
  }
  if (hashes.size > 0) void sync.engine.flushPendingOps()
}

const openSnippet = ({ fields }: CloudDocument, key: SyncKey): CloudFields | null => {
  const enc = fields.enc as SealedSnippetTexts | null | undefined
  const opened = enc && openSnippetTexts(enc, key)
  return opened ? { ...opened } : null
}

const openCollection = ({ fields }: CloudDocument, key: SyncKey): CloudFields | null => {
  const enc = fields.enc as SealedCollectionTexts | null | undefined
  const opened = enc && decryptCloudCollectionDocument({ name: '', rules: null, enc }, key)
  return opened ? { name: opened.name, rules: opened.rules } : null
}

/**
 * Makes snippets and collections readable again, once the account is no longer encrypted: nobody has the key afterwards,
 * and a new device would never get them.
 */
export async function openSharedDocuments(context: CryptoContext, userId: string, key: SyncKey): Promise<void> {
  const documentsNow = () => (isSignedIn(context, userId) && signedIn(context)?.documents) || null
  for (const [name, open] of [
    ['snippets', openSnippet],
    ['collections', openCollection],
  ] as const)
    await changeAll(userId, null, name, documentsNow, (document) => {
      const opened = open(document, key)
      return opened && { ...opened, enc: null, e2eeKeyId: null }
    })
}

/**
 * Changes a document as it is at that moment: it may have been edited or erased since its page was read. Rejects when
 * another device has changed the account's encryption meanwhile: nobody could open it then.
 */
const changeNow = (
  documents: CloudDocuments,
  userId: string,
  keyId: string | null,
  path: string,
  changeOf: Change,
): Promise<void> =>
  documents.transaction(async (transaction) => {
    const [keyIdNow, document] = await Promise.all([readKeyId(transaction, userId), transaction.read(path)])
    if (keyIdNow !== keyId) throw new E2eeLockedWriteError()
    const fields = document && changeOf(document)
    if (fields) transaction.write({ kind: 'update', path, fields })
  })
