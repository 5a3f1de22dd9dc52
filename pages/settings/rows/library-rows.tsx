import { useEffect, useRef, useState } from 'react'
import type { ClearHistoryResult } from '../../../packages/shared/sync-records.ts'
import { core } from '../../bridge/vellumate.ts'
import { Button } from '../../ui/button.tsx'
import { FolderIcon } from '../../ui/icons.tsx'
import { useConfirm } from '../dialogs/confirm.tsx'
import { schemaConfirm } from '../dialogs/setting-questions.ts'
import { RowButton } from '../controls/row-button.tsx'
import type { RowControlProps, RowTable } from '../model/row-renderer.ts'
import { counted } from '../model/row-texts.ts'
import { useModel } from '../model/settings-model.ts'
import { useNav } from '../model/settings-navigation.ts'
import { fileActionRow } from './file-actions.tsx'
import { RetentionControl, RetentionDetail } from './retention.tsx'
import './library-rows.css'

function ImportAction({ row, disabled }: RowControlProps) {
  const { run, setStatus } = useModel()
  const confirm = useConfirm()
  const [outcome, setOutcome] = useState('')
  const { id } = row.item

  async function importFile() {
    if (!(await confirm(schemaConfirm(id)))) return
    setOutcome('')
    const imported = await run(id, () => core().data.import(), { tick: false })
    if (imported === null) return
    setOutcome(imported === 0 ? 'Nothing new to import' : `Imported ${counted(imported, 'item')}`)
    if (imported > 0) setStatus(id, { state: 'saved', at: Date.now() })
  }
  return (
    <>
      <span className="row-outcome" role="status">
        {outcome}
      </span>
      <RowButton itemId={id} disabled={disabled} onClick={() => void importFile()}>
        Import…
      </RowButton>
    </>
  )
}

/** Once a good backup has been chosen the program restarts, and this window goes with it. */
function RestoreBackupAction({ row, disabled }: RowControlProps) {
  const { run } = useModel()
  const confirm = useConfirm()
  async function restore() {
    if (await confirm(schemaConfirm(row.item.id))) await run(row.item.id, () => core().data.restore(), { tick: false })
  }
  return (
    <RowButton itemId={row.item.id} variant="destructive" disabled={disabled} onClick={() => void restore()}>
      Restore…
    </RowButton>
  )
}

function LibraryLocation({ row }: RowControlProps) {
  const { dbFilePath, run } = useModel()
  return (
    <div className="library-location">
      <code data-selectable data-tooltip={dbFilePath ?? undefined}>
        {dbFilePath ?? '—'}
      </code>
      <Button
        size="sm"
        variant="outline"
        icon={FolderIcon}
        disabled={!dbFilePath}
        onClick={() => void run(row.item.id, () => core().shell.showItemInFolder(dbFilePath ?? ''), { tick: false })}
      >
        Show in folder
      </Button>
    </div>
  )
}

/** What became of clearing the history, for the user. */
export function clearHistoryOutcome({ ok, moved, scope, failed = 0, error }: ClearHistoryResult): string {
  if (!ok) return `Nothing was cleared: ${(error || 'try again').replace(/\.$/, '')}.`
  const refused = failed > 0 ? ` ${counted(failed, 'clip')} couldn't be cleared and stay in your history.` : ''
  const start = `Moved ${counted(moved, 'clip')} to Recently deleted`
  if (scope === 'pending') return `${start}. Your other devices follow when this computer is back online.`
  return `${start} on ${scope === 'all-devices' ? 'all your devices' : 'this computer'}.${refused}`
}

function ClearHistoryAction({ row, disabled }: RowControlProps) {
  const { run } = useModel()
  const { openPanel } = useNav()
  const confirm = useConfirm()
  const [outcome, setOutcome] = useState('')
  const line = useRef<HTMLParagraphElement>(null)
  const { id } = row.item
  // The row is the window's last one: its outcome would come up below the edge.
  useEffect(() => {
    if (outcome) line.current?.scrollIntoView({ block: 'center' })
  }, [outcome])

  async function clear() {
    setOutcome('')
    const preview = await run(id, () => core().clipboard.clearHistoryPreview(), { tick: false })
    if (!preview) return
    const { count, localOnly, token } = preview
    if (count === 0) return setOutcome('Nothing to clear. Pinned clips and favorites always stay.')
    if (!(await confirm(schemaConfirm(id, { count, variant: localOnly ? 'localOnly' : undefined })))) return
    const result = await run(id, () => core().clipboard.clear(token), {
      errorOf: (answer) => (answer.ok ? null : clearHistoryOutcome(answer)),
    })
    if (result) setOutcome(clearHistoryOutcome(result))
  }

  return (
    <div className="clear-history">
      <RowButton itemId={id} variant="destructive" disabled={disabled} onClick={() => void clear()}>
        Clear history…
      </RowButton>
      <p ref={line} className="row-outcome" role="status">
        {outcome && (
          <>
            {outcome}{' '}
            <button type="button" className="text-link" onClick={() => openPanel('recently-deleted')}>
              Open Recently deleted
            </button>
          </>
        )}
      </p>
    </div>
  )
}

export const libraryRows: RowTable = {
  'library.retention': { Control: RetentionControl, Detail: RetentionDetail, layout: 'stacked' },
  'library.export': fileActionRow('Export…', () => core().data.export()),
  'library.import': { Control: ImportAction },
  'library.backup': fileActionRow('Back up…', () => core().data.backup()),
  'library.restoreBackup': { Control: RestoreBackupAction },
  'library.databaseLocation': { Control: LibraryLocation, layout: 'stacked' },
  'library.clearHistory': { Control: ClearHistoryAction },
}
