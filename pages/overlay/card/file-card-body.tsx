import { useMemo, useState } from 'react'
import type { CardSize } from '../../../packages/shared/app-constants.ts'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { buildFileDownloadPrompt } from '../../../packages/shared/file-display.ts'
import { classNames } from '../../ui/class-names.ts'
import {
  DownloadIcon,
  FileIcon,
  FolderIcon,
  LayersIcon,
  MusicIcon,
  OpenOutsideIcon,
  RefreshIcon,
  type Icon,
} from '../../ui/icons.tsx'
import { downloadClip, handleOpen, handleRetry } from './card-actions.ts'
import { CardButton, MapButton, ownPress } from './card-button.tsx'
import { fileFacts, type FileFacts } from './file-facts.ts'
import type { FileTransferInfo, FileTransferView } from './file-transfer.ts'
import './file-card-body.css'

const GLYPHS: Record<FileFacts['glyph'], Icon> = {
  folder: FolderIcon,
  audio: MusicIcon,
  several: LayersIcon,
  file: FileIcon,
}

const GLYPH_SIZES: Record<CardSize, number> = { small: 20, medium: 24, large: 28 }

/** Runs one action at a time and tells whether it is under way; a second press meanwhile does nothing. */
function useRunning(act: () => Promise<void>): [running: boolean, run: () => Promise<boolean>] {
  const [running, setRunning] = useState(false)
  async function run() {
    if (running) return false
    setRunning(true)
    try {
      await act()
      return true
    } catch (error) {
      console.warn('[cards] the core did not answer', error)
      return false
    } finally {
      setRunning(false)
    }
  }
  return [running, run]
}

function TransferPill({ id, status }: { id: string; status: FileTransferInfo }) {
  const [retrying, retry] = useRunning(() => handleRetry(id))
  const { label, tone, detail, retryable } = status
  if (!retryable) {
    return (
      <span className={`transfer-pill transfer-${tone}`} data-tooltip={detail}>
        <span>{label}</span>
      </span>
    )
  }
  return (
    <button
      type="button"
      className={classNames('transfer-pill', `transfer-${tone}`, retrying && 'transfer-retrying')}
      aria-label={`${label}: retry`}
      data-tooltip={detail ?? 'Retry sync'}
      {...ownPress(() => void retry())}
    >
      <RefreshIcon size={11} strokeWidth={2.2} />
      <span>{retrying ? '…' : label}</span>
    </button>
  )
}

function TransferBar({
  bar,
  byteLabel,
}: Pick<FileTransferView, 'byteLabel'> & { bar: NonNullable<FileTransferView['bar']> }) {
  const { label, percent } = bar
  return (
    <div className="transfer-bar" data-tooltip={byteLabel ?? undefined}>
      <div>
        <span>{label}</span>
        {percent !== null && <span>{percent}%</span>}
      </div>
      <div role="progressbar" aria-label={label} aria-valuenow={percent ?? undefined}>
        <i className={percent === null ? 'transfer-endless' : undefined} style={{ width: `${percent ?? 35}%` }} />
      </div>
      {byteLabel && <small>{byteLabel}</small>}
    </div>
  )
}

interface FileActionsProps {
  item: ClipboardListItem
  cardSize: CardSize
  address: string | null
  /** Stands in place of the buttons while there is nothing to save or open yet. */
  note?: string | null
}

/** Saving and opening a clip's files. Saving asks first, in the card itself. */
export function FileActions({ item, cardSize, address, note }: FileActionsProps) {
  const [asking, setAsking] = useState(false)
  const [downloading, download] = useRunning(() => downloadClip(item.id))
  const prompt = useMemo(() => buildFileDownloadPrompt(item.metadata), [item.metadata])
  const isSmall = cardSize === 'small'

  async function handleDownloadConfirm() {
    if (await download()) setAsking(false)
  }

  if (asking) {
    return (
      <div className="download-prompt" role="group" aria-label={prompt.title} {...ownPress()}>
        <strong>{prompt.title}</strong>
        <p>{prompt.message}</p>
        <div>
          <button type="button" className="card-button" {...ownPress(() => setAsking(false))}>
            Cancel
          </button>
          <button
            type="button"
            className="card-button card-button-main"
            disabled={downloading}
            {...ownPress(() => void handleDownloadConfirm())}
          >
            {downloading ? 'Saving…' : 'Download'}
          </button>
        </div>
      </div>
    )
  }
  if (note) return <p className="card-file-note">{note}</p>
  return (
    <div className="card-actions">
      <CardButton
        icon={DownloadIcon}
        label="Download"
        tooltip="Save file"
        iconOnly={isSmall}
        onPress={() => setAsking(true)}
      />
      <CardButton
        icon={OpenOutsideIcon}
        label="Open"
        tooltip="Open file"
        iconOnly={isSmall}
        onPress={() => handleOpen(item)}
      />
      {address && !isSmall && <MapButton address={address} />}
    </div>
  )
}

interface FileCardBodyProps extends FileActionsProps {
  transfer: FileTransferView
}

/** Files and folders: what they are, how far they have come, and what can be done with them. */
export function FileCardBody({ item, cardSize, address, transfer }: FileCardBodyProps) {
  const { metadata } = item
  const { glyph, countLabel, kindLine } = useMemo(() => fileFacts(metadata), [metadata])
  const Glyph = GLYPHS[glyph]
  const { pill, bar, incoming, dimmed, byteLabel } = transfer
  return (
    <div className="card-file">
      <div className={classNames('card-file-name', 'secret-part', dimmed && 'card-file-dimmed')}>
        <span className="card-file-icon">
          {metadata.fileIcon ? (
            <img src={metadata.fileIcon} alt="" draggable={false} />
          ) : (
            <Glyph size={GLYPH_SIZES[cardSize]} strokeWidth={1.5} />
          )}
        </span>
        <div>
          <div className="card-file-title">
            <strong>{metadata.mediaTitle || item.title}</strong>
            {countLabel && <span className="card-file-count">{countLabel}</span>}
          </div>
          <div className="card-file-kind">
            <span>{kindLine}</span>
            {pill && <TransferPill id={item.id} status={pill} />}
          </div>
          {metadata.mediaArtist && cardSize !== 'small' && (
            <div className="card-file-artist">{metadata.mediaArtist}</div>
          )}
        </div>
      </div>
      {bar && <TransferBar bar={bar} byteLabel={byteLabel} />}
      <FileActions
        item={item}
        cardSize={cardSize}
        address={address}
        note={incoming ? (byteLabel ? `Received ${byteLabel}` : 'Open will work when this finishes.') : null}
      />
    </div>
  )
}
