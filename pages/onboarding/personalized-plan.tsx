import type { OnboardingAnswers } from '../../packages/shared/vellumate-api.ts'
import {
  ClipboardIcon,
  DevicesIcon,
  FileTextIcon,
  SearchIcon,
  ShieldIcon,
  SnippetIcon,
  SparklesIcon,
  type Icon,
} from '../ui/icons.tsx'
import { useSearchByMeaning } from '../ui/search-by-meaning.ts'
import { painLabel, primaryPain } from './choices.ts'
import { IconBubble } from './icon-bubble.tsx'
import './personalized-plan.css'

interface Solution {
  icon: Icon
  feature: string
  explanation: string
}

/** What helps against each of the pains that can be chosen. */
const PAIN_SOLUTION: Partial<Record<string, Solution>> = {
  lose_history: {
    icon: ClipboardIcon,
    feature: 'Searchable history',
    explanation:
      'Every clip you copy is kept as long as you like and findable in milliseconds — never lose that link from yesterday again.',
  },
  no_cross_device: {
    icon: DevicesIcon,
    feature: 'Cross-device sync, end-to-end encrypted',
    explanation: 'Copy on this computer, paste on another. It’s encrypted on this device before it goes to the cloud.',
  },
  cant_search: {
    icon: SearchIcon,
    feature: 'AI semantic search',
    explanation:
      'Search “the address Robin sent” and find it instantly — or type “red hair” to surface photos. No exact match needed; search by meaning.',
  },
  re_copy_duplicates: {
    icon: SnippetIcon,
    feature: 'Snippets & OS-level text expansion',
    explanation: 'Type ;sig and your signature appears anywhere. Stop re-copying the same things over and over.',
  },
  secrets_worry: {
    icon: ShieldIcon,
    feature: 'Sensitive detect + blur',
    explanation:
      'Passwords, 2FA codes & API keys are detected, encrypted, and blurred at rest — and never shared to teams.',
  },
  formatting_breaks: {
    icon: FileTextIcon,
    feature: 'One-click formatters',
    explanation: 'Paste as plain text, match the destination’s style, or strip tracking junk & weird fonts — one tap.',
  },
  want_ai: {
    icon: SparklesIcon,
    feature: 'AI actions on any clip',
    explanation:
      'Summarize, translate, extract, or rewrite anything you copied with hosted AI — no keys, endpoints, or model setup.',
  },
}

/** What is true of a search without the language model. */
const SEARCH_BY_WORDS: Solution = {
  icon: SearchIcon,
  feature: 'Search as you type',
  explanation: 'Any word that you remember brings the clip back — or when it was: “error from Tuesday”.',
}

/** Plays the answers back: the pain that the user named first, and the one feature for it. */
export function PersonalizedPlan({ biggestPain, painDetail }: OnboardingAnswers) {
  const pain = primaryPain(biggestPain)
  const isByMeaning = useSearchByMeaning()
  const solution = pain && (pain === 'cant_search' && !isByMeaning ? SEARCH_BY_WORDS : PAIN_SOLUTION[pain])
  const ownWords = painDetail?.trim()
  return (
    <div className="plan">
      <p className="step-lead" aria-live="polite">
        {pain ? 'You told us your biggest frustration is' : 'A common frustration is'}{' '}
        <strong>“{painLabel(pain)}”</strong>.
      </p>
      {ownWords && (
        <blockquote>
          <span>In your words</span>
          <em>“{ownWords}”</em>
        </blockquote>
      )}
      {solution && (
        <div className="plan-solution">
          <IconBubble icon={solution.icon} small />
          <div>
            <strong>{solution.feature}</strong>
            <span>Built for exactly this</span>
            <p>{solution.explanation}</p>
          </div>
        </div>
      )}
    </div>
  )
}
