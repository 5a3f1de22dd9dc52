import { clipType } from '../../../packages/shared/cloud-clips.ts'
import { applyMembershipTransferProgress, membershipDisplayFields } from '../../../packages/shared/cloud-transfers.ts'
import type { CollectionMembership } from '../../../packages/shared/search-filters.ts'
import { isUnproven } from '../../../packages/shared/unproven-clips.ts'
import { getDeviceId, getDeviceName } from '../../core/device-identity.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import type { CloudDocument, CloudFields } from '../../cloud/cloud.ts'
import { createSharedRecords } from './shared-records.ts'
import type { MembershipSync, SyncContext } from '../sync-context.ts'

const idOf = (collectionId: string, hash: string) => `${collectionId}__${hash}`
const numberOf = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined)

/** Which clips the user has put into which collection. They go by content, so they outlive a clip's removal and return. */
export function createMembershipSync(context: SyncContext): MembershipSync {
  const { library, encryption } = context

  function toFields(userId: string, { collectionId, hash, sortOrder }: CollectionMembership): CloudFields {
    const clip = library.getListItemByHash(hash)
    const { title, preview, deviceName, ...others } = clip ? membershipDisplayFields(clip, getDeviceName()) : {}
    // These documents are readable also in an encrypted account.
    const isSecret = clip?.metadata.sensitive === true || encryption.accountRequiresEncryption(userId)
    return {
      collectionId,
      hash,
      sortOrder,
      deviceId: getDeviceId(),
      ...others,
      ...(!isSecret && { title, preview, deviceName }),
    }
  }

  function read({ fields }: CloudDocument): CollectionMembership | null {
    const { collectionId, hash, title, preview, type, deviceName } = fields
    if (!textOf(collectionId) || !textOf(hash)) return null
    return {
      collectionId: textOf(collectionId),
      hash: textOf(hash),
      sortOrder: numberOf(fields.sortOrder) ?? 0,
      title: textOf(title) || null,
      preview: textOf(preview) || null,
      type: type ? clipType(type) : null,
      deviceId: textOf(fields.deviceId),
      deviceName: textOf(deviceName) || null,
      sizeBytes: numberOf(fields.sizeBytes),
      transferLoaded: numberOf(fields.transferLoaded),
      transferTotal: numberOf(fields.transferTotal),
    }
  }

  /** How far the upload of the clip's files has come on the device that sends them. */
  function showProgress(membership: CollectionMembership): boolean {
    const clip = membership.transferLoaded === undefined ? null : library.getListItemByHash(membership.hash)
    const moved = clip && applyMembershipTransferProgress(clip, [membership])
    if (!clip || !moved || moved === clip) return false
    const { totalSize, fileTransfers } = moved.metadata
    library.mergeItemMetadata(clip.id, { totalSize, fileTransfers })
    return true
  }

  const records = createSharedRecords<CollectionMembership>(context, {
    name: 'collection_memberships',
    serverTime: 'syncedAt',
    all() {
      // Its clip never arrives there: the others would wait for it in vain.
      const recoveryCodes = library.recoveryCodes()
      const memberships = library
        .getManualMemberships()
        .filter(({ hash }) => !recoveryCodes.has(hash) && !isUnproven(hash))
      return new Map(memberships.map((one) => [idOf(one.collectionId, one.hash), one]))
    },
    ownSince: ({ collectionId }, userId) => (library.staysHere(collectionId, userId) ? null : Date.now()),
    toFields,
    read,
    isSame: (here, there) => here.sortOrder === there.sortOrder && there.transferLoaded === undefined,
    store(there) {
      const isThere = library.upsertMembershipFromCloud(there)
      return showProgress(there) || isThere
    },
    remove(id) {
      const end = id.lastIndexOf('__')
      library.deleteMembershipFromCloud(id.slice(0, end), id.slice(end + 2))
    },
    tell: () => context.callbacks().remoteCollections(),
    failure: 'Membership sync failed',
  })

  return {
    startListening: records.startListening,
    pushMembership: (collectionId, hash) => records.changed(idOf(collectionId, hash)),
    deleteMembership: (collectionId, hash) => records.removed(idOf(collectionId, hash)),
  }
}
