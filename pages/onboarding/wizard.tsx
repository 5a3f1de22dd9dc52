import { useEffect, useRef, useState, type ReactNode } from 'react'
import type { AppSettings } from '../../packages/shared/app-settings.ts'
import type { OnboardingAnswers } from '../../packages/shared/vellumate-api.ts'
import { core, errorText } from '../bridge/vellumate.ts'
import { isOnboarding, isSidebar, useAppStore, type OnboardingTrack } from '../store/app-store.ts'
import { classNames } from '../ui/class-names.ts'
import { useLaunchConfig } from '../ui/launch-config.ts'
import { isLayerOpen } from '../ui/layers.ts'
import { Logo } from '../ui/logo.tsx'
import { useSigningIn } from '../ui/signing-in.ts'
import { useSyncState } from '../ui/sync-state.ts'
import { AdminPreviewBar } from './admin-preview-bar.tsx'
import { AiDemo } from './ai-demo.tsx'
import { primaryPain } from './choices.ts'
import { CopyDemo } from './copy-demo.tsx'
import { forgetDemoCopies, useDemoCopy } from './demo-copy.ts'
import { reportTakenShortcut } from './open-shortcut.tsx'
import { stepsHere } from './previews.ts'
import { stepContent } from './step-content.tsx'
import { StepLayout } from './step-layout.tsx'
import {
  advanceOnboardingIndex,
  canContinueOnboardingStep,
  indexOfOnboardingStep,
  ONBOARDING_STEP_LABELS,
  onboardingFooter,
  type OnboardingStepId,
} from './steps.ts'
import { WizardFooter } from './wizard-footer.tsx'
import './wizard.css'

const FADE_MS = 180

/** The answers as the account keeps them: what was not answered is null. */
const saved = (answers: OnboardingAnswers) => ({
  name: answers.name ?? null,
  mostlyCopies: answers.mostlyCopies ?? null,
  deviceCount: answers.deviceCount ?? null,
  biggestPain: answers.biggestPain ?? null,
  frequency: answers.frequency ?? null,
  team: answers.team ?? null,
  // The user was told that it stays here: only the plan at the end quotes it.
  painDetail: null,
  commitment: null,
  heardAbout: answers.heardAbout ?? null,
})

/** The window has the wizard's shape for as long as it is there, and the shelf's again once there is nothing to ask. */
function useOnboardingWindow() {
  useEffect(() => {
    void core().overlay.showOnboarding()
    return () => {
      if (!isOnboarding(useAppStore.getState())) void core().overlay.restoreBounds()
    }
  }, [])
}

/** Lets the last panel fade before the next one comes. */
function useFading<Step>(step: Step) {
  const [shown, setShown] = useState(step)
  useEffect(() => {
    if (shown === step) return
    const timer = setTimeout(() => setShown(step), FADE_MS)
    return () => clearTimeout(timer)
  }, [shown, step])
  return { shown, isLeaving: shown !== step }
}

/** Enter leads on from a field without a form of its own, and when nothing has the focus. */
function useEnter(onEnter: () => void) {
  const latest = useRef(onEnter)
  useEffect(() => {
    latest.current = onEnter
  })
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { target } = event
      const isFree = target === document.body || (target instanceof HTMLInputElement && !target.form)
      if (event.key === 'Enter' && isFree && !event.isComposing && !isLayerOpen()) latest.current()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [])
}

function StepProgress({ index, count }: { index: number; count: number }) {
  const step = index + 1
  return (
    <header className="wizard-progress" data-window-drag="">
      <Logo size={26} />
      {/* As a progress bar, a screen reader would say its percentage at every step. */}
      <div role="img" aria-label={`Step ${step} of ${count}`}>
        <i style={{ width: `${count ? (step / count) * 100 : 0}%` }} />
      </div>
      <span aria-hidden="true">{`${step}/${count}`}</span>
    </header>
  )
}

function StepPanel({ label, isLeaving, children }: { label: string; isLeaving: boolean; children: ReactNode }) {
  const root = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isLayerOpen()) return
    const wanted = root.current?.querySelector<HTMLElement>('[data-autofocus]')
    ;(wanted ?? document.querySelector<HTMLElement>('[data-continue]'))?.focus({ preventScroll: true })
  }, [])
  return (
    <div
      ref={root}
      role="group"
      aria-label={label}
      className={classNames('wizard-panel', isLeaving && 'wizard-panel-leaving')}
      inert={isLeaving}
    >
      {children}
    </div>
  )
}

function Wizard({ settings }: { settings: AppSettings }) {
  const index = useAppStore((state) => state.onboardingStep)
  const answers = useAppStore((state) => state.onboardingAnswers)
  const preview = useAppStore((state) => state.onboardingPreview)
  const { setOnboardingStep, setOnboardingAnswers, setOnboardingPreviewTrack, exitOnboardingPreview } =
    useAppStore.getState()
  const isNarrow = useAppStore(isSidebar)
  const sync = useSyncState()
  const { config } = useLaunchConfig()
  const signingIn = useSigningIn()
  const isFinishing = useRef(false)
  const copiedClip = useDemoCopy((state) => state.clip)
  useOnboardingWindow()

  const isPreview = preview !== null
  const track = preview?.track ?? (settings.hasSignedIn ? 'sync' : 'first')
  const steps = stepsHere(track)
  const step = steps[index] ?? steps[0]!
  const { shown, isLeaving } = useFading(step)

  const mayPreview = sync?.isAdmin !== false
  useEffect(() => {
    if (isPreview && !mayPreview) exitOnboardingPreview()
  }, [isPreview, mayPreview, exitOnboardingPreview])

  const go = (delta: number) =>
    setOnboardingStep(advanceOnboardingIndex(steps, index, delta, answers, { skipAnswered: !isPreview }))

  function jumpPreview(to: OnboardingTrack, id?: OnboardingStepId) {
    setOnboardingPreviewTrack(to, indexOfOnboardingStep(stepsHere(to), id))
    forgetDemoCopies()
  }

  async function finish() {
    if (isPreview) return exitOnboardingPreview()
    if (isFinishing.current) return
    isFinishing.current = true
    void core().onboarding.save(saved(answers))
    try {
      const stored = await core().settings.update({ hasOnboarded: true })
      useAppStore.getState().setSettings(stored)
      useAppStore.getState().resetOnboarding()
      forgetDemoCopies()
      reportTakenShortcut(stored.globalShortcut).catch(() => {})
    } catch (error) {
      useAppStore.getState().setToast({ message: errorText(error, 'That did not work. Try again.') })
    } finally {
      isFinishing.current = false
    }
  }

  const isLast = step === 'done' || step === 'prime_value'
  const goOn = () => (isLast ? void finish() : go(1))
  /** A preview signs nobody in. */
  const signIn = (attempt: () => Promise<unknown>) => (isPreview ? jumpPreview('sync', 'profile') : void attempt())

  function panelOf(id: OnboardingStepId) {
    if (id === 'climax') return <CopyDemo />
    if (id === 'ai_demo') return <AiDemo landed={copiedClip} pain={primaryPain(answers.biggestPain)} />
    const content = stepContent(id, {
      answers,
      onAnswer: setOnboardingAnswers,
      mobileWaitlistMode: config.mobileWaitlistMode,
      signIn: {
        stage: signingIn.stage,
        error: signingIn.error,
        onForgetError: () => signingIn.setError(null),
        onGoogle: () => signIn(signingIn.withGoogle),
        onEmail: (email, password, mode) => signIn(() => signingIn.withEmail(mode, email, password)),
        onMaybeLater: () => go(1),
      },
    })
    return <StepLayout {...content} />
  }

  useEnter(() => {
    if (canContinueOnboardingStep(step, answers) && onboardingFooter(step).primary) goOn()
  })

  return (
    <main className={classNames('wizard', isNarrow && 'wizard-narrow')} aria-label="Welcome to Vellumate">
      {isPreview && sync?.isAdmin && (
        <AdminPreviewBar
          track={track}
          stepId={step}
          steps={steps}
          onTrack={jumpPreview}
          onJump={(id) => jumpPreview(track, id)}
          onExit={exitOnboardingPreview}
        />
      )}
      <StepProgress index={steps.indexOf(step)} count={steps.length} />
      {/* Each step begins at its top, however far the last one was scrolled. */}
      <div key={shown} className="wizard-content" data-step={shown}>
        <StepPanel label={ONBOARDING_STEP_LABELS[shown]} isLeaving={isLeaving}>
          {panelOf(shown)}
        </StepPanel>
      </div>
      <WizardFooter
        track={track}
        step={step}
        answers={answers}
        isPreview={isPreview}
        onBack={() => go(-1)}
        onSkipTour={() => void finish()}
        onSkip={() => (isPreview && step === 'everywhere' ? jumpPreview('sync', 'profile') : go(1))}
        onPrimary={goOn}
      />
    </main>
  )
}

/** The first steps, in place of the shelf. */
export function Onboarding() {
  const settings = useAppStore((state) => state.settings)
  const isPending = useAppStore(isOnboarding)
  return settings && isPending ? <Wizard settings={settings} /> : null
}
