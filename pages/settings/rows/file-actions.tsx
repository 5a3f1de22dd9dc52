import { create } from 'zustand'
import { core } from '../../bridge/vellumate.ts'
import { FolderIcon } from '../../ui/icons.tsx'
import { RowButton } from '../controls/row-button.tsx'
import type { RowControlProps, RowRenderer } from '../model/row-renderer.ts'
import { useModel } from '../model/settings-model.ts'

/** A row that writes a file where the user says, and then tells where it is for as long as the window lives. */
export function fileActionRow(label: string, write: () => Promise<string | null>): RowRenderer {
  const usePath = create<{ path: string | null }>(() => ({ path: null }))

  function Control({ row, disabled }: RowControlProps) {
    const { run, setStatus } = useModel()
    async function save() {
      const path = await run(row.item.id, write, { tick: false })
      if (!path) return
      setStatus(row.item.id, { state: 'saved', at: Date.now() })
      usePath.setState({ path })
    }
    return (
      <RowButton itemId={row.item.id} disabled={disabled} onClick={() => void save()}>
        {label}
      </RowButton>
    )
  }

  function Detail({ row }: RowControlProps) {
    const { run } = useModel()
    const { path } = usePath()
    if (!path) return null
    return (
      <p className="file-outcome">
        <span>Saved to</span>
        <code data-selectable data-tooltip={path}>
          {path}
        </code>
        <button
          type="button"
          className="text-link"
          onClick={() => void run(row.item.id, () => core().shell.showItemInFolder(path), { tick: false })}
        >
          <FolderIcon size={13} /> Show
        </button>
      </p>
    )
  }

  return { Control, Detail }
}
