import { useEffect, useState } from 'react'
import type { CaptureMode } from '../../packages/shared/capture-policy.ts'
import { core } from '../bridge/vellumate.ts'
import { useAppStore } from '../store/app-store.ts'
import { openSettings } from '../ui/open-settings.ts'
import { SegmentedControl } from '../ui/segmented-control.tsx'
import { MOD_KEY, shortcutLabel } from '../ui/shortcut-labels.ts'
import { apply } from './applied-settings.ts'
import { KeyBadge } from './demo-parts.tsx'

/** Stored as they read. */
const PRESETS = ['Shift+V', 'Shift+C', 'Alt+V', 'Shift+Space'].map((keys) => `${MOD_KEY}+${keys}`)
export const RECOMMENDED_SHORTCUT = PRESETS[0]!

type Standing = 'works' | 'taken' | 'not lent'

/** Whether the keys open the shelf: another program may have them, and some desktops lend none. */
async function tryKeys(accelerator: string): Promise<Standing> {
  const { shortcuts } = core()
  if (await shortcuts.try(accelerator)) return 'works'
  return (await shortcuts.areLent()) ? 'taken' : 'not lent'
}

const problemOf = (standing: Standing, keys: string) =>
  ({
    works: null,
    taken: `${keys} is in use by another program — pick other keys.`,
    'not lent':
      'Your desktop lends no keys to programs. In its settings, put the command “vellumate” on a key to open the shelf.',
  })[standing]

/** The keys that open the shelf, tried when a step that tells of them opens and before others are stored. */
export function useOpenShortcut() {
  const accelerator = useAppStore((state) => state.settings?.globalShortcut)
  const [standing, setStanding] = useState<Standing>('works')
  const [isTrying, setTrying] = useState(false)
  const [hasFailed, setFailed] = useState(false)

  useEffect(() => {
    const { onboardingPreview, settings } = useAppStore.getState()
    if (!onboardingPreview && settings) tryKeys(settings.globalShortcut).then(setStanding, () => {})
  }, [])

  async function pick(wanted: string) {
    if (isTrying || useAppStore.getState().onboardingPreview) return
    setTrying(true)
    setFailed(false)
    const isFree = await core()
      .shortcuts.try(wanted)
      .catch(() => false)
    setTrying(false)
    if (!isFree) return setFailed(true)
    await apply({ globalShortcut: wanted })
    setStanding('works')
  }

  const keys = shortcutLabel(accelerator)
  const problem = hasFailed ? 'That shortcut didn’t work — try another.' : problemOf(standing, keys)
  return { keys, standing, isTrying, problem, pick }
}

export type OpenShortcut = ReturnType<typeof useOpenShortcut>

export const ShortcutPresets = ({ keys, standing, pick }: OpenShortcut) => (
  <div className="shortcut-presets">
    <SegmentedControl
      label="Open shortcut"
      selectOnArrow={false}
      disabled={standing === 'not lent'}
      value={standing === 'works' ? keys : ''}
      options={PRESETS.map((value) => ({ value, label: value }))}
      onChange={(accelerator) => void pick(accelerator)}
    />
  </div>
)

const WHAT_LANDS: Record<CaptureMode, string> = {
  automatic: 'Everything you copy lands here automatically.',
  smart: 'Everything useful you copy lands here automatically.',
  manual: 'Everything you keep lands here.',
}

/** The last words of the tour, which have to be true: with keys that don't work the shelf would not be found again. */
export function HowToOpen() {
  const shortcut = useOpenShortcut()
  const captureMode = useAppStore((state) => state.settings?.captureMode ?? 'automatic')
  return (
    <>
      {shortcut.problem && (
        <p className="step-lead" role="alert">
          {shortcut.problem}
        </p>
      )}
      {shortcut.standing === 'works' ? (
        <p className="step-lead" aria-live="polite">
          Press <KeyBadge>{shortcut.keys}</KeyBadge> anytime to open your shelf. {WHAT_LANDS[captureMode]}
        </p>
      ) : (
        shortcut.standing === 'taken' && <ShortcutPresets {...shortcut} />
      )}
    </>
  )
}

/** Once the tour is over, for users who skipped the steps that tell it or left it so. */
export async function reportTakenShortcut(accelerator: string) {
  if ((await tryKeys(accelerator)) !== 'taken') return
  useAppStore.getState().setToast({
    message: `${shortcutLabel(accelerator)} is in use by another program.`,
    durationMs: 12_000,
    actionLabel: 'Pick other keys',
    onAction: () => openSettings({ item: 'paste.globalShortcut' }),
  })
}
