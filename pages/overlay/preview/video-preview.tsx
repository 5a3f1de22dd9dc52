import { clipVideoTitle, clipVisualThumbnail } from '../../../packages/shared/clip-media.ts'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { playableUrl } from '../../bridge/playable-url.ts'
import { usePreviewMedia } from './preview-media.ts'

/** Plays with sound where the system lets it, else silently, else waits for the user. */
async function playAloud(video: HTMLVideoElement) {
  video.muted = false
  try {
    await video.play()
  } catch {
    video.muted = true
    await video.play().catch(() => {})
  }
}

/** The title gets the given id. */
export function VideoPreview({ id, item }: { id: string; item: ClipboardListItem }) {
  const { media, error } = usePreviewMedia(item)
  const title = clipVideoTitle(item)
  const poster = clipVisualThumbnail(item) ?? undefined
  return (
    <>
      <h2 id={id} className="preview-title">
        {title}
      </h2>
      {media?.kind === 'youtube' ? (
        <iframe
          className="preview-screen"
          src={media.url}
          title={title}
          allow="autoplay; encrypted-media; picture-in-picture; fullscreen"
          referrerPolicy="strict-origin-when-cross-origin"
        />
      ) : media ? (
        <video
          key={media.url}
          className="preview-screen"
          src={playableUrl(media.url)}
          poster={poster}
          controls
          autoPlay
          muted
          playsInline
          preload="auto"
          onLoadedData={({ currentTarget }) => void playAloud(currentTarget)}
        />
      ) : (
        <div className="preview-screen preview-screen-waiting">
          {poster && <img src={poster} alt="" draggable={false} />}
          <p role="status">{error ?? 'Loading preview…'}</p>
        </div>
      )}
    </>
  )
}
