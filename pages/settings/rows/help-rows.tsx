import { APP_VERSION } from '../../../packages/shared/app-constants.ts'
import type { UpdateState } from '../../../packages/shared/vellumate-api.ts'
import { core } from '../../bridge/vellumate.ts'
import { OnboardingPreviewPicker } from '../../onboarding/preview-picker.tsx'
import { UpdatePreviewControls } from '../../ui/update-preview-controls.tsx'
import { DownloadIcon } from '../../ui/icons.tsx'
import { formatUpdateStatusDetail, getUpdateApplyLabel, getUpdatePendingActionLabel } from '../../ui/update-notice.ts'
import { useConfirm } from '../dialogs/confirm.tsx'
import { schemaConfirm } from '../dialogs/setting-questions.ts'
import { RowButton } from '../controls/row-button.tsx'
import type { RowControlProps, RowTable } from '../model/row-renderer.ts'
import { useModel } from '../model/settings-model.ts'
import { useNav } from '../model/settings-navigation.ts'
import './help-rows.css'

function SendFeedbackAction({ row, disabled }: RowControlProps) {
  const { openDialog } = useNav()
  return (
    <RowButton itemId={row.item.id} disabled={disabled} onClick={() => openDialog(row.item.id)}>
      Send feedback…
    </RowButton>
  )
}

function OpenLogsAction({ row, disabled }: RowControlProps) {
  const { run } = useModel()
  const open = () =>
    run(row.item.id, () => core().data.openLogs(), { tick: false, errorOf: (problem) => problem || null })
  return (
    <RowButton itemId={row.item.id} disabled={disabled} onClick={() => void open()}>
      Open
    </RowButton>
  )
}

function UpdatesAction({ row, disabled }: RowControlProps) {
  const { updateState, run, setUpdateState } = useModel()
  const { id } = row.item

  async function follow(request: () => Promise<UpdateState>, errorOf?: (state: UpdateState) => string | null) {
    const state = await run(id, request, { tick: false, errorOf })
    if (state) setUpdateState(state)
  }

  if (!updateState?.updateAvailable) {
    const check = async () => {
      await core().updates.check()
      return core().updates.state()
    }
    const problemOf = ({ checkFailed }: UpdateState) => (checkFailed ? 'Could not check for updates right now.' : null)
    return (
      <RowButton itemId={id} disabled={disabled} onClick={() => void follow(check, problemOf)}>
        Check now
      </RowButton>
    )
  }
  const { downloaded, downloadFailed } = updateState
  return (
    <RowButton
      itemId={id}
      variant="default"
      disabled={disabled || !(downloaded || downloadFailed)}
      onClick={() => void follow(() => core().updates.download())}
    >
      <DownloadIcon size={14} />
      {downloaded ? getUpdateApplyLabel(updateState) : getUpdatePendingActionLabel(updateState)}
    </RowButton>
  )
}

function UpdatesDetail() {
  const { updateState } = useModel()
  const progress = updateState?.downloadProgress
  const isOnItsWay = updateState?.updateAvailable && !updateState.downloaded && !updateState.downloadFailed
  return (
    <>
      <p>{formatUpdateStatusDetail(updateState, APP_VERSION)}</p>
      {isOnItsWay && (
        <div
          className="update-progress"
          role="progressbar"
          aria-label="Downloading the update"
          aria-valuemin={0}
          aria-valuemax={100}
          aria-valuenow={progress ?? undefined}
        >
          <div data-unknown={progress == null || undefined} style={{ width: `${progress ?? 30}%` }} />
        </div>
      )}
    </>
  )
}

const VersionValue = () => (
  <code className="version" data-selectable>
    {APP_VERSION}
  </code>
)

function ResetSettingsAction({ row, disabled }: RowControlProps) {
  const { run, applySettings } = useModel()
  const confirm = useConfirm()
  async function reset() {
    if (!(await confirm(schemaConfirm(row.item.id)))) return
    const settings = await run(row.item.id, () => core().settings.reset())
    if (settings) applySettings(settings)
  }
  return (
    <RowButton itemId={row.item.id} variant="destructive" disabled={disabled} onClick={() => void reset()}>
      Reset…
    </RowButton>
  )
}

/** The shelf's window shows the preview. */
function UpdatePreviewControl({ row }: RowControlProps) {
  const { run } = useModel()
  return (
    <UpdatePreviewControls
      onPreview={(mode) =>
        void run(row.item.id, () => core().overlay.runPreview({ kind: 'update', mode }), { tick: false })
      }
    />
  )
}

function OnboardingPreviewControl({ row }: RowControlProps) {
  const { run } = useModel()
  return (
    <OnboardingPreviewPicker
      onPreview={(track, stepId) =>
        void run(row.item.id, () => core().overlay.runPreview({ kind: 'onboarding', track, stepId }), { tick: false })
      }
    />
  )
}

export const helpRows: RowTable = {
  'help.sendFeedback': { Control: SendFeedbackAction },
  'help.logs': { Control: OpenLogsAction },
  'help.updates': { Control: UpdatesAction, Detail: UpdatesDetail },
  'help.version': { Control: VersionValue },
  'help.resetSettings': { Control: ResetSettingsAction },
  'help.devOnboardingPreview': { Control: OnboardingPreviewControl, layout: 'stacked' },
  'help.devUpdatePreview': { Control: UpdatePreviewControl, layout: 'stacked' },
}
