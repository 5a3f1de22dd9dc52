import { useEffect, type RefObject } from 'react'
import { useAppStore } from '../../store/app-store.ts'
import { useSearchByMeaning } from '../../ui/search-by-meaning.ts'
import { SEARCH_LABEL } from '../../ui/shortcut-labels.ts'

const STATIC_PLACEHOLDER = `Search or describe what you want… (${SEARCH_LABEL})`
const COMPACT_PLACEHOLDER = `Search (${SEARCH_LABEL})`

/** Each with what finds such clips, where their words alone do not. */
const EXAMPLES = [
  { text: 'red hair', needs: 'captions' },
  { text: 'screenshot of an invoice', needs: 'captions' },
  { text: 'the address Maya sent', needs: 'meaning' },
  { text: 'recipe with garlic', needs: 'meaning' },
  { text: 'error from Tuesday', needs: 'words' },
  { text: 'logo with a blue circle', needs: 'captions' },
] as const

/** The examples that a search can answer now. */
export const examplesFor = (has: { meaning: boolean; captions: boolean }): string[] =>
  EXAMPLES.flatMap(({ text, needs }) => (needs === 'words' || has[needs] ? text : []))

const TYPE_MS = 70
const HOLD_MS = 1500
const ERASE_START_MS = 80
const ERASE_MS = 32
const GAP_MS = 500
const TYPE_START_MS = 40
const MAX_CYCLES = 2

/** The texts that the placeholder goes through, each with the pause before it; null is the text at rest. */
export function* placeholderFrames(examples: readonly string[]): Generator<{ after: number; typed: string | null }> {
  let after = GAP_MS
  for (let cycle = 0; cycle < MAX_CYCLES; cycle++) {
    for (const example of examples) {
      after += TYPE_START_MS
      for (let length = 1; length <= example.length; length++) {
        yield { after, typed: example.slice(0, length) }
        after = TYPE_MS
      }
      after = HOLD_MS + ERASE_START_MS
      for (let length = example.length - 1; length > 0; length--) {
        yield { after, typed: example.slice(0, length) }
        after = ERASE_MS
      }
      after = ERASE_MS + GAP_MS
    }
  }
  yield { after: ERASE_MS, typed: null }
}

/**
 * Types example searches into the placeholder while the field is empty and unfocused. It writes to the field directly:
 * a letter every few milliseconds is nothing to redraw a component for.
 */
export function useTypewriterPlaceholder(
  field: RefObject<HTMLInputElement | null>,
  focused: boolean,
  hasValue: boolean,
  compact: boolean,
) {
  const meaning = useSearchByMeaning()
  const captions = useAppStore(({ settings }) => Boolean(settings?.aiEnabled && settings.aiImageCaptions))
  useEffect(() => {
    const input = field.current
    if (!input) return
    const atRest = compact ? COMPACT_PLACEHOLDER : STATIC_PLACEHOLDER
    const show = (text: string) => input.setAttribute('placeholder', text)
    show(atRest)
    if (focused || hasValue || matchMedia('(prefers-reduced-motion: reduce)').matches) return

    const frames = placeholderFrames(examplesFor({ meaning, captions }))
    let timer: ReturnType<typeof setTimeout> | undefined
    const next = () => {
      const frame = frames.next()
      if (frame.done) return
      const { after, typed } = frame.value
      timer = setTimeout(() => {
        if (typed === null) show(atRest)
        else show(compact ? `e.g. “${typed}”` : `Search or describe — e.g. “${typed}”`)
        next()
      }, after)
    }
    next()
    return () => clearTimeout(timer)
  }, [field, focused, hasValue, compact, meaning, captions])
}
