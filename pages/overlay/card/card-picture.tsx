import { useState, type ReactNode } from 'react'
import { classNames } from '../../ui/class-names.ts'
import { formatDuration } from '../../ui/formats.ts'
import { ClockIcon, ImageIcon } from '../../ui/icons.tsx'

export function MissingPicture() {
  return (
    <div className="card-panel card-panel-missing" role="img" aria-label="Image preview unavailable">
      <ImageIcon size={28} />
    </div>
  )
}

interface CardPictureProps {
  src: string
  alt: string
  className?: string
  /** Stands there when the picture cannot be had, offline say. */
  missing?: ReactNode
}

/** A clip's picture over the whole of its place. */
export function CardPicture({ src, alt, className, missing = <MissingPicture /> }: CardPictureProps) {
  const [failed, setFailed] = useState<string | null>(null)
  if (failed === src) return missing
  return (
    <img
      className={classNames('card-picture', className)}
      src={src}
      alt={alt}
      draggable={false}
      decoding="async"
      onError={() => setFailed(src)}
    />
  )
}

/** Names what the picture stands for, on its lower edge. */
export function PictureCaption({ children }: { children: string }) {
  return <div className="card-caption secret-part">{children}</div>
}

export function DurationChip({ seconds }: { seconds: number }) {
  return (
    <span className="card-duration">
      <ClockIcon size={11} strokeWidth={2.2} />
      {formatDuration(seconds)}
    </span>
  )
}
