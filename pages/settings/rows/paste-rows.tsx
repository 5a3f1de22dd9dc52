import { useEffect, useState } from 'react'
import { core } from '../../bridge/vellumate.ts'
import { interpretSeparator } from '../../ui/paste-separator.ts'
import { SegmentedControl } from '../../ui/segmented-control.tsx'
import { isMacPlatform } from '../../ui/shortcut-labels.ts'
import { CommitTextInput } from '../controls/commit-fields.tsx'
import type { RowControlProps, RowTable } from '../model/row-renderer.ts'
import { useAppSettings, useModel } from '../model/settings-model.ts'
import { QuickPasteKeysControl, shortcutControl } from '../shortcuts/shortcut-recorder.tsx'

/** Shown only once the permission is known to be missing. */
function AccessibilityHint({ row }: RowControlProps) {
  const { axGranted, run } = useModel()
  if (axGranted !== false) return null
  return (
    <p className="text-warning">
      macOS needs Accessibility access for this.{' '}
      <button
        type="button"
        className="text-link"
        onClick={() => void run(row.item.id, () => core().permissions.requestAccessibility(), { tick: false })}
      >
        Grant access
      </button>
    </p>
  )
}

/** Starting the program a second time opens the shelf. */
function OwnKeyHint() {
  const [areLent, setLent] = useState(true)
  useEffect(() => {
    core()
      .shortcuts.areLent()
      .then(setLent, () => {})
  }, [])
  if (areLent) return null
  return (
    <p className="text-warning">
      Your desktop lends no keys to programs. In its settings, put the command “vellumate” on a key to open the shelf.
    </p>
  )
}

/** No key can reach the program in front while the shelf is before it. */
const OpenShelfHint = () =>
  useAppSettings().closeOverlayOnPaste ? null : (
    <p>While this is off, choosing a clip only copies it: paste it yourself with {isMacPlatform ? '⌘V' : 'Ctrl+V'}.</p>
  )

const SEPARATORS = [
  { value: 'newline', label: 'New line', text: '\n' },
  { value: 'tab', label: 'Tab', text: '\t' },
  { value: 'space', label: 'Space', text: ' ' },
  { value: 'comma', label: 'Comma', text: ', ' },
] as const
const CUSTOM = { value: 'custom', label: 'Custom' } as const
/** What a separator of the user's own begins with. */
const FIRST_CUSTOM = ' | '

const presetOf = (stored: string) => SEPARATORS.find(({ text }) => text === interpretSeparator(stored))

const separatorForDisplay = (text: string) =>
  text.replaceAll('\n', '\\n').replaceAll('\t', '\\t').replaceAll('\r', '\\r')

function SeparatorControl({ row, labelId, disabled }: RowControlProps) {
  const { save } = useModel()
  const stored = useAppSettings().multiPasteSeparator ?? '\n'
  const preset = presetOf(stored)
  const keep = (text: string) => void save(row.item.id, { multiPasteSeparator: text })
  return (
    <>
      <SegmentedControl
        labelledBy={labelId}
        disabled={disabled}
        value={preset?.value ?? CUSTOM.value}
        options={[...SEPARATORS, CUSTOM]}
        onChange={(picked) => {
          const chosen = SEPARATORS.find(({ value }) => value === picked)
          if (chosen) keep(chosen.text)
          else if (preset) keep(FIRST_CUSTOM)
        }}
      />
      {!preset && (
        <CommitTextInput
          className="separator-field"
          label="Your own separator"
          placeholder="Type \n for a new line"
          maxLength={40}
          disabled={disabled}
          value={separatorForDisplay(stored)}
          onCommit={keep}
        />
      )}
    </>
  )
}

export const pasteRows: RowTable = {
  'paste.globalShortcut': { Control: shortcutControl('globalShortcut'), Detail: OwnKeyHint },
  'paste.quickPasteKeys': { Control: QuickPasteKeysControl, layout: 'stacked' },
  'paste.autoPaste': { Detail: AccessibilityHint },
  'paste.pasteQueueKeys': { Control: shortcutControl('pasteQueueAccelerator') },
  'paste.closeOnPaste': { Detail: OpenShelfHint },
  'paste.multiPasteSeparator': { Control: SeparatorControl, layout: 'stacked' },
  // Settings files from before this choice lack the value: they mean yes.
  'paste.textExpansion': { Detail: AccessibilityHint },
}
