import { useEffect, useState } from 'react'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { clipVideoTitle, isPlayableVideoClip } from '../../../packages/shared/clip-media.ts'
import type { ResolvedMedia } from '../../../packages/shared/vellumate-api.ts'
import { VIDEO_HOVER_PREVIEW_SECONDS } from '../../../packages/shared/youtube-links.ts'
import { playableUrl } from '../../bridge/playable-url.ts'
import { core } from '../../bridge/vellumate.ts'
import { classNames } from '../../ui/class-names.ts'
import { PlayIcon } from '../../ui/icons.tsx'
import { ownPress } from './card-button.tsx'
import { CardPicture, DurationChip, PictureCaption } from './card-picture.tsx'
import './video-card-visual.css'

/** A pointer on its way somewhere else starts no video. */
const HOVER_MS = 280

/** What plays while the pointer rests on the clip. */
function useHoverMedia(id: string, isPlayable: boolean, hovered: boolean): ResolvedMedia | null {
  const [media, setMedia] = useState<ResolvedMedia | null>(null)
  useEffect(() => {
    if (!isPlayable || !hovered) return
    let left = false
    const timer = setTimeout(async () => {
      const answer = await core()
        .clipboard.resolveMedia(id)
        .catch(() => null)
      if (!left) setMedia(answer)
    }, HOVER_MS)
    return () => {
      left = true
      clearTimeout(timer)
      setMedia(null)
    }
  }, [id, isPlayable, hovered])
  return media
}

function HoverPlayer({ kind, url }: ResolvedMedia) {
  if (kind === 'youtube') {
    return (
      <iframe
        className="video-hover video-hover-framed"
        src={url}
        title="Video preview"
        allow="autoplay; encrypted-media"
        referrerPolicy="strict-origin-when-cross-origin"
        tabIndex={-1}
        aria-hidden="true"
      />
    )
  }
  return (
    <video
      className="video-hover"
      src={playableUrl(url)}
      muted
      autoPlay
      playsInline
      loop
      onTimeUpdate={({ currentTarget: video }) => {
        if (video.currentTime >= VIDEO_HOVER_PREVIEW_SECONDS) video.currentTime = 0
      }}
    />
  )
}

interface VideoCardVisualProps {
  item: ClipboardListItem
  thumbnail: string
  /** Seconds. */
  duration?: number
  onPreview: () => void
}

/** A video by its still picture; it plays silently under a resting pointer. */
export function VideoCardVisual({ item, thumbnail, duration, onPreview }: VideoCardVisualProps) {
  const [hovered, setHovered] = useState(false)
  const media = useHoverMedia(item.id, isPlayableVideoClip(item), hovered)
  const title = clipVideoTitle(item)
  return (
    <div className="video-visual" onPointerEnter={() => setHovered(true)} onPointerLeave={() => setHovered(false)}>
      <CardPicture
        src={thumbnail}
        alt={title}
        className={classNames('secret-part', media && 'video-still-hidden')}
        // The play button above it says enough.
        missing={<div className="video-still-missing" />}
      />
      {media && <HoverPlayer {...media} />}
      <PictureCaption>{title}</PictureCaption>
      <button type="button" className="video-play" aria-label="Preview video" {...ownPress(onPreview)}>
        <span>
          <PlayIcon size={16} filled />
        </span>
      </button>
      {duration ? <DurationChip seconds={duration} /> : null}
    </div>
  )
}
