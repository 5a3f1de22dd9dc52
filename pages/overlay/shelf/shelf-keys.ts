import { pressedLetter } from '../../ui/pressed-letter.ts'

/** The parts of a key press that decide what it does. */
export interface ShelfKey {
  key: string
  code: string
  ctrlKey: boolean
  metaKey: boolean
  altKey: boolean
  shiftKey: boolean
  /** The key is held down. */
  repeat: boolean
}

interface ShelfKeyContext {
  /** The press comes from the search field. */
  inSearch: boolean
  isVertical: boolean
}

export type MovingAction = { do: 'move'; by: number } | { do: 'go'; to: 'first' | 'last' }

export type ShelfAction =
  | MovingAction
  | { do: 'back-out' | 'menu' | 'preview' | 'find' | 'enter' | 'enter-plain' | 'ask-ai' }
  | { do: 'copy' | 'copy-plain' | 'delete' | 'undo-delete' | 'duplicate' | 'toggle-pin' | 'toggle-favorite' }
  /** A letter typed on the shelf begins a search. */
  | { do: 'type' }

const PAGE_STEP = { horizontal: 4, vertical: 6 }

/** Keys that show a sensitive card's content once the selection rests on it. */
export const MOVING_KEYS: ReadonlySet<string> = new Set([
  'ArrowLeft',
  'ArrowRight',
  'ArrowUp',
  'ArrowDown',
  'Home',
  'End',
  'PageUp',
  'PageDown',
])

/** What a key does on the shelf; null leaves it to whatever has the focus. */
export function shelfActionOf(press: ShelfKey, { inSearch, isVertical }: ShelfKeyContext): ShelfAction | null {
  const { key, ctrlKey, metaKey, altKey, shiftKey, repeat } = press
  const mod = ctrlKey || metaKey
  const letter = pressedLetter(press)
  const page = isVertical ? PAGE_STEP.vertical : PAGE_STEP.horizontal

  switch (key) {
    case 'Escape':
      return { do: 'back-out' }
    case ' ':
      return inSearch || mod || altKey ? null : { do: 'preview' }
    case 'ArrowRight':
    case 'ArrowDown':
      return { do: 'move', by: 1 }
    case 'ArrowLeft':
    case 'ArrowUp':
      return { do: 'move', by: -1 }
    case 'Home':
      return { do: 'go', to: 'first' }
    case 'End':
      return { do: 'go', to: 'last' }
    case 'PageDown':
      return { do: 'move', by: page }
    case 'PageUp':
      return { do: 'move', by: -page }
  }
  if (mod && !shiftKey && letter === 'f') return { do: 'find' }
  // A key held down must not paste, copy or delete again and again.
  if (repeat) return null
  if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) return { do: 'menu' }
  if (key === 'Enter') {
    if (mod && !shiftKey && inSearch) return { do: 'ask-ai' }
    return { do: shiftKey && !inSearch ? 'enter-plain' : 'enter' }
  }
  if (mod && letter === 'c' && !inSearch) return { do: shiftKey ? 'copy-plain' : 'copy' }
  if ((key === 'Delete' || (key === 'Backspace' && mod)) && !inSearch) return { do: 'delete' }
  if (mod && !shiftKey && !altKey && letter === 'z' && !inSearch) return { do: 'undo-delete' }
  if (ctrlKey && !metaKey && !altKey && !shiftKey) {
    if (letter === 'd') return { do: 'duplicate' }
    if (letter === 'p') return { do: 'toggle-pin' }
    if (letter === 's') return { do: 'toggle-favorite' }
  }
  return key.length === 1 && !mod && !altKey && !inSearch ? { do: 'type' } : null
}
