import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { appFolders } from '../../platform/folders.ts'
import { isUnreadable, refuseUnreadable } from './store/clip-content.ts'
import { createAtRestCipher, fitOf } from './store/at-rest-cipher.ts'
import * as backfills from './upkeep/backfills.ts'
import { finishChanges } from './deletion/bulk-changes.ts'
import * as captions from './ai/caption-work.ts'
import * as reads from './clips/clip-reads.ts'
import { backfillMediaFlags } from './clips/media-flags.ts'
import * as records from './clips/clip-records.ts'
import * as updates from './clips/clip-updates.ts'
import { exactHash, hashOf, separatePictures } from './clips/picture-hashes.ts'
import { prepareCopy } from './clips/prepared-copy.ts'
import { findSamePicture } from './clips/same-picture.ts'
import { staysHere, leaveToAccount, leaveWhatIsAhead, renameFormerAccount } from './upkeep/former-accounts.ts'
import { filesOf } from './upkeep/library-files.ts'
import { prepareRestore } from './upkeep/restore-library.ts'
import { seedSystemCollections } from './collections/collection-seeds.ts'
import * as collections from './collections/collections.ts'
import { shrinkIfMostlyFree, vacuum } from './upkeep/compaction.ts'
import { workOnDatabase } from './store/database-thread.ts'
import { probeDecryptHealth, sealedSample, sealedSampleOf } from './store/decrypt-health.ts'
import { keyFileForm, type KeySealer } from './store/key-files.ts'
import { duplicateItem } from './clips/duplicate-clip.ts'
import * as duplicates from './upkeep/duplicate-images.ts'
import * as embeddings from './search/embedding-store.ts'
import * as facets from './clips/facets.ts'
import { getListItemsByIds } from './clips/filtered-cards.ts'
import * as historyFile from './upkeep/history-file.ts'
import * as images from './clips/image-files.ts'
import * as thumbnails from './clips/lazy-thumbnails.ts'
import * as memberships from './collections/memberships.ts'
import { onFilesErased } from './deletion/erase-clips.ts'
import { planCollectionDelete, plannedCollection } from './collections/planned-collection.ts'
import { newestHash, planDelete, plannedDelete } from './deletion/planned-delete.ts'
import * as bin from './deletion/recently-deleted.ts'
import * as retention from './deletion/retention.ts'
import * as preparation from './clips/row-preparation.ts'
import { listPendingMemberships, prependPendingMembershipGhosts } from './collections/pending-members.ts'
import { reopenRepair } from './store/repairs.ts'
import { removeOldPlainCopy } from './store/one-time-migrations.ts'
import { migrate } from './store/schema.ts'
import { joinRankings, search, smartSearch } from './search/search.ts'
import { countSmart } from './clips/smart-collections.ts'
import * as snippets from './collections/snippets.ts'
import { Store } from './store/store.ts'
import { deflateInflatedUpdatedAt, repairImpossibleTimes } from './upkeep/timeline-repair.ts'
import { maintainLog, waitForLog } from './store/write-log.ts'
import * as upserts from './clips/upsert.ts'

export interface LibraryOptions {
  /** The system's secret storage, open already; without one the key lies in a file that only the user can read. */
  secrets?: KeySealer
}

/** Where the library lies, unless the settings name another file. */
export const libraryPath = (dbPath?: string) => dbPath || join(appFolders().data, 'vellumate.db')

/** Everything that the user copied. One line an operation: each is explained in the file that it calls. */
export class ClipboardDatabase {
  private readonly store: Store

  constructor(dbPath?: string, { secrets }: LibraryOptions = {}) {
    const folder = appFolders().data
    const path = libraryPath(dbPath)
    mkdirSync(dirname(path), { recursive: true })
    const cipher = createAtRestCipher(folder, secrets, () => sealedSample(this.store.db))
    this.store = new Store(path, folder, cipher)
    try {
      maintainLog(this.store)
      migrate(this.store, backfillMediaFlags)
      // Where the key can't be had, nothing begins that needs it.
      if (sealedSample(this.store.db).length > 0) cipher.loadOrCreateKey()
      seedSystemCollections(this.store)
      this.prepareRows()
    } catch (error) {
      // A damaged file can only be replaced once nobody holds it.
      this.close()
      throw error
    }
  }

  /** How the key lies on the disk, for who has to open the secret storage before the library. */
  static readonly keyForm = (dbPath?: string) =>
    keyFileForm(appFolders().data, fitOf(sealedSampleOf(libraryPath(dbPath))))

  private on<Rest extends unknown[], Result>(operation: (store: Store, ...rest: Rest) => Result) {
    return (...rest: Rest): Result => operation(this.store, ...rest)
  }

  private prepareRows() {
    preparation.scheduleSearchIndexBackfill(this.store)
    preparation.scheduleDeviceEntityBackfill(this.store)
    preparation.scheduleSensitiveTextSealing(this.store)
    repairImpossibleTimes(this.store)
    separatePictures(this.store)
  }

  get isOpen() {
    return this.store.db.open
  }
  /** The library's file. */
  get path() {
    return this.store.db.name
  }
  close() {
    this.store.db.close()
  }
  readonly waitForLog = this.on(waitForLog)
  /** Stores everything that `work` does together, or nothing of it. */
  together<Result>(work: () => Result) {
    return this.store.transaction(work)
  }

  readonly vacuum = this.on(vacuum)
  readonly shrinkIfMostlyFree = this.on(shrinkIfMostlyFree)
  readonly removeOldPlainCopy = this.on(removeOldPlainCopy)
  readonly probeDecryptHealth = this.on(probeDecryptHealth)

  // Storing a clip, and what is found out about it later
  readonly prepareCopy = this.on(prepareCopy)
  readonly upsertItem = this.on(upserts.upsertItem)
  readonly receiveClip = this.on(upserts.receiveClip)
  readonly findSamePicture = this.on(findSamePicture)
  readonly hashOf = this.on(hashOf)
  readonly exactHash = this.on(exactHash)
  readonly bumpItem = this.on(upserts.bumpItem)
  readonly duplicateItem = this.on(duplicateItem)
  readonly setItemMetadata = this.on(updates.setItemMetadata)
  readonly mergeItemMetadata = this.on(updates.mergeItemMetadata)
  readonly enrichSource = this.on(updates.enrichSource)
  readonly setItemContent = this.on(updates.setItemContent)
  readonly setItemTitle = this.on(updates.setItemTitle)
  readonly upgradeRemoteImageContent = this.on(updates.upgradeRemoteImageContent)
  readonly toggleFavorite = this.on(updates.toggleFavorite)
  readonly togglePin = this.on(updates.togglePin)
  readonly setFlags = this.on(updates.setFlags)
  readonly toggleSensitive = this.on(updates.toggleSensitive)
  readonly setOnListItemUpdated = this.on(thumbnails.setOnListItemUpdated)

  // Pictures
  readonly offloadImageToDisk = this.on(images.offloadImageToDisk)
  readonly migrateImagesToDisk = this.on(images.migrateImagesToDisk)
  readonly resolveImageContent = this.on(images.resolveImageContent)

  // Reading
  readonly getItem = this.on(reads.getItem)
  readonly getItemByHash = this.on(reads.getItemByHash)
  readonly getMetadataByHash = this.on(reads.getMetadataByHash)
  readonly getItemsByIds = this.on(reads.getItemsByIds)
  readonly getListItem = this.on(reads.getListItem)
  readonly getListItemByHash = this.on(reads.getListItemByHash)
  readonly getFlaggedClips = this.on(reads.getFlaggedClips)
  readonly getListItemsByIds = this.on(getListItemsByIds)
  readonly getRecentLightItems = this.on(reads.getRecentLightItems)
  readonly getQuickPasteItems = this.on(reads.getQuickPasteItems)
  readonly getItemsBefore = this.on(reads.getItemsBefore)
  readonly getItemsUsedSince = this.on(reads.getItemsUsedSince)
  readonly getAllItems = this.on(reads.getAllItems)
  readonly newestHash = this.on(newestHash)
  readonly isUnreadable = this.on(isUnreadable)
  readonly refuseUnreadable = this.on(refuseUnreadable)
  readonly getCaptionedImages = this.on(reads.getCaptionedImages)
  readonly eachFileItem = this.on(reads.eachFileItem)
  readonly getLargeItems = this.on(reads.getLargeItems)
  readonly hasItemWithHash = this.on(reads.hasItemWithHash)
  readonly isLive = this.on(reads.isLive)
  readonly getHashForId = this.on(records.getHashForId)
  readonly recoveryCodes = this.on(records.recoveryCodes)
  readonly getAllItemIds = this.on(reads.getAllItemIds)
  readonly eachItemId = this.on(reads.eachItemId)
  readonly countActiveItems = this.on(reads.countActiveItems)
  readonly getStats = this.on(reads.getStats)
  readonly getDeviceFacets = this.on(facets.getDeviceFacets)
  readonly getSourceAppFacets = this.on(facets.getSourceAppFacets)
  readonly getWebsiteFacets = this.on(facets.getWebsiteFacets)
  readonly getUncaptionedImageIds = this.on(captions.getUncaptionedImageIds)
  readonly imageCaptionStats = this.on(captions.imageCaptionStats)

  // Searching
  readonly search = this.on(search)
  readonly smartSearch = this.on(smartSearch)
  readonly joinRankings = this.on(joinRankings)
  readonly listPendingMemberships = this.on(listPendingMemberships)
  readonly prependPendingMembershipGhosts = this.on(prependPendingMembershipGhosts)

  // Vectors of what clips mean
  readonly getEmbeddingBackfillBatch = this.on(embeddings.getEmbeddingBackfillBatch)
  readonly saveEmbeddings = this.on(embeddings.saveEmbeddings)
  readonly getStoredEmbeddings = this.on(embeddings.getStoredEmbeddings)

  // Recently Deleted, history clear and retention
  readonly softDeleteItem = (id: string) => bin.softDeleteItems(this.store, [id])
  readonly softDeleteItems = this.on(bin.softDeleteItems)
  readonly planDelete = planDelete
  readonly plannedDelete = plannedDelete
  readonly trashRowsForClear = this.on(bin.trashRowsForClear)
  readonly trashItemsByHash = this.on(bin.trashItemsByHash)
  readonly listRecentlyDeletedLocal = this.on(bin.listRecentlyDeletedLocal)
  readonly eachRecentlyDeleted = this.on(bin.eachRecentlyDeleted)
  readonly countRecentlyDeleted = this.on(bin.countRecentlyDeleted)
  readonly isTrashed = this.on(bin.isTrashed)
  readonly hasOnlyDeletedItemWithHash = this.on(bin.hasOnlyDeletedItemWithHash)
  readonly hasLiveCopy = this.on(bin.hasLiveCopy)
  readonly listLiveClipFlags = this.on(bin.listLiveClipFlags)
  readonly liveHashes = this.on(bin.liveHashes)
  readonly restoreDeletedItemLocal = this.on(bin.restoreDeletedItemLocal)
  readonly restoreDeletedByHash = this.on(bin.restoreDeletedByHash)
  readonly getToldDeletion = this.on(bin.getToldDeletion)
  readonly reviveTrashedByHash = this.on(bin.reviveTrashedByHash)
  readonly getTrashedFlags = this.on(bin.getTrashedFlags)
  readonly reviveTrashedForKeep = this.on(bin.reviveTrashedForKeep)
  readonly restoreAllTrashedLocal = this.on(bin.restoreAllTrashedLocal)
  readonly purgeDeletedItemLocal = this.on(bin.purgeDeletedItemLocal)
  readonly purgeDeletedByHash = this.on(bin.purgeDeletedByHash)
  readonly purgeAllDeletedLocal = this.on(bin.purgeAllDeletedLocal)
  readonly purgeExpiredDeletedLocal = this.on(bin.purgeExpiredDeletedLocal)
  readonly onFilesErased = this.on(onFilesErased)
  readonly deleteItem = this.on(bin.deleteItem)
  readonly finishChanges = this.on(finishChanges)
  readonly enforceRetention = this.on(retention.enforceRetention)
  readonly countRetentionCandidates = this.on(retention.countRetentionCandidates)

  // Collections and their members
  readonly getCollections = this.on(collections.getCollections)
  readonly listCollections = this.on(collections.listCollections)
  readonly createCollection = this.on(collections.createCollection)
  readonly createSmartCollection = this.on(collections.createSmartCollection)
  readonly updateSmartCollection = this.on(collections.updateSmartCollection)
  readonly setCollectionEnabled = this.on(collections.setCollectionEnabled)
  readonly renameCollection = this.on(collections.renameCollection)
  readonly deleteCollection = this.on(collections.deleteCollection)
  readonly planCollectionDelete = planCollectionDelete
  readonly plannedCollection = plannedCollection
  readonly reorderCollections = this.on(collections.reorderCollections)
  readonly getSyncableCollections = this.on(collections.getSyncableCollections)
  readonly getManualCollections = this.on(collections.getManualCollections)
  readonly upsertCollectionFromCloud = this.on(collections.upsertCollectionFromCloud)
  readonly deleteCollectionFromCloud = this.on(collections.deleteCollection)
  readonly countSmart = this.on(countSmart)
  readonly addToCollection = this.on(memberships.addToCollection)
  readonly removeFromCollection = this.on(memberships.removeFromCollection)
  readonly getCollectionIds = this.on(records.getCollectionIds)
  readonly collectionIdsForHash = this.on(records.collectionIdsForHash)
  readonly getManualMemberships = this.on(memberships.getManualMemberships)
  readonly upsertMembershipFromCloud = this.on(memberships.upsertMembershipFromCloud)
  readonly deleteMembershipFromCloud = this.on(memberships.deleteMembershipFromCloud)

  // Snippets
  readonly listSnippets = this.on(snippets.listSnippets)
  readonly createSnippet = this.on(snippets.createSnippet)
  readonly updateSnippet = this.on(snippets.updateSnippet)
  readonly upsertSnippet = this.on(snippets.upsertSnippet)
  readonly findSnippet = this.on(snippets.findSnippet)
  readonly deleteSnippet = this.on(snippets.deleteSnippet)

  // Accounts that were signed in before
  readonly leaveToAccount = this.on(leaveToAccount)
  readonly leaveWhatIsAhead = this.on(leaveWhatIsAhead)
  readonly renameFormerAccount = this.on(renameFormerAccount)
  readonly staysHere = this.on(staysHere)

  // The history as a file, and copies of the library
  readonly exportData = this.on(historyFile.exportData)
  readonly historyToWrite = this.on(historyFile.historyToWrite)
  importData(data: historyFile.ExportData) {
    return this.prepareImported(historyFile.importData(this.store, data))
  }
  async importHistory(read: () => AsyncIterable<historyFile.HistoryEntry[]>) {
    return this.prepareImported(await historyFile.importHistory(this.store, read))
  }
  private prepareImported(count: number) {
    reopenRepair(this.store, 'provenance')
    this.prepareRows()
    return count
  }
  /** Writes a complete copy of the open library to a file; for one that leaves this folder, with pictures and files. */
  backup(path: string, { withFiles = false } = {}) {
    return workOnDatabase('copy', this.store.db.name, path, withFiles ? filesOf(this.store) : undefined)
  }

  readonly prepareRestore = this.on(prepareRestore)

  // Passes that bring older clips up to date
  readonly scheduleThumbnailBackfill = this.on(thumbnails.scheduleThumbnailBackfill)
  readonly retryFailedThumbnails = this.on(thumbnails.retryFailedThumbnails)
  readonly backfillProvenance = this.on(backfills.backfillProvenance)
  readonly backfillSearchContext = this.on(backfills.backfillSearchContext)
  readonly dedupImages = this.on(duplicates.dedupImages)
  readonly rehashRecentImageDupKeys = this.on(duplicates.rehashRecentImageDupKeys)
  readonly deflateInflatedUpdatedAt = this.on(deflateInflatedUpdatedAt)
}
