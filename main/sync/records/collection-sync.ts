import { isDeepStrictEqual } from 'node:util'
import type { Collection, CollectionKind } from '../../../packages/shared/search-filters.ts'
import { getDeviceId, getDeviceName } from '../../core/device-identity.ts'
import { decryptCloudCollectionDocument, wrapCollectionDocForE2ee } from '../../crypto/cloud-documents.ts'
import { isSealed } from '../../crypto/readable-documents.ts'
import { recordOf, textOf } from '../../../packages/shared/metadata-values.ts'
import { isSmartRule } from '../../../packages/shared/smart-rules.ts'
import { keyFor, needsKey } from '../documents/clip-documents.ts'
import type { CloudDocument, CloudFields } from '../../cloud/cloud.ts'
import { createSharedRecords } from './shared-records.ts'
import type { CollectionSync, SyncContext } from '../sync-context.ts'

type SharedCollection = Pick<
  Collection,
  'createdAt' | 'id' | 'name' | 'kind' | 'rules' | 'sortOrder' | 'enabled' | 'isSystem'
>

const KINDS: readonly CollectionKind[] = ['manual', 'smart', 'system']

export function createCollectionSync(context: SyncContext): CollectionSync {
  const { library } = context

  function toFields(userId: string, collection: SharedCollection): CloudFields | null {
    if (needsKey(context, userId)) return null
    const { createdAt: _ofThisLibrary, ...shared } = collection
    const fields = {
      ...shared,
      deviceId: getDeviceId(),
      deviceName: getDeviceName(),
    }
    const key = keyFor(context, userId)
    return key ? wrapCollectionDocForE2ee(fields, key, context.held.keyId) : { ...fields, enc: null }
  }

  function read({ id, fields }: CloudDocument): SharedCollection | null {
    const enc = recordOf(fields.enc)
    if (context.held.key && !isSealed(enc, 'name')) return null
    const { name, rules } = enc
    const opened = decryptCloudCollectionDocument(
      {
        name: textOf(fields.name),
        rules: isSmartRule(fields.rules) ? (fields.rules ?? null) : null,
        enc: fields.enc ? { name: textOf(name), rules: textOf(rules) } : null,
      },
      context.held.key,
    )
    const kind = KINDS.find((one) => one === fields.kind)
    if (!opened || !kind || !isSmartRule(opened.rules) || typeof fields.sortOrder !== 'number') return null
    return {
      id,
      kind,
      name: opened.name,
      rules: opened.rules,
      sortOrder: fields.sortOrder,
      enabled: fields.enabled !== false,
      isSystem: fields.isSystem === true,
      createdAt: 0,
    }
  }

  const records = createSharedRecords<SharedCollection>(context, {
    name: 'collections',
    serverTime: 'syncedAt',
    all: () => new Map(library.listCollections().map((collection) => [collection.id, collection])),
    // The built-in ones are the same everywhere until the user hides or moves them.
    ownSince: ({ id, isSystem, createdAt }, userId) => (isSystem || library.staysHere(id, userId) ? null : createdAt),
    toFields,
    read,
    isSame: (here, there) =>
      here.name === there.name &&
      here.kind === there.kind &&
      here.sortOrder === there.sortOrder &&
      here.enabled === there.enabled &&
      isDeepStrictEqual(here.rules, there.rules),
    store(there) {
      library.upsertCollectionFromCloud(there)
      return true
    },
    remove: library.deleteCollectionFromCloud,
    async alsoDeleted(userId, id) {
      const members = await context.session.cloud!.documents.query({
        collection: `users/${userId}/collection_memberships`,
        where: [['collectionId', '==', id]],
      })
      return members.map(({ path }) => ({ kind: 'delete', path }))
    },
    tell: () => context.callbacks().remoteCollections(),
    failure: 'Collection sync failed',
  })

  return {
    startListening: records.startListening,
    pushCollectionConfig: ({ id }) => records.changed(id),
    deleteCollectionConfig: records.removed,
  }
}
