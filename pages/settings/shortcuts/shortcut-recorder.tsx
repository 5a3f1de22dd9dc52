import type { ReactNode } from 'react'
import {
  parseQuickPastePrefixFromAccelerator,
  quickPasteAcceleratorForSlot,
} from '../../../packages/shared/quick-paste-accelerators.ts'
import { core } from '../../bridge/vellumate.ts'
import { Button } from '../../ui/button.tsx'
import { KeyboardIcon } from '../../ui/icons.tsx'
import { isMacPlatform, MOD_KEY, quickPasteSlotShortcutLabel } from '../../ui/shortcut-labels.ts'
import type { RowControlProps } from '../model/row-renderer.ts'
import { useAppSettings, useModel } from '../model/settings-model.ts'
import { ownConflict, slotAccelerators } from './own-shortcuts.ts'
import { eventToAccelerator, pretty } from './pressed-keys.ts'
import { useRecorder } from './use-recorder.ts'
import './shortcut-recorder.css'

interface RecorderProps extends Pick<RowControlProps, 'labelId' | 'disabled'> {
  recorder: ReturnType<typeof useRecorder>
  /** The keys as they are stored. */
  keys: ReactNode
  /** Many keys stand above the button, the few of one shortcut beside it. */
  many?: boolean
  action: string
  ask: string
}

function Recorder({ recorder, keys, many = false, action, ask, labelId, disabled }: RecorderProps) {
  const { isRecording, hint, error, start, stop } = recorder
  // After giving up, the user can still read what was wrong with the last keys.
  const problem = isRecording ? null : (error ?? hint)
  const id = `${labelId}-record`
  const note = isRecording && (
    <p className="recorder-note" role="status">
      {hint ?? ask}
    </p>
  )
  return (
    <div className="recorder">
      {many && keys}
      <div className="recorder-line">
        {!many && (note || keys)}
        <Button
          id={id}
          size="sm"
          variant="outline"
          icon={isRecording ? undefined : KeyboardIcon}
          disabled={disabled}
          aria-labelledby={`${id} ${labelId}`}
          onClick={() => (isRecording ? stop() : void start())}
        >
          {isRecording ? 'Cancel' : action}
        </Button>
        {many && note}
      </div>
      {problem && (
        <p className="recorder-error text-danger" role="alert">
          {problem}
        </p>
      )}
    </div>
  )
}

const KeyCaps = ({ accelerator }: { accelerator: string }) => (
  <span className="key-caps">
    {pretty(accelerator).map((label, place) => (
      <kbd key={`${place}${label}`}>{label}</kbd>
    ))}
  </span>
)

/** A row that holds one shortcut. */
export function shortcutControl(key: 'globalShortcut' | 'pasteQueueAccelerator') {
  return function ShortcutControl({ row, labelId, disabled }: RowControlProps) {
    const { save } = useModel()
    const settings = useAppSettings()
    const recorder = useRecorder((press) => {
      const accelerator = eventToAccelerator(press)
      if (!accelerator) return { hint: `Press a key with a modifier (e.g. ${MOD_KEY}+Shift+V).` }
      const conflict = ownConflict([accelerator], key, settings, isMacPlatform)
      if (conflict) return { error: conflict }
      return {
        async attempt() {
          const isFree = await core().shortcuts.try(accelerator)
          if (!isFree) return 'That shortcut is already in use by another app. Try a different one.'
          await save(row.item.id, { [key]: accelerator })
          return null
        },
      }
    })
    return (
      <Recorder
        recorder={recorder}
        keys={<KeyCaps accelerator={settings[key]} />}
        action="Record"
        ask="Press your keys… (Esc to cancel)"
        labelId={labelId}
        disabled={disabled}
      />
    )
  }
}

const SLOTS = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10]

/** The modifier keys that, held with a digit, paste one of ten clips. */
export function QuickPasteKeysControl({ row, labelId, disabled }: RowControlProps) {
  const { save } = useModel()
  const settings = useAppSettings()
  const prefix = settings.quickPasteAcceleratorPrefix
  const recorder = useRecorder((press) => {
    const accelerator = eventToAccelerator(press)
    if (!accelerator) {
      const example = pretty(quickPasteAcceleratorForSlot(prefix || 'CommandOrControl+Shift', 1)).join('+')
      return { hint: `Press modifiers plus a number 1–9 (e.g. ${example}).` }
    }
    const wanted = parseQuickPastePrefixFromAccelerator(accelerator)
    if (!wanted) return { hint: 'End with a number key 1–9 (slots use that digit).' }
    const conflict = ownConflict(slotAccelerators(wanted), 'quickPasteAcceleratorPrefix', settings, isMacPlatform)
    if (conflict) return { error: conflict }
    return {
      async attempt() {
        const { ok, failed } = await core().shortcuts.tryQuickPastePrefix(wanted)
        if (ok === SLOTS.length) {
          await save(row.item.id, { quickPasteAcceleratorPrefix: wanted })
          return null
        }
        if (failed.length === 0) return 'That shortcut pattern is unavailable. Try a different one.'
        const taken = failed.map((one) => pretty(one).join('+')).join(', ')
        return `Could not register: ${taken}. Another app may be using those keys.`
      },
    }
  })
  return (
    <Recorder
      many
      recorder={recorder}
      keys={
        <span className="key-caps quick-paste-keys">
          {prefix && SLOTS.map((slot) => <kbd key={slot}>{quickPasteSlotShortcutLabel(prefix, slot)}</kbd>)}
        </span>
      }
      action="Record pattern"
      ask="Press your modifiers + any number 1–9… (Esc to cancel)"
      labelId={labelId}
      disabled={disabled}
    />
  )
}
