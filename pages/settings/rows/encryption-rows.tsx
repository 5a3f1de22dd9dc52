import type { ReactNode } from 'react'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { core } from '../../bridge/vellumate.ts'
import { Chip } from '../../ui/chip.tsx'
import { DownloadIcon, QrCodeIcon } from '../../ui/icons.tsx'
import { RowButton } from '../controls/row-button.tsx'
import { useConfirm } from '../dialogs/confirm.tsx'
import { schemaConfirm } from '../dialogs/setting-questions.ts'
import type { RowControlProps, RowTable } from '../model/row-renderer.ts'
import { failure, useModel } from '../model/settings-model.ts'
import { useNav } from '../model/settings-navigation.ts'
import './encryption-rows.css'

const TONES = { On: 'accent', Locked: 'warning' } as const

function StatusValue({ row: { value } }: RowControlProps) {
  if (!value) return null
  return <Chip tone={TONES[value as keyof typeof TONES] ?? 'quiet'}>{value}</Chip>
}

/** Why nothing goes to the cloud any more, until the user decides. */
function StatusDetail() {
  const { sync } = useModel()
  if (!sync?.e2eeBlocked) return null
  const warning = sync.e2eeWarning ? `${sync.e2eeWarning} ` : ''
  return (
    <div className="sync-paused" role="note">
      <strong>Cloud sync is paused</strong>
      <p>{`${warning}New copies are still saved on this computer; nothing is uploaded until you choose below.`}</p>
    </div>
  )
}

interface Change {
  label: string
  run: () => Promise<IpcResult>
  /** What the row says when the core gives no reason. */
  failed: string
  isDestructive?: boolean
}

/** A button that changes the account's encryption once the user has confirmed it. */
const changeRow = ({ label, run: change, failed, isDestructive }: Change) =>
  function ChangeAction({ row: { item }, disabled }: RowControlProps) {
    const { run } = useModel()
    const confirm = useConfirm()
    const ask = async () => {
      if (await confirm(schemaConfirm(item.id))) await run(item.id, change, { errorOf: failure(failed) })
    }
    return (
      <RowButton
        itemId={item.id}
        variant={isDestructive ? 'destructive' : 'outline'}
        disabled={disabled}
        onClick={() => void ask()}
      >
        {label}
      </RowButton>
    )
  }

/** A button that opens the dialog of its row. */
const dialogRow = (label: ReactNode, variant?: 'default') =>
  function DialogAction({ row: { item }, disabled }: RowControlProps) {
    const { openDialog } = useNav()
    return (
      <RowButton itemId={item.id} variant={variant} disabled={disabled} onClick={() => openDialog(item.id)}>
        {label}
      </RowButton>
    )
  }

/** The system's dialog asks where to save the key; when it is cancelled, no tick appears. */
function DownloadKeyAction({ row: { item }, disabled }: RowControlProps) {
  const { run, setStatus } = useModel()
  async function download() {
    const answer = await run(item.id, () => core().e2ee.saveKey(), {
      tick: false,
      errorOf: failure('The key is not available on this computer. Unlock encryption first.'),
    })
    if (answer?.ok && answer.saved) setStatus(item.id, { state: 'saved', at: Date.now() })
  }
  return (
    <RowButton itemId={item.id} disabled={disabled} onClick={() => void download()}>
      <DownloadIcon size={14} />
      Download
    </RowButton>
  )
}

export const encryptionRows: RowTable = {
  'encryption.status': { Control: StatusValue, Detail: StatusDetail },
  'encryption.turnOn': {
    Control: changeRow({
      label: 'Turn on…',
      run: () => core().e2ee.setup(),
      failed: 'Encryption could not be turned on.',
    }),
  },
  'encryption.unlock': { Control: dialogRow('Unlock…', 'default') },
  'encryption.verifyDevice': { Control: dialogRow('Verify…') },
  'encryption.continueWithoutEncryption': {
    Control: changeRow({
      label: 'Sync without encryption…',
      run: () => core().e2ee.continueWithoutEncryption(),
      failed: 'Could not update encryption.',
      isDestructive: true,
    }),
  },
  'encryption.addDevice': {
    Control: dialogRow(
      <>
        <QrCodeIcon size={14} />
        Add a device…
      </>,
    ),
  },
  'encryption.newRecoveryCode': {
    Control: changeRow({
      label: 'Issue new code…',
      run: () => core().e2ee.rotateRecovery(),
      failed: 'Could not issue a new recovery code.',
    }),
  },
  'encryption.downloadKey': { Control: DownloadKeyAction },
  'encryption.turnOff': {
    Control: changeRow({
      label: 'Turn off…',
      run: () => core().e2ee.disable(),
      failed: 'Encryption could not be turned off.',
      isDestructive: true,
    }),
  },
}
