import { useState, type ReactNode } from 'react'
import type { AppSettings, Theme } from '../../packages/shared/app-settings.ts'
import {
  isForeverRetentionDays,
  RETENTION_DEFAULT_DAYS,
  RETENTION_FOREVER_DAYS,
} from '../../packages/shared/retention.ts'
import { core } from '../bridge/vellumate.ts'
import { useAppStore } from '../store/app-store.ts'
import { Button } from '../ui/button.tsx'
import { CaptureModePicker } from '../ui/capture-mode-picker.tsx'
import { Dialog } from '../ui/dialog.tsx'
import {
  HistoryIcon,
  FilmIcon,
  ImageIcon,
  KeyboardIcon,
  LaptopIcon,
  MoonIcon,
  PaletteIcon,
  PowerIcon,
  RefreshIcon,
  ShieldIcon,
  SnippetIcon,
  SparklesIcon,
  SunIcon,
  type Icon,
} from '../ui/icons.tsx'
import { confirmRetentionChange } from '../ui/retention-confirmation.ts'
import { SegmentedControl } from '../ui/segmented-control.tsx'
import { isMacPlatform } from '../ui/shortcut-labels.ts'
import { Switch } from '../ui/switch.tsx'
import { apply, change } from './applied-settings.ts'
import { RECOMMENDED_SHORTCUT, ShortcutPresets, useOpenShortcut, type OpenShortcut } from './open-shortcut.tsx'
import './setup-steps.css'

const THEME_CHOICES: readonly { value: Theme; label: string; icon: Icon }[] = [
  { value: 'system', label: 'System', icon: LaptopIcon },
  { value: 'dark', label: 'Dark', icon: MoonIcon },
  { value: 'light', label: 'Light', icon: SunIcon },
]

const HISTORY_CHOICES = [
  { value: RETENTION_FOREVER_DAYS, label: 'Forever' },
  { value: RETENTION_DEFAULT_DAYS, label: '90 days' },
]

const RECOMMENDED: Partial<AppSettings> = {
  theme: 'system',
  detectSensitiveContent: true,
  persistSensitiveContent: true,
  captureMode: 'automatic',
  historyRetentionDays: RETENTION_FOREVER_DAYS,
  sendCrashReports: true,
  captureMacScreenshots: true,
  captureScreenRecordings: true,
  fastScreenshotCapture: true,
}

function turn(setting: FlagSetting, on: boolean) {
  if (setting === 'runOnStartup') return launchAtLogin(on)
  if (on && (setting === 'aiEnabled' || setting === 'aiImageCaptions')) return change(() => core().ai.turnOn(setting))
  return apply({ [setting]: on })
}

const launchAtLogin = (on: boolean) => change(() => core().startup.set(on))

export function CaptureModeStep() {
  const mode = useAppStore((state) => state.settings?.captureMode ?? 'automatic')
  return (
    <CaptureModePicker label="Capture mode" compact value={mode} onChange={(id) => void apply({ captureMode: id })} />
  )
}

interface PrefRowProps {
  icon: Icon
  label: string
  hint: string
  children: ReactNode
}

const PrefRow = ({ icon: Glyph, label, hint, children }: PrefRowProps) => (
  <div className="pref-row">
    <Glyph size={18} />
    <div className="pref-words">
      <strong>{label}</strong>
      <p data-tooltip={hint}>{hint}</p>
    </div>
    <div className="pref-control">{children}</div>
  </div>
)

type FlagSetting = { [Key in keyof AppSettings]-?: AppSettings[Key] extends boolean ? Key : never }[keyof AppSettings]

interface SwitchRowProps extends Omit<PrefRowProps, 'children'> {
  setting: FlagSetting
  /** The switch's accessible name. */
  name: string
}

function SwitchRow({ setting, name, ...rest }: SwitchRowProps) {
  const isOn = useAppStore((state) => state.settings?.[setting] ?? false)
  return (
    <PrefRow {...rest}>
      <Switch label={name} checked={isOn} onChange={(on) => void turn(setting, on)} />
    </PrefRow>
  )
}

function ShortcutRow(shortcut: OpenShortcut) {
  const { keys, isTrying, problem } = shortcut
  return (
    <>
      <PrefRow icon={KeyboardIcon} label="Open shortcut" hint={isTrying ? 'Trying…' : keys}>
        <ShortcutPresets {...shortcut} />
      </PrefRow>
      {problem && (
        <p className="pref-problem" role="alert">
          {problem}
        </p>
      )}
    </>
  )
}

/** A shorter history deletes clips, so that is asked about first. */
function HistoryRow() {
  const maxDays = useAppStore((state) => state.settings?.historyRetentionDays ?? RETENTION_DEFAULT_DAYS)
  const maxCount = useAppStore((state) => state.settings?.historyRetentionCount ?? 0)
  const [question, setQuestion] = useState<{ message: string; answer: (yes: boolean) => void } | null>(null)

  async function choose(days: number) {
    const { retentionPreview, accountRetention } = core().settings
    const isAgreed = await confirmRetentionChange(
      { maxDays, maxCount },
      { maxDays: days, maxCount },
      {
        preview: retentionPreview,
        account: accountRetention,
        confirm: (message) => new Promise((answer) => setQuestion({ message, answer })),
      },
    )
    setQuestion(null)
    if (isAgreed) await apply({ historyRetentionDays: days })
  }

  const cancel = () => question?.answer(false)
  return (
    <PrefRow icon={HistoryIcon} label="Keep your history" hint="How long copied clips are saved">
      <SegmentedControl
        label="Keep your history"
        selectOnArrow={false}
        value={isForeverRetentionDays(maxDays) ? RETENTION_FOREVER_DAYS : RETENTION_DEFAULT_DAYS}
        options={HISTORY_CHOICES}
        onChange={(days) => void choose(days)}
      />
      <Dialog
        role="alertdialog"
        open={question !== null}
        onClose={cancel}
        title="Keep your history"
        actions={
          <>
            <Button variant="outline" data-autofocus onClick={cancel}>
              Cancel
            </Button>
            <Button onClick={() => question?.answer(true)}>OK</Button>
          </>
        }
      >
        <p className="pref-question">{question?.message}</p>
      </Dialog>
    </PrefRow>
  )
}

/** The settings that matter to a new user most. */
export function SetupPrefs() {
  const settings = useAppStore((state) => state.settings)
  const shortcut = useOpenShortcut()
  const { hasAccounts } = core().app
  if (!settings) return null

  function applyRecommended() {
    void launchAtLogin(true)
    void apply(RECOMMENDED)
    void shortcut.pick(RECOMMENDED_SHORTCUT)
  }

  return (
    <div className="setup-prefs">
      <PrefRow icon={PaletteIcon} label="Theme" hint="How Vellumate looks">
        <SegmentedControl
          label="Theme"
          value={settings.theme}
          options={THEME_CHOICES}
          onChange={(theme) => void apply({ theme })}
        />
      </PrefRow>
      <SwitchRow
        icon={PowerIcon}
        label="Launch at login"
        hint="Vellumate is ready the moment you start up"
        setting="runOnStartup"
        name="Launch at login"
      />
      <ShortcutRow {...shortcut} />
      <SwitchRow
        icon={ShieldIcon}
        label="Blur passwords & secrets"
        hint="Detect & blur sensitive clips at rest"
        setting="detectSensitiveContent"
        name="Blur sensitive clips"
      />
      {hasAccounts && (
        <SwitchRow
          icon={SparklesIcon}
          label="AI actions"
          hint="Summarize, translate, OCR & more on any clip"
          setting="aiEnabled"
          name="Enable AI actions"
        />
      )}
      {hasAccounts && settings.aiEnabled && (
        <SwitchRow
          icon={ImageIcon}
          label="Caption images"
          hint="Search photos by description — type “red hair”"
          setting="aiImageCaptions"
          name="Enable AI image captions"
        />
      )}
      <SwitchRow
        icon={ImageIcon}
        label="Capture screenshots"
        hint={
          isMacPlatform
            ? 'Cmd+Shift+3/4 screenshots land in your shelf instantly'
            : 'Screenshots land in your shelf instantly'
        }
        setting="captureMacScreenshots"
        name="Capture screenshots"
      />
      {isMacPlatform && settings.captureMacScreenshots && (
        <SwitchRow
          icon={SnippetIcon}
          label="Fast screenshot capture"
          hint="Save instantly — no floating thumbnail delay"
          setting="fastScreenshotCapture"
          name="Fast screenshot capture"
        />
      )}
      <SwitchRow
        icon={FilmIcon}
        label="Capture screen recordings"
        hint={
          isMacPlatform
            ? 'Stop a recording and it lands on the shelf like a screenshot'
            : 'Recordings in your Videos folder appear in your shelf'
        }
        setting="captureScreenRecordings"
        name="Capture screen recordings"
      />
      <HistoryRow />
      <Button variant="secondary" icon={RefreshIcon} className="pref-recommended" onClick={applyRecommended}>
        Use recommended settings
      </Button>
    </div>
  )
}
