import { useEffect, useRef, useState, type RefObject } from 'react'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import type { PasteQueueState } from '../../../packages/shared/vellumate-api.ts'
import { core } from '../../bridge/vellumate.ts'
import { IconButton } from '../../ui/button.tsx'
import { ChevronDownIcon, ChevronUpIcon, CloseIcon, GripIcon } from '../../ui/icons.tsx'
import { Popover } from '../../ui/popover.tsx'
import './paste-queue-panel.css'

function labelOf(id: string, clip: ClipboardItem | null | undefined): string {
  if (clip?.metadata.sensitive === true) return 'Sensitive clip'
  return clip?.preview.trim() || clip?.title.trim() || id.slice(0, 8)
}

/** The queued clips by id; null until they are there. */
function useClips(ids: readonly string[]) {
  const [clips, setClips] = useState<ReadonlyMap<string, ClipboardItem | null> | null>(null)
  const key = ids.join('\n')
  useEffect(() => {
    let isWanted = true
    const wanted = key.split('\n')
    const show = (list: (ClipboardItem | null)[]) => {
      if (isWanted) setClips(new Map(list.map((clip, place) => [wanted[place]!, clip])))
    }
    Promise.all(wanted.map((id) => core().clipboard.get(id))).then(show, () => show([]))
    return () => {
      isWanted = false
    }
  }, [key])
  return clips
}

function QueueList({ ids, onClose }: { ids: readonly string[]; onClose: () => void }) {
  const clips = useClips(ids)
  const list = useRef<HTMLOListElement>(null)

  function move(from: number, to: number) {
    const id = ids[from]
    if (id) void core().queue.reorder(ids.toSpliced(from, 1).toSpliced(to, 0, id))
  }

  const nameOf = (id: string) => (clips ? labelOf(id, clips.get(id)) : '')

  async function remove(id: string) {
    const wasLast = ids.length <= 1
    // The panel stands on its lower edge: by shrinking it would bring its close button under the pointer, not the next row.
    if (list.current) list.current.style.flexBasis = `${list.current.offsetHeight}px`
    await core().queue.remove(id)
    if (wasLast) onClose()
  }

  return (
    <ol ref={list}>
      {ids.map((id, place) => (
        <li key={id}>
          <GripIcon size={13} />
          <span className="queue-label">{nameOf(id)}</span>
          <IconButton
            icon={ChevronUpIcon}
            size="sm"
            label={`Move up: ${nameOf(id)}`}
            data-tooltip="Move up"
            disabled={place === 0}
            onClick={() => move(place, place - 1)}
          />
          <IconButton
            icon={ChevronDownIcon}
            size="sm"
            label={`Move down: ${nameOf(id)}`}
            data-tooltip="Move down"
            disabled={place === ids.length - 1}
            onClick={() => move(place, place + 1)}
          />
          <IconButton
            icon={CloseIcon}
            size="sm"
            label={`Remove from queue: ${nameOf(id)}`}
            data-tooltip="Remove from queue"
            onClick={() => void remove(id)}
          />
        </li>
      ))}
    </ol>
  )
}

interface PasteQueuePanelProps {
  state: PasteQueueState
  open: boolean
  opener: RefObject<HTMLElement | null>
  onClose: () => void
}

/** The queued clips in the order of pasting, to change it or to take clips out. */
export function PasteQueuePanel({ state: { ids, position, total }, open, opener, onClose }: PasteQueuePanelProps) {
  return (
    <Popover
      open={open && ids.length > 0}
      onClose={onClose}
      opener={opener}
      role="dialog"
      aria-label="Paste queue"
      className="queue-panel"
    >
      <header>
        <h2>Paste queue</h2>
        <span>{`${position} of ${total}`}</span>
        <IconButton icon={CloseIcon} size="sm" label="Close" onClick={onClose} />
      </header>
      <QueueList ids={ids} onClose={onClose} />
    </Popover>
  )
}
