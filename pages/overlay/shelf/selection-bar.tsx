import { useMemo, useState } from 'react'
import { core, errorText } from '../../bridge/vellumate.ts'
import { isSidebar, useAppStore } from '../../store/app-store.ts'
import { ClipboardIcon, CopyIcon, QueueIcon, TrashIcon } from '../../ui/icons.tsx'
import { MOD_SIGN } from '../../ui/shortcut-labels.ts'
import { copyTogether, writeTogether } from '../clips/clip-commands.ts'
import { deleteWithUndo } from '../clips/pending-delete.ts'
import './selection-bar.css'

async function addToQueue(ids: string[]) {
  const { setToast, clearSelection } = useAppStore.getState()
  try {
    await core().queue.add(ids)
    setToast({ message: `Added ${ids.length} to queue` })
    clearSelection()
  } catch (error) {
    setToast({ message: errorText(error, 'The clips could not be queued') })
  }
}

/** Takes the footer's place while several clips are selected. */
export function SelectionBar() {
  const selectedIds = useAppStore((state) => state.selectedIds)
  const isShort = useAppStore(isSidebar)
  const [busy, setBusy] = useState(false)
  const ids = useMemo(() => [...selectedIds], [selectedIds])

  async function run(action: Promise<unknown>) {
    setBusy(true)
    await action
    setBusy(false)
  }

  const actions = [
    { label: 'Copy all', icon: CopyIcon, run: () => run(copyTogether(ids)) },
    { label: 'Add to queue', icon: QueueIcon, run: () => run(addToQueue(ids)) },
    { label: 'Paste all', icon: ClipboardIcon, look: 'main', run: () => run(writeTogether(ids, true)) },
    { label: 'Delete', icon: TrashIcon, look: 'danger', run: () => deleteWithUndo(ids) },
  ]
  return (
    <div className="selection-bar" role="toolbar" aria-label="Selected clips">
      <strong>{ids.length} selected</strong>
      <span className="selection-hint">{MOD_SIGN}-click to add · ⇧-click for range · Esc to clear</span>
      {actions.map(({ label, icon: Glyph, look, run: act }) => (
        <button
          key={label}
          type="button"
          className={`selection-action selection-action-${look ?? 'plain'}`}
          aria-label={label}
          data-tooltip={isShort ? label : undefined}
          disabled={busy}
          onClick={() => void act()}
        >
          <Glyph size={13} />
          <span>{label}</span>
        </button>
      ))}
    </div>
  )
}
