import { useEffect, useState } from 'react'
import type { Collection, Snippet } from '../../../packages/shared/search-filters.ts'
import { SYSTEM_COLLECTIONS } from '../../../packages/shared/search-filters.ts'
import { core } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'
import { Button } from '../../ui/button.tsx'
import { RefreshIcon, SparklesIcon } from '../../ui/icons.tsx'
import { Logo } from '../../ui/logo.tsx'
import { MOD_KEY } from '../../ui/shortcut-labels.ts'
import { requestAskAi } from '../ai/ask-ai.ts'

interface EmptyShelfFacts {
  collection?: Pick<Collection, 'name' | 'kind' | 'itemCount'>
  collectionId: string
  /** A search text, or a device or kind filter. */
  isNarrowed: boolean
}

/** Why the shelf is empty, and what helps. */
function emptyShelfTexts({ collection, collectionId, isNarrowed }: EmptyShelfFacts): [title: string, help: string] {
  const noMatch: [string, string] = ['No matching clips', 'Try a different search or switch back to All']
  if (isNarrowed) return noMatch
  const name = collection?.name || 'Collection'
  const waiting = collection?.itemCount ?? 0
  if (collection?.kind === 'manual' && waiting > 0) {
    const clips = waiting === 1 ? 'clip' : 'clips'
    const have = waiting === 1 ? 'hasn’t' : 'haven’t'
    return [
      'Waiting for clips to sync',
      `${waiting} ${clips} in ${collection.name || 'this collection'} ${have} landed on this computer yet. Large files and folders appear after they finish uploading.`,
    ]
  }
  if (collection?.kind === 'manual') {
    return [`${name} is empty`, 'Drag clips here from the shelf, or right-click a clip → Add to collection']
  }
  if (collectionId === SYSTEM_COLLECTIONS.SHARED_WITH_ME) {
    return [
      'Nothing shared with you yet',
      'When someone sends you a clip, it lands here. Copy or Keep to add it to your history.',
    ]
  }
  if (collection?.kind === 'shared') {
    return [`${name} is empty`, 'Drag a clip onto this collection, or use Share on a card.']
  }
  if (collectionId !== SYSTEM_COLLECTIONS.ALL) return noMatch
  return ['Your clipboard is empty', 'Copy something — it appears here instantly']
}

/** The snippet that Enter would paste for this text. */
function useSnippetFor(query: string): Snippet | undefined {
  const [snippets, setSnippets] = useState<Snippet[]>([])
  useEffect(() => {
    if (!query) return
    let isStale = false
    core()
      .snippets.list()
      .then(
        (list) => isStale || setSnippets(list),
        () => {}, // Without the list the shelf says what it always says.
      )
    return () => {
      isStale = true
    }
  }, [query])
  return snippets.find(({ trigger }) => trigger.toLowerCase() === query.toLowerCase())
}

export function EmptyShelf() {
  const query = useAppStore((state) => state.searchQuery.trim())
  const collectionId = useAppStore((state) => state.selectedCollectionId)
  const collection = useAppStore((state) => state.collections.find(({ id }) => id === state.selectedCollectionId))
  const isFiltered = useAppStore((state) => state.deviceFilter !== null || state.kindFilter !== null)
  const aiEnabled = useAppStore((state) => state.settings?.aiEnabled ?? false)
  const isShared = collectionId === SYSTEM_COLLECTIONS.SHARED_WITH_ME || collection?.kind === 'shared'
  const snippet = useSnippetFor(query)
  const [title, help] = snippet
    ? [`Snippet “${snippet.name || snippet.trigger}”`, 'Press Enter to paste it']
    : emptyShelfTexts({ collection, collectionId, isNarrowed: query !== '' || isFiltered })
  return (
    <div className="shelf-notice" role="status">
      <Logo size={34} />
      <h2>{title}</h2>
      <p>{help}</p>
      {aiEnabled && !isShared && query !== '' && (
        <Button variant="secondary" size="sm" icon={SparklesIcon} onClick={() => requestAskAi(query)}>
          Ask AI instead ({MOD_KEY}+Enter)
        </Button>
      )}
    </div>
  )
}

export function ShelfError({ message, onRetry }: { message: string; onRetry: () => void }) {
  return (
    <div className="shelf-notice" role="alert">
      <Logo size={34} />
      <h2>The clips could not be loaded</h2>
      <p>{message}</p>
      <Button variant="secondary" size="sm" icon={RefreshIcon} onClick={onRetry}>
        Try again
      </Button>
    </div>
  )
}
