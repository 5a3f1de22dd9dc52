import { useEffect, useRef, useState } from 'react'
import {
  capturePauseLabel,
  isCaptureMode,
  isCapturePaused,
  pauseUntilTimestamp,
  type CapturePausePreset,
} from '../../../packages/shared/capture-policy.ts'
import { core } from '../../bridge/vellumate.ts'
import { CaptureModePicker } from '../../ui/capture-mode-picker.tsx'
import { PauseIcon } from '../../ui/icons.tsx'
import { Switch } from '../../ui/switch.tsx'
import { CommitNumberInput } from '../controls/commit-fields.tsx'
import { SelectControl } from '../controls/select-control.tsx'
import { RowButton } from '../controls/row-button.tsx'
import type { RowControlProps, RowTable } from '../model/row-renderer.ts'
import { failure, useAppSettings, useModel } from '../model/settings-model.ts'
import './capture-rows.css'

function CaptureModeControl({ row, labelId }: RowControlProps) {
  const { save } = useModel()
  const { captureMode } = useAppSettings()
  return (
    <CaptureModePicker
      compact
      labelledBy={labelId}
      value={isCaptureMode(captureMode) ? captureMode : 'automatic'}
      onChange={(mode) => void save(row.item.id, { captureMode: mode })}
    />
  )
}

const PAUSE_PRESETS: readonly unknown[] = ['15m', '1h', 'tomorrow', 'resume'] satisfies CapturePausePreset[]
const isPausePreset = (value: unknown): value is CapturePausePreset => PAUSE_PRESETS.includes(value)

function PauseControl({ row, labelId, disabled }: RowControlProps) {
  const { save } = useModel()
  const { capturePausedUntil } = useAppSettings()
  const { id } = row.item
  const isPaused = isCapturePaused(capturePausedUntil)

  /** The pressed button goes with its row of buttons: the focus moves on to the next one. */
  const buttons = useRef<HTMLDivElement>(null)
  const wasPressed = useRef(false)
  useEffect(() => {
    if (wasPressed.current) buttons.current?.querySelector('button')?.focus()
    wasPressed.current = false
  }, [isPaused])
  function pauseUntil(end: number) {
    wasPressed.current = true
    void save(id, { capturePausedUntil: end })
  }

  if (isPaused) {
    return (
      <div ref={buttons} className="capture-paused">
        <span role="status">
          <PauseIcon size={14} /> {capturePauseLabel(capturePausedUntil) ?? 'Paused'}
        </span>
        <RowButton itemId={id} variant="default" disabled={disabled} onClick={() => pauseUntil(0)}>
          Resume capture
        </RowButton>
      </div>
    )
  }
  return (
    <div ref={buttons} className="capture-pauses" role="group" aria-labelledby={labelId}>
      {row.options.map(({ value, label }) =>
        isPausePreset(value) ? (
          <RowButton key={value} itemId={id} disabled={disabled} onClick={() => pauseUntil(pauseUntilTimestamp(value))}>
            {label}
          </RowButton>
        ) : null,
      )}
    </div>
  )
}

function KeepCurrentAction({ row, disabled }: RowControlProps) {
  const { run } = useModel()
  const errorOf = failure('This copy could not be kept.')
  return (
    <RowButton
      itemId={row.item.id}
      disabled={disabled}
      onClick={() => void run(row.item.id, () => core().clipboard.keepCurrent(), { errorOf })}
    >
      Keep this copy
    </RowButton>
  )
}

/** Shows what the system really does, which need not be what was asked of it. */
function RunOnStartupToggle({ row, labelId, descId, disabled }: RowControlProps) {
  const { run, applySettings } = useModel()
  const { runOnStartup } = useAppSettings()
  const change = (on: boolean) =>
    run(
      row.item.id,
      async () => {
        const settings = await core().startup.set(on)
        applySettings(settings)
        return settings
      },
      {
        errorOf: (settings) =>
          settings.runOnStartup === on
            ? null
            : `Your system didn't let Vellumate ${on ? 'open' : 'stop opening'} at login. Check your login items.`,
      },
    )
  return (
    <Switch
      checked={runOnStartup}
      onChange={(on) => void change(on)}
      disabled={disabled}
      aria-labelledby={labelId}
      aria-describedby={descId}
    />
  )
}

const MB = 1024 * 1024
const CUSTOM = 'custom'
const FIRST_CUSTOM_BYTES = 10 * MB

function MaxItemSizeControl({ row, descId, disabled }: RowControlProps) {
  const { save } = useModel()
  const { maxItemBytes } = useAppSettings()
  const { min, max } = row.item.range ?? { min: 1, max: 1024 }
  /** The field comes before the choice that brings it: Tab would miss it. */
  const [wantsField, setWantsField] = useState(false)
  const keep = (bytes: number) => void save(row.item.id, { maxItemBytes: bytes })
  const isPreset = row.options.some(({ value, custom }) => !custom && value === maxItemBytes)
  const megabytes = Math.max(min, Math.round(maxItemBytes / MB))
  return (
    <>
      {!isPreset && (
        <span className="with-unit">
          <CommitNumberInput
            label="Custom size in megabytes"
            autoFocus={wantsField}
            value={megabytes}
            min={min}
            max={Math.max(max, megabytes)}
            disabled={disabled}
            onCommit={(size) => keep(size * MB)}
          />
          MB
        </span>
      )}
      <SelectControl
        label={row.title}
        describedBy={descId}
        disabled={disabled}
        value={isPreset ? String(maxItemBytes) : CUSTOM}
        options={row.options.map(({ value, label, custom }) => ({ value: custom ? CUSTOM : String(value), label }))}
        onChange={(picked) => {
          setWantsField(picked === CUSTOM)
          keep(picked === CUSTOM ? FIRST_CUSTOM_BYTES : Number(picked))
        }}
      />
    </>
  )
}

export const captureRows: RowTable = {
  'capture.mode': { Control: CaptureModeControl, layout: 'stacked' },
  'capture.pause': { Control: PauseControl, layout: 'stacked' },
  'capture.keepCurrent': { Control: KeepCurrentAction },
  'capture.runOnStartup': { Control: RunOnStartupToggle },
  'capture.maxItemSize': { Control: MaxItemSizeControl },
}
