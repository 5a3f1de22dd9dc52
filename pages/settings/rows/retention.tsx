import { useEffect, useRef, useState } from 'react'
import type { AppSettings } from '../../../packages/shared/app-settings.ts'
import {
  isForeverRetentionDays,
  RETENTION_FOREVER_DAYS,
  RETENTION_MAX_COUNT,
} from '../../../packages/shared/retention.ts'
import { core } from '../../bridge/vellumate.ts'
import { SegmentedControl } from '../../ui/segmented-control.tsx'
import { CommitNumberInput } from '../controls/commit-fields.tsx'
import { useConfirm } from '../dialogs/confirm.tsx'
import { schemaConfirm } from '../dialogs/setting-questions.ts'
import { confirmRetentionChange } from '../../ui/retention-confirmation.ts'
import type { RowControlProps } from '../model/row-renderer.ts'
import { counted } from '../model/row-texts.ts'
import { useAppSettings, useModel } from '../model/settings-model.ts'
import './retention.css'

const CUSTOM = 'custom'

type Limits = Pick<AppSettings, 'historyRetentionDays' | 'historyRetentionCount'>

const policyOf = ({ historyRetentionDays: maxDays, historyRetentionCount: maxCount }: Limits) => ({ maxDays, maxCount })

/** How long clips stay. A change that would delete some is asked about first. */
export function RetentionControl({ row, labelId, disabled }: RowControlProps) {
  const { save } = useModel()
  const confirm = useConfirm()
  const settings = useAppSettings()
  const [wantsCustom, setWantsCustom] = useState(false)
  const [isPending, setPending] = useState(false)
  const isAsking = useRef(false)

  async function change(part: Partial<Limits>) {
    if (isAsking.current) return
    isAsking.current = true
    setPending(true)
    try {
      const { retentionPreview, accountRetention } = core().settings
      const isAgreed = await confirmRetentionChange(policyOf(settings), policyOf({ ...settings, ...part }), {
        preview: retentionPreview,
        account: accountRetention,
        confirm: (_message, { count, variant, extras }) =>
          confirm({
            ...schemaConfirm(row.item.id, { count: count ?? undefined, variant, extras }),
            destructive: true,
          }),
      })
      if (isAgreed) await save(row.item.id, part)
    } finally {
      isAsking.current = false
      setPending(false)
    }
  }

  const { historyRetentionDays: days, historyRetentionCount: count } = settings
  const stored = isForeverRetentionDays(days) ? RETENTION_FOREVER_DAYS : days
  const isPreset = row.options.some(({ value, custom }) => !custom && value === stored)
  const choice = wantsCustom || !isPreset ? CUSTOM : stored
  const field = (id: string) => row.item.fields?.find((one) => one.id === id)
  const isOff = disabled || isPending
  return (
    <div className="retention">
      <SegmentedControl
        labelledBy={labelId}
        disabled={isOff}
        selectOnArrow={false}
        value={choice}
        options={row.options.map(({ value, label, custom }) => ({ value: custom ? CUSTOM : value, label }))}
        onChange={(picked) => {
          setWantsCustom(picked === CUSTOM)
          if (typeof picked === 'number') void change({ historyRetentionDays: picked })
        }}
      />
      <div className="retention-fields">
        {choice === CUSTOM && (
          <p>
            {field('days')?.label ?? 'Delete clips older than'}
            <CommitNumberInput
              label="Delete clips older than this many days (0 keeps everything)"
              value={days}
              min={0}
              max={RETENTION_FOREVER_DAYS}
              disabled={isOff}
              onCommit={(typed) => void change({ historyRetentionDays: typed })}
            />
            days
          </p>
        )}
        <p>
          {field('count')?.label ?? 'Always keep the newest'}
          <CommitNumberInput
            label="Always keep at least this many of the newest clips"
            value={count}
            min={field('count')?.range.min ?? 0}
            max={field('count')?.range.max ?? RETENTION_MAX_COUNT}
            disabled={isOff}
            onCommit={(typed) => void change({ historyRetentionCount: typed })}
          />
          clips
        </p>
      </div>
    </div>
  )
}

export function RetentionDetail() {
  const { historyRetentionDays: days, historyRetentionCount: count } = useAppSettings()
  const [stored, setStored] = useState<number | null>(null)
  useEffect(() => {
    let isGone = false
    const take = (total: number | null) => void (isGone || setStored(total))
    core()
      .data.stats()
      .then(
        ({ totalItems }) => take(totalItems),
        () => take(null),
      )
    return () => {
      isGone = true
    }
  }, [days, count])

  const rule = isForeverRetentionDays(days)
    ? 'Keeping everything.'
    : `Deleting clips older than ${counted(days, 'day')}.`
  return (
    <p>
      {stored !== null && `${counted(stored, 'clip')} on this computer. `}
      {rule} Pinned clips and favorites are always kept.
    </p>
  )
}
