import { useEffect, useState } from 'react'
import type { AiSwitch, SearchModelState } from '../../../packages/shared/vellumate-api.ts'
import { core } from '../../bridge/vellumate.ts'
import { SparklesIcon } from '../../ui/icons.tsx'
import { Switch } from '../../ui/switch.tsx'
import { CommitTextInput } from '../controls/commit-fields.tsx'
import { useConfirm } from '../dialogs/confirm.tsx'
import { schemaConfirm } from '../dialogs/setting-questions.ts'
import { RowButton } from '../controls/row-button.tsx'
import type { RowControlProps, RowTable } from '../model/row-renderer.ts'
import { failure, useAppSettings, useModel } from '../model/settings-model.ts'

const SEARCH_MODEL_TEXTS: Record<Exclude<SearchModelState, 'ready'>, string> = {
  'to-fetch':
    'For now, searches go by words: the language model is missing. Run “npm run fetch-model” in Vellumate’s folder once (23 MB), then start Vellumate again.',
  'left-out': 'Searches go by words: this installation came without the language model.',
  'at-next-start': 'For now, searches go by words. Start Vellumate again to search by meaning.',
}

/** Says what search by meaning lacks, if anything. */
function SmartSearchDetail() {
  const { smartSearchEnabled } = useAppSettings()
  const [state, setState] = useState<SearchModelState>('ready')
  useEffect(() => {
    if (!smartSearchEnabled) return
    core()
      .ai.searchModel()
      .then(setState, () => {})
  }, [smartSearchEnabled])
  return smartSearchEnabled && state !== 'ready' ? <p>{SEARCH_MODEL_TEXTS[state]}</p> : null
}

const DEFAULT_LANGUAGE = 'English'

function TranslateLanguageControl({ row, labelId, descId, disabled }: RowControlProps) {
  const { save } = useModel()
  return (
    <CommitTextInput
      value={useAppSettings().aiTranslateLanguage}
      onCommit={(language) => void save(row.item.id, { aiTranslateLanguage: language.trim() || DEFAULT_LANGUAGE })}
      placeholder={DEFAULT_LANGUAGE}
      maxLength={60}
      labelledBy={labelId}
      describedBy={descId}
      disabled={disabled}
    />
  )
}

/** New clips leave the computer while one of these is on, so that is asked first. Without AI there are no captions. */
function aiToggle(setting: AiSwitch) {
  return function AiToggle({ row, labelId, descId, disabled }: RowControlProps) {
    const { save } = useModel()
    const confirm = useConfirm()
    async function change(on: boolean) {
      if (!on) return save(row.item.id, { [setting]: false })
      return (await confirm(schemaConfirm(row.item.id))) && save(row.item.id, { aiEnabled: true, [setting]: true })
    }
    return (
      <Switch
        checked={useAppSettings()[setting]}
        onChange={(on) => void change(on)}
        disabled={disabled}
        aria-labelledby={labelId}
        aria-describedby={descId}
      />
    )
  }
}

function CaptionExistingAction({ row, disabled }: RowControlProps) {
  const { captionProgress, captionStats, run } = useModel()
  const isRunning = captionProgress?.state === 'running'
  const errorOf = failure('Could not start describing images.')
  return (
    <RowButton
      itemId={row.item.id}
      disabled={disabled || isRunning || !captionStats?.pending}
      onClick={() => void run(row.item.id, () => core().ai.captionAll(), { tick: false, errorOf })}
    >
      <SparklesIcon size={14} />
      {isRunning ? `Describing… ${captionProgress.done ?? 0}/${captionProgress.total ?? 0}` : 'Describe images'}
    </RowButton>
  )
}

const isAhead = (time = 0, now = Date.now()) => time > now

function CaptionExistingDetail() {
  const { captionProgress, captionStats, refreshCaptionStats } = useModel()
  useEffect(() => refreshCaptionStats(), [refreshCaptionStats])
  if (!captionStats) return null
  const { total, captioned, pending, failed } = captionStats
  if (total === 0) return <p>No images yet. New images get descriptions automatically.</p>
  const facts = [
    `${captioned.toLocaleString()} of ${total.toLocaleString()} described`,
    pending > 0 && `${pending.toLocaleString()} waiting`,
    failed > 0 && `${failed.toLocaleString()} failed`,
    isAhead(captionProgress?.pausedUntil) && 'Paused after a rate limit; it resumes in a few minutes.',
  ]
  return (
    <>
      <p>{facts.filter(Boolean).join(' · ')}</p>
      {captionProgress?.lastError && <p className="text-danger">Last problem: {captionProgress.lastError}</p>}
    </>
  )
}

function TestConnectionAction({ row, disabled }: RowControlProps) {
  const { run } = useModel()
  const errorOf = ({ ok, message }: { ok: boolean; message: string }) =>
    ok ? null : message || 'AI actions are not responding.'
  return (
    <RowButton
      itemId={row.item.id}
      disabled={disabled}
      onClick={() => void run(row.item.id, () => core().ai.test(), { errorOf })}
    >
      Test
    </RowButton>
  )
}

function TestConnectionDetail({ row }: RowControlProps) {
  const { status, lastAiError } = useModel()
  const mark = status[row.item.id]?.state
  if (mark === 'saved') return <p className="text-good">AI actions are working.</p>
  if (!lastAiError || mark === 'error') return null
  const { action, at, message } = lastAiError
  return (
    <p>
      Last problem ({action}, {new Date(at).toLocaleString()}): {message}
    </p>
  )
}

export const aiRows: RowTable = {
  'ai.smartSearch': { Detail: SmartSearchDetail },
  'ai.translateLanguage': { Control: TranslateLanguageControl },
  'ai.actions': { Control: aiToggle('aiEnabled') },
  'ai.imageCaptions': { Control: aiToggle('aiImageCaptions') },
  'ai.captionExisting': { Control: CaptionExistingAction, Detail: CaptionExistingDetail },
  'ai.testConnection': { Control: TestConnectionAction, Detail: TestConnectionDetail },
}
