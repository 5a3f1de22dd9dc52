import { useEffect, useState } from 'react'
import {
  clipLinkUrl,
  clipVisualThumbnail,
  isVectorPicture,
  isVideoFileClip,
} from '../../../packages/shared/clip-media.ts'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import type { ResolvedMedia } from '../../../packages/shared/vellumate-api.ts'
import { extractYoutubeVideoId, youtubePreviewEmbedUrl } from '../../../packages/shared/youtube-links.ts'
import { core } from '../../bridge/vellumate.ts'
import { fileTransferStates } from '../card/file-transfer.ts'

/**
 * An answer counts for the clip that it was asked for: the selection may have moved on. A new revision asks again, and
 * the last answer stays until then.
 */
function useAnswer<Answer>(key: string | null, ask: () => Promise<Answer>, revision = ''): Answer | undefined {
  const [answer, setAnswer] = useState<{ key: string; value: Answer } | null>(null)
  useEffect(() => {
    if (key === null) return
    let isWanted = true
    ask().then(
      (value) => isWanted && setAnswer({ key, value }),
      (error: unknown) => console.warn('[preview] the core did not answer', error),
    )
    return () => {
      isWanted = false
    }
    // Key and revision stand for all that the question depends on.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
  }, [key, revision])
  return answer && answer.key === key ? answer.value : undefined
}

/** The picture of an image clip in full size, once it has come. */
export function useFullImage(item: ClipboardListItem): string | null {
  const { id, type } = item
  const picture = useAnswer(type === 'image' ? id : null, () => core().clipboard.resolveImage(id)) ?? ''
  return isVectorPicture(picture) && !clipVisualThumbnail(item) ? null : picture || null
}

interface PreviewMedia {
  media: ResolvedMedia | null
  error: string | null
}

/** What plays the clip's video; neither media nor an error while it is looked for. */
export function usePreviewMedia(item: ClipboardListItem): PreviewMedia {
  const videoId = extractYoutubeVideoId(clipLinkUrl(item))
  const isAsked = !videoId && isVideoFileClip(item)
  const answer = useAnswer(
    isAsked ? item.id : null,
    () => core().clipboard.resolveMedia(item.id, 'preview'),
    // A film that is still on its way can be had once it is here.
    fileTransferStates(item.metadata).join(),
  )
  if (videoId) return { media: { kind: 'youtube', url: youtubePreviewEmbedUrl(videoId) }, error: null }
  return { media: answer ?? null, error: answer === null ? 'This video isn’t available to preview yet.' : null }
}
