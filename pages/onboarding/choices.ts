import {
  ClipboardIcon,
  CodeIcon,
  ContactIcon,
  DevicesIcon,
  FileTextIcon,
  ImageIcon,
  LinkIcon,
  PaletteIcon,
  PaperclipIcon,
  ScissorsIcon,
  SearchIcon,
  ShieldIcon,
  SnippetIcon,
  SparklesIcon,
  type Icon,
} from '../ui/icons.tsx'

/** What a question offers. The ids are stored with the account. */
export interface Choice {
  id: string
  label: string
  icon?: Icon
}

export const COPIES_CHOICES: readonly Choice[] = [
  { id: 'code', label: 'Code', icon: CodeIcon },
  { id: 'links', label: 'Links', icon: LinkIcon },
  { id: 'text', label: 'Text', icon: FileTextIcon },
  { id: 'images', label: 'Images', icon: ImageIcon },
  { id: 'files', label: 'Files', icon: PaperclipIcon },
  { id: 'snippets', label: 'Snippets', icon: ScissorsIcon },
  { id: 'colors', label: 'Color codes', icon: PaletteIcon },
  { id: 'contacts', label: 'Contacts & addresses', icon: ContactIcon },
]

export const PAIN_CHOICES: readonly Choice[] = [
  { id: 'lose_history', label: 'I lose things I copied earlier', icon: ClipboardIcon },
  { id: 'no_cross_device', label: 'No clipboard across my devices', icon: DevicesIcon },
  { id: 'cant_search', label: "I can't search old clips", icon: SearchIcon },
  { id: 're_copy_duplicates', label: 'I re-copy the same things over & over', icon: SnippetIcon },
  { id: 'secrets_worry', label: 'Passwords/secrets sitting in my history', icon: ShieldIcon },
  { id: 'formatting_breaks', label: 'Formatting breaks when I paste', icon: FileTextIcon },
  { id: 'want_ai', label: 'I want to do more with what I copy', icon: SparklesIcon },
]

export const FREQUENCY_CHOICES: readonly Choice[] = [
  { id: 'dozens', label: 'A few dozen times' },
  { id: 'hundreds', label: 'Hundreds of times' },
  { id: 'allday', label: 'All day, every day' },
]

/** Stored as numbers. */
export const DEVICE_CHOICES: readonly Choice[] = [
  { id: '1', label: 'Just this one' },
  { id: '2', label: 'Two' },
  { id: '3', label: 'Three or more' },
]

export const TEAM_CHOICES: readonly Choice[] = [
  { id: 'solo', label: 'Just me' },
  { id: 'small', label: 'A small team' },
  { id: 'whole', label: 'A whole company' },
]

const labelOf = (choices: readonly Choice[], id: string) => choices.find((choice) => choice.id === id)?.label

/** What the user copies, as it reads within a sentence; empty without an answer. */
export const mostlyLabel = (ids: readonly string[] = []) =>
  ids.map((id) => labelOf(COPIES_CHOICES, id)?.toLowerCase() ?? 'clips').join(', ')

export const deviceLabel = (count = 1) =>
  count >= 3 ? 'all your devices' : count === 2 ? 'your two devices' : 'this device'

export const painLabel = (id: string | null) => (id && labelOf(PAIN_CHOICES, id)) || 'losing things you copy'

/** What the user named first. */
export const primaryPain = (ids: readonly string[] = []) => ids[0] ?? null

/** The list without the id, or with it at the end. */
export const toggled = (ids: readonly string[] = [], id: string) =>
  ids.includes(id) ? ids.filter((one) => one !== id) : [...ids, id]
