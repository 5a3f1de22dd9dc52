import {
  filterPeopleShareCollections,
  isSharedAlbumId,
  isSharedCollectionId,
  SHARED_WITH_ME_ID,
} from '../../packages/shared/cloud-clips.ts'
import type { Collection } from '../../packages/shared/search-filters.ts'
import { shownText } from '../core/shown-text.ts'
import type { DesktopWindow } from '../../platform/windows.ts'
import type { CoreServices } from '../services/core-services.ts'
import { keepSharedClip } from '../sharing/keep-shared-clip.ts'
import type { RequestHandlers } from './bridge-transport.ts'

/** Well over the five seconds for which the shelf offers the way back. */
const UNDO_MS = 8000

type CollectionServices = Pick<CoreServices, 'events' | 'library' | 'overlay' | 'sharing' | 'syncEngine'>

/** Takes a clip out of a collection, on all devices. */
export function leaveCollection({ library, syncEngine }: CollectionServices, collectionId: string, itemId: string) {
  const hash = library.removeFromCollection(collectionId, itemId)
  if (hash) void syncEngine.deleteMembership(collectionId, hash)
}

export function collectionHandlers(services: CollectionServices) {
  const { events, library, overlay, sharing, syncEngine } = services
  const find = (id: string): Collection | undefined => library.getCollections().find((one) => one.id === id)

  function pushed(collection: Collection): Collection {
    void syncEngine.pushCollectionConfig(collection)
    return collection
  }

  function pushIfThere(id: string): true {
    const collection = find(id)
    if (collection) pushed(collection)
    return true
  }

  /** The shelf looks again after its own changes; of those made in the settings it must hear. */
  function tellShelf(asking: DesktopWindow): void {
    if (asking !== overlay.getOverlayWindow()) events.toOverlay('collections:updated')
  }

  async function addToShared(collectionId: string, itemId: string): Promise<boolean> {
    if (!sharing.isEnabled()) throw new Error('Sharing is not available yet.')
    const clip = library.getItem(itemId) ?? sharing.getItem(itemId)
    if (!clip) return false
    try {
      await sharing.shareToCollection(collectionId, clip)
    } catch (error) {
      throw new Error(shownText(error, 'Share failed'), { cause: error })
    }
    return true
  }

  function deleteForGood(id: string): void {
    const collection = find(id)
    library.deleteCollection(id)
    if (collection && !collection.isSystem) void syncEngine.deleteCollectionConfig(id)
  }

  let undoTimer: NodeJS.Timeout | undefined
  function endUndo(): void {
    clearTimeout(undoTimer)
    const id = library.plannedCollection()
    library.planCollectionDelete('')
    if (id) deleteForGood(id)
  }
  // The program ended while it could still be taken back.
  endUndo()

  return {
    'collections:list': () => {
      const own = library.getCollections()
      if (!sharing.isEnabled()) return filterPeopleShareCollections(own)
      sharing.startIfNeeded()
      const itemCount = sharing.inboxCount()
      const counted = own.map((one) => (one.id === SHARED_WITH_ME_ID ? { ...one, itemCount } : one))
      return [...counted, ...sharing.albumCollections()]
    },
    'collections:create': (_asking, name) => pushed(library.createCollection(name)),
    'collections:createSmart': (asking, name, rules) => {
      const collection = library.createSmartCollection(name, rules)
      tellShelf(asking)
      return pushed(collection)
    },
    'collections:updateSmart': (asking, id, name, rules) => {
      library.updateSmartCollection(id, name, rules)
      tellShelf(asking)
      return pushIfThere(id)
    },
    'collections:setEnabled': (asking, id, enabled) => {
      if (isSharedCollectionId(id)) return true
      library.setCollectionEnabled(id, enabled)
      tellShelf(asking)
      return pushIfThere(id)
    },
    'collections:rename': (_asking, id, name) => {
      library.renameCollection(id, name)
      return pushIfThere(id)
    },
    'collections:delete': (asking, id) => {
      deleteForGood(id)
      tellShelf(asking)
      return true
    },
    'collections:deleteWithUndo': (_asking, id) => {
      endUndo()
      library.planCollectionDelete(id)
      undoTimer = setTimeout(endUndo, UNDO_MS).unref()
      return true
    },
    'collections:undoDelete': () => {
      clearTimeout(undoTimer)
      library.planCollectionDelete('')
      return true
    },
    'collections:reorder': (_asking, ids) => {
      const own = ids.filter((id) => !isSharedAlbumId(id))
      library.reorderCollections(own)
      for (const collection of library.getCollections()) if (own.includes(collection.id)) pushed(collection)
      return true
    },
    'collections:addItem': async (_asking, collectionId, itemId) => {
      if (isSharedAlbumId(collectionId)) return addToShared(collectionId, itemId)
      // What others shared has a place among the own clips only once it is kept.
      const id = keepSharedClip({ library, syncEngine, sharing }, itemId)?.id ?? itemId
      const added = library.addToCollection(collectionId, id)
      if (added) void syncEngine.pushMembership(collectionId, added.hash, added.sortOrder)
      return added !== null
    },
    'collections:removeItem': (_asking, collectionId, itemId) => {
      leaveCollection(services, collectionId, itemId)
      return true
    },
  } satisfies Partial<RequestHandlers>
}
