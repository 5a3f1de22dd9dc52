import { useMemo, useState, type ReactNode } from 'react'
import type { AppSettings } from '../../../packages/shared/app-settings.ts'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import type { AiSwitch } from '../../../packages/shared/vellumate-api.ts'
import { core } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'
import { IconButton } from '../../ui/button.tsx'
import {
  BracesIcon,
  CloseIcon,
  LayersIcon,
  MobileIcon,
  PinIcon,
  SearchIcon,
  ShieldCheckIcon,
  SparklesIcon,
  type Icon,
} from '../../ui/icons.tsx'
import { syncTipTitle, useLaunchConfig } from '../../ui/launch-config.ts'
import { MOD_SIGN } from '../../ui/shortcut-labels.ts'
import { openSettings } from '../../ui/open-settings.ts'
import './tips.css'

const turnOnAi = async (what: AiSwitch) => useAppStore.getState().setSettings(await core().ai.turnOn(what))

interface TipContext {
  settings: AppSettings
  /** The clips loaded on the shelf. */
  items: readonly ClipboardListItem[]
  mobileWaitlistMode: boolean
  updateSettings: (patch: Partial<AppSettings>) => Promise<void>
  openSettings: () => void
}

interface Tip {
  /** Kept in the setting `shownTips`. */
  id: string
  icon: Icon
  /** About something that only a cloud can do. */
  needsCloud?: true
  isDue: (context: TipContext) => boolean
  title: (context: TipContext) => string
  ctaLabel: string
  act?: (context: TipContext) => unknown
}

/** What the shelf teaches, one thing at a time as the history grows; the first that is due is shown. */
export const TIPS: readonly Tip[] = [
  {
    id: 'search',
    icon: SearchIcon,
    isDue: ({ items }) => items.length >= 15,
    title: ({ items }) => `Search all ${items.length}+ clips instantly — just start typing up top.`,
    ctaLabel: 'Got it',
  },
  {
    id: 'pin',
    icon: PinIcon,
    isDue: ({ items }) => items.length >= 30,
    title: () => 'Pin your most-used clips so they never scroll away — right-click a card and choose Pin.',
    ctaLabel: 'Got it',
  },
  {
    id: 'multi',
    icon: LayersIcon,
    isDue: ({ items }) => items.length >= 20,
    title: () => `Grab several clips at once — ${MOD_SIGN}-click cards to select them, then Copy all or Paste all.`,
    ctaLabel: 'Got it',
  },
  {
    id: 'snippet',
    icon: BracesIcon,
    isDue: ({ items }) => items.length >= 60 || items.some(({ copyCount }) => copyCount >= 3),
    title: () =>
      'Copying the same thing again? Save a snippet — type its trigger in search + Enter to paste it anywhere.',
    ctaLabel: 'Make a snippet',
    act: () => openSettings({ item: 'library.snippets' }),
  },
  {
    id: 'sensitive',
    icon: ShieldCheckIcon,
    isDue: ({ settings, items }) => !settings.detectSensitiveContent && items.length >= 20,
    title: () => 'Vellumate can blur passwords & API keys automatically so they stay private in the shelf.',
    ctaLabel: 'Turn on',
    act: ({ updateSettings }) => updateSettings({ detectSensitiveContent: true }),
  },
  {
    id: 'ai',
    icon: SparklesIcon,
    needsCloud: true,
    isDue: ({ settings, items }) => !settings.aiEnabled && items.length >= 35,
    title: () =>
      'Find clips by meaning — type “red hair” to find photos, or “the address Maya sent” for text. Tap ✨ to turn on AI.',
    ctaLabel: 'Enable AI',
    act: () => turnOnAi('aiEnabled'),
  },
  {
    id: 'imageCaptions',
    icon: SparklesIcon,
    needsCloud: true,
    isDue: ({ settings, items }) =>
      settings.aiEnabled &&
      !settings.aiImageCaptions &&
      items.length >= 20 &&
      items.some(({ type }) => type === 'image'),
    title: () =>
      'Search your photos by description — turn on image captions and type “red hair” or “invoice” to find them.',
    ctaLabel: 'Turn on',
    act: () => turnOnAi('aiImageCaptions'),
  },
  {
    id: 'sync',
    icon: MobileIcon,
    needsCloud: true,
    isDue: ({ settings, items }) => !settings.hasSignedIn && items.length >= 25,
    title: ({ mobileWaitlistMode }) => syncTipTitle(mobileWaitlistMode),
    ctaLabel: 'Sign in',
    act: ({ openSettings }) => openSettings(),
  },
]

async function updateSettings(patch: Partial<AppSettings>) {
  useAppStore.getState().setSettings(await core().settings.update(patch))
}

/** One tip that the user can use now, or `fallback` while none is due. */
export function ProgressiveTip({ onOpenSettings, fallback }: { onOpenSettings: () => void; fallback?: ReactNode }) {
  const settings = useAppStore((state) => state.settings)
  const items = useAppStore((state) => state.items)
  const { mobileWaitlistMode } = useLaunchConfig().config
  const [busy, setBusy] = useState(false)

  const due = useMemo(() => {
    if (!settings?.hasOnboarded) return null
    const context = { settings, items, mobileWaitlistMode, updateSettings, openSettings: onOpenSettings }
    const { hasAccounts } = core().app
    const tip = TIPS.find(
      ({ id, needsCloud, isDue }) => !settings.shownTips.includes(id) && (hasAccounts || !needsCloud) && isDue(context),
    )
    return tip ? { tip, context } : null
  }, [settings, items, mobileWaitlistMode, onOpenSettings])
  if (!due) return fallback
  const { tip, context } = due

  /** A tip that was used or dismissed never comes back; one whose action failed stays. */
  async function finish(act?: Tip['act']) {
    setBusy(true)
    try {
      await act?.(context)
      await updateSettings({ shownTips: [...new Set([...context.settings.shownTips, tip.id])] })
    } catch (error) {
      console.warn('[tips] a tip could not be carried out', error)
    }
    setBusy(false)
  }

  const title = tip.title(context)
  return (
    <div className="tip" role="note">
      <tip.icon size={13} />
      <p className="tip-title" data-tooltip={title}>
        {title}
      </p>
      <button type="button" className="tip-action" disabled={busy} onClick={() => void finish(tip.act)}>
        {tip.ctaLabel}
      </button>
      <IconButton
        icon={CloseIcon}
        size="sm"
        label="Dismiss"
        aria-label="Dismiss tip"
        disabled={busy}
        onClick={() => void finish()}
      />
    </div>
  )
}
