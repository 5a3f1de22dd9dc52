import { classNames } from '../ui/class-names.ts'
import { IconBubble } from './icon-bubble.tsx'
import type { OnboardingStepContent } from './step-content.tsx'

/** A step's sign and title, which is read out as the step comes, what belongs to it, and the card beside that. */
export function StepLayout({ icon, title, isEmphasised, body, aside }: OnboardingStepContent) {
  return (
    <div className={classNames('step', Boolean(aside) && 'step-with-aside')}>
      <div className="step-main">
        <header>
          <IconBubble icon={icon} />
          <h2 aria-live="polite" className={classNames(isEmphasised && 'step-title-accent')}>
            {title}
          </h2>
        </header>
        {body && <div className="step-body">{body}</div>}
      </div>
      {aside && <aside>{aside}</aside>}
    </div>
  )
}
