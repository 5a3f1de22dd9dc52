import type { CardSize } from '../../../packages/shared/app-constants.ts'
import type { ClipboardListItem, DetectedColor } from '../../../packages/shared/clip.ts'
import { useClipProgressStore } from '../../store/progress-stores.ts'
import { classNames } from '../../ui/class-names.ts'
import { OpenOutsideIcon } from '../../ui/icons.tsx'
import { isCaptureGhost } from '../../store/capture-placeholder.ts'
import { handleOpen, previewClip } from './card-actions.ts'
import { CardButton, MapButton } from './card-button.tsx'
import type { CardFacts } from './card-facts.ts'
import { CardPicture, DurationChip, MissingPicture, PictureCaption } from './card-picture.tsx'
import { ClipLoadRing } from './clip-load-ring.tsx'
import { CodePreview } from './code-preview.tsx'
import { FileActions, FileCardBody } from './file-card-body.tsx'
import type { FileTransferView } from './file-transfer.ts'
import { VideoCardVisual } from './video-card-visual.tsx'
import './card-body.css'

function WaitingPanel({ item }: { item: ClipboardListItem }) {
  const progress = useClipProgressStore((state) => state.byId[item.id])
  if (item.metadata.pendingImageError || item.metadata.thumbnailError) return <MissingPicture />
  return (
    <div className="card-panel">
      <ClipLoadRing
        percent={progress && !progress.doneAt ? progress.percent : null}
        label={isCaptureGhost(item) ? 'Copying…' : 'Loading image…'}
      />
    </div>
  )
}

function ColorSwatch({ hex, raw }: DetectedColor) {
  return (
    <div className="card-swatch secret-part" style={{ background: hex }}>
      <div>
        <span>{raw}</span>
        {raw.toLowerCase() !== hex && <small>{hex}</small>}
      </div>
    </div>
  )
}

interface CardBodyProps {
  item: ClipboardListItem
  cardSize: CardSize
  facts: CardFacts
  /** Most lines of text. */
  lines: number
  transfer: FileTransferView | null
}

function Visual({ item, cardSize, facts, transfer }: CardBodyProps) {
  const { metadata } = item
  const { body, picture, address } = facts
  const duration = typeof metadata.mediaDuration === 'number' ? metadata.mediaDuration : undefined
  if (body === 'video' && picture) {
    return (
      <VideoCardVisual item={item} thumbnail={picture} duration={duration} onPreview={() => previewClip(item.id)} />
    )
  }
  if (body === 'picture' && picture) {
    return (
      <>
        <CardPicture src={picture} alt={item.title} className="secret-part" />
        {facts.caption && <PictureCaption>{facts.caption}</PictureCaption>}
        {duration ? <DurationChip seconds={duration} /> : null}
      </>
    )
  }
  if (body === 'file' && transfer) {
    return <FileCardBody item={item} cardSize={cardSize} address={address} transfer={transfer} />
  }
  if (body === 'color' && metadata.color) return <ColorSwatch {...metadata.color} />
  return <WaitingPanel item={item} />
}

/** Title and text; a line that has no room is left out whole. */
function CardText({ item, facts, lines }: Pick<CardBodyProps, 'item' | 'facts' | 'lines'>) {
  const { body, title, text, isCode } = facts
  const isAlone = body === 'text' && !title
  return (
    <div className={classNames('card-text', 'secret-part', body !== 'text' && 'card-text-below')}>
      {title && <strong>{title}</strong>}
      {text && lines > 0 && !isCode && (
        <p
          className={classNames(isAlone && 'card-text-alone', item.type === 'url' && 'card-text-link')}
          style={{ WebkitLineClamp: lines }}
        >
          {text}
        </p>
      )}
      {text && isCode && (
        <div className="card-code" style={{ maxHeight: `${lines}lh` }}>
          <CodePreview code={text} />
        </div>
      )}
    </div>
  )
}

/** The clip itself, in the form that suits it, and what can be done with it. */
export function CardBody(props: CardBodyProps) {
  const { item, cardSize, facts } = props
  const { body, title, text, address } = facts
  const isLink = item.type === 'url'
  return (
    <>
      {body !== 'text' && (
        <div className={classNames('card-visual', body !== 'file' && 'card-visual-inset')}>
          <Visual {...props} />
        </div>
      )}
      {body === 'video' && item.type === 'file' && <FileActions item={item} cardSize={cardSize} address={null} />}
      {(title || text) && <CardText {...props} />}
      {body !== 'file' && (isLink || address) && (
        <div className="card-actions">
          {isLink && (
            <CardButton
              icon={OpenOutsideIcon}
              label="Open"
              tooltip="Open link in browser"
              onPress={() => handleOpen(item)}
            />
          )}
          {address && <MapButton address={address} />}
        </div>
      )}
    </>
  )
}
