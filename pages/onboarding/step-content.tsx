import type { ReactNode } from 'react'
import type { CaptureMode } from '../../packages/shared/capture-policy.ts'
import type { OnboardingAnswers } from '../../packages/shared/vellumate-api.ts'
import { useAppStore } from '../store/app-store.ts'
import {
  ChatIcon,
  CheckIcon,
  ClipboardIcon,
  ClockIcon,
  ContactIcon,
  CopyIcon,
  DevicesIcon,
  KeyboardIcon,
  SearchIcon,
  SettingsIcon,
  ShieldIcon,
  SparklesIcon,
  UsersIcon,
  type Icon,
} from '../ui/icons.tsx'
import { useSearchByMeaning } from '../ui/search-by-meaning.ts'
import { Input } from '../ui/text-field.tsx'
import {
  COPIES_CHOICES,
  DEVICE_CHOICES,
  deviceLabel,
  FREQUENCY_CHOICES,
  mostlyLabel,
  PAIN_CHOICES,
  TEAM_CHOICES,
  toggled,
} from './choices.ts'
import { EncryptionExplainer } from './encryption-explainer.tsx'
import { HowToOpen } from './open-shortcut.tsx'
import { PermissionsPanel } from './permissions-panel.tsx'
import { PersonalizedPlan } from './personalized-plan.tsx'
import { Choices, HeardAbout, MultiChoices, PainDetail } from './question-widgets.tsx'
import { CaptureModeStep, SetupPrefs } from './setup-steps.tsx'
import { SignInCard, type SignInCardProps } from './sign-in-card.tsx'
import type { OnboardingStepId } from './steps.ts'

const PLATFORMS = ['Mac', 'Windows', 'Linux', 'iPhone', 'Android']
const PHONES = ['iPhone', 'Android']
const NAME_MAX = 80

/** Copies a month, by how often the user copies. */
const COPIES_A_MONTH: Partial<Record<string, string>> = { allday: '9,000', hundreds: '6,000', dozens: '1,000' }

export interface OnboardingStepContent {
  icon: Icon
  title: string
  /** Draws the title in the accent colours. */
  isEmphasised?: boolean
  body?: ReactNode
  /** Stands beside the body where there is room. */
  aside?: ReactNode
}

interface StepInput {
  answers: OnboardingAnswers
  onAnswer: (part: OnboardingAnswers) => void
  signIn: SignInCardProps
  /** The phone apps are not out yet. */
  mobileWaitlistMode: boolean
}

const Lead = ({ children }: { children: ReactNode }) => (
  <p className="step-lead" aria-live="polite">
    {children}
  </p>
)

function Everywhere({ mobileWaitlistMode }: Pick<StepInput, 'mobileWaitlistMode'>) {
  const label = (platform: string) =>
    PHONES.includes(platform)
      ? `${platform}${mobileWaitlistMode ? ' · waitlist' : ''}`
      : `${platform}${platform === 'Linux' ? '' : ' · soon'}`
  return (
    <>
      <Lead>
        {mobileWaitlistMode
          ? 'Vellumate runs on Linux today; Mac and Windows follow. iPhone and Android are on the waitlist — we’ll email you the moment they’re live.'
          : 'Vellumate runs on Linux, iPhone and Android today; Mac and Windows follow.'}
      </Lead>
      <ul className="step-platforms">
        {PLATFORMS.map((platform) => (
          <li key={platform}>{label(platform)}</li>
        ))}
      </ul>
      <p className="step-note">
        <ShieldIcon size={15} />
        Sync is end-to-end encrypted & optional. Passwords auto-blurred.
      </p>
    </>
  )
}

const SAVED: Record<CaptureMode, string> = {
  automatic: 'every one',
  smart: 'the useful ones',
  manual: 'those you keep',
}

function Value({ answers }: Pick<StepInput, 'answers'>) {
  const { frequency = '', mostlyCopies, deviceCount, biggestPain = [] } = answers
  const captureMode = useAppStore((state) => state.settings?.captureMode ?? 'automatic')
  const findable = useSearchByMeaning() ? 'searchable by meaning' : 'found by any word'
  return (
    <>
      <Lead>
        You’ll copy around <strong>{COPIES_A_MONTH[frequency] ?? '3,000'}</strong> times this month. Vellumate saves{' '}
        {SAVED[captureMode]} — your <strong>{mostlyLabel(mostlyCopies) || 'clips'}</strong>, {findable}, encrypted, on{' '}
        <strong>{deviceLabel(deviceCount)}</strong>.
      </Lead>
      {biggestPain.length > 0 && (
        <p className="step-strip">
          <CheckIcon size={17} />
          Built for exactly what you said hurts most
        </p>
      )}
    </>
  )
}

/** What a step shows, apart from the two demos. */
export function stepContent(id: OnboardingStepId, input: StepInput): OnboardingStepContent {
  const { answers, onAnswer, signIn, mobileWaitlistMode } = input
  switch (id) {
    case 'welcome':
      return {
        icon: ClipboardIcon,
        title: 'Welcome to Vellumate',
        isEmphasised: true,
        body: (
          <>
            <Lead>The clipboard that never forgets — search everything you’ve ever copied.</Lead>
            <Lead>You’ll be copying into it in about 10 seconds. No account needed.</Lead>
          </>
        ),
      }
    case 'security':
      return { icon: ShieldIcon, title: 'How your clips stay private', body: <EncryptionExplainer /> }
    case 'q_pain': {
      const title = 'What bugs you most about your clipboard?'
      return {
        icon: SearchIcon,
        title,
        body: (
          <MultiChoices
            label={title}
            choices={PAIN_CHOICES}
            value={answers.biggestPain}
            onToggle={(pain) => onAnswer({ biggestPain: toggled(answers.biggestPain, pain) })}
          />
        ),
      }
    }
    case 'capture_mode':
      return {
        icon: ShieldIcon,
        title: 'How should Vellumate handle your clipboard?',
        body: (
          <>
            <Lead>
              Vellumate notices what you copy so it can sync and remember it. You stay in control — change this anytime
              in Settings → Capture.
            </Lead>
            <CaptureModeStep />
          </>
        ),
      }
    case 'setup_prefs':
      return {
        icon: SettingsIcon,
        title: 'Make Vellumate yours',
        body: (
          <>
            <Lead>These take effect right now — and you can tweak any of them later in Settings.</Lead>
            <SetupPrefs />
          </>
        ),
      }
    case 'permissions':
      return { icon: KeyboardIcon, title: 'One switch makes paste instant', body: <PermissionsPanel /> }
    case 'everywhere':
      return {
        icon: DevicesIcon,
        title: 'Your clipboard, everywhere',
        isEmphasised: true,
        body: <Everywhere mobileWaitlistMode={mobileWaitlistMode} />,
        aside: <SignInCard {...signIn} />,
      }
    case 'done':
      return {
        icon: CheckIcon,
        title: 'You’re all set',
        body: <HowToOpen />,
      }

    case 'profile':
      return {
        icon: ContactIcon,
        title: 'First, what should we call you?',
        body: (
          <>
            <Lead>We’ll use your name to personalize your setup.</Lead>
            <Input
              data-autofocus
              aria-label="Your name"
              placeholder="Your name"
              autoComplete="given-name"
              value={answers.name ?? ''}
              onChange={(event) => onAnswer({ name: event.target.value.slice(0, NAME_MAX) })}
            />
          </>
        ),
      }
    case 'q_copies': {
      const title = 'What do you mostly copy?'
      return {
        icon: CopyIcon,
        title,
        body: (
          <MultiChoices
            label={title}
            choices={COPIES_CHOICES}
            value={answers.mostlyCopies}
            onToggle={(kind) => onAnswer({ mostlyCopies: toggled(answers.mostlyCopies, kind) })}
          />
        ),
      }
    }
    case 'q_frequency': {
      const title = 'How many times a day do you copy?'
      return {
        icon: ClockIcon,
        title,
        body: (
          <Choices
            label={title}
            choices={FREQUENCY_CHOICES}
            value={answers.frequency}
            onPick={(frequency) => onAnswer({ frequency })}
          />
        ),
      }
    }
    case 'q_devices': {
      const title = 'How many devices do you work across?'
      return {
        icon: DevicesIcon,
        title,
        body: (
          <Choices
            label={title}
            choices={DEVICE_CHOICES}
            value={String(answers.deviceCount)}
            onPick={(count) => onAnswer({ deviceCount: Number(count) })}
          />
        ),
      }
    }
    case 'q_team': {
      const title = 'Just you, or sharing with a team?'
      return {
        icon: UsersIcon,
        title,
        body: (
          <Choices label={title} choices={TEAM_CHOICES} value={answers.team} onPick={(team) => onAnswer({ team })} />
        ),
      }
    }
    case 'pain_detail':
      return {
        icon: ChatIcon,
        title: 'Tell us about the last time it cost you',
        body: <PainDetail value={answers.painDetail ?? ''} onChange={(painDetail) => onAnswer({ painDetail })} />,
      }
    case 'q_heard':
      return {
        icon: ChatIcon,
        title: 'Where did you hear about Vellumate?',
        body: <HeardAbout value={answers.heardAbout} onChange={(heardAbout) => onAnswer({ heardAbout })} />,
      }
    case 'reflect':
      return { icon: CheckIcon, title: 'Here’s your plan', isEmphasised: true, body: <PersonalizedPlan {...answers} /> }
    case 'prime_value':
      return {
        icon: SparklesIcon,
        title: 'Here’s what you’re getting',
        isEmphasised: true,
        body: <Value answers={answers} />,
      }
    default:
      return { icon: ClipboardIcon, title: '' }
  }
}
