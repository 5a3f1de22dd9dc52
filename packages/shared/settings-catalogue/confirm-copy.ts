import type { SettingsPlatform } from '../settings-platforms.ts'
import type { SettingItem } from './setting-item.ts'
import { conditionHolds, type SettingsContext } from './settings-context.ts'

/** What a question says about the case at hand. */
export interface ConfirmValues {
  /** Clips that it is about. */
  count?: number
  date?: Date | string
  /** The name of the text to put in the body's place. */
  variant?: string
  /** The names of the sentences to add, in order. */
  extras?: readonly string[]
}

export interface ConfirmCopy {
  title: string
  body: string
  confirmLabel: string
  cancelLabel: string
  /** A word that the user types before yes can be said. */
  typeToConfirm?: string
}

/** Whether a setting asks before it acts, as things stand. */
export const needsConfirm = ({ confirm, confirmWhen = [] }: SettingItem, context: SettingsContext): boolean =>
  confirm !== undefined && confirmWhen.every((condition) => conditionHolds(condition, context))

export function fillPlaceholders(text: string, { count, date = '' }: ConfirmValues): string {
  const number = count?.toLocaleString() ?? ''
  const values = {
    '{clips}': count === undefined ? 'clips' : `${number} ${count === 1 ? 'clip' : 'clips'}`,
    '{count}': number,
    '{date}': typeof date === 'string' ? date : date.toLocaleDateString(),
  }
  return text.replace(/\{(clips|count|date)\}/g, (placeholder) => values[placeholder as keyof typeof values])
}

/** The words of a setting's question; nothing for a setting that has none. */
export function resolveConfirmCopy(
  { confirmCopy }: SettingItem,
  platform: SettingsPlatform,
  values: ConfirmValues = {},
): ConfirmCopy | undefined {
  if (!confirmCopy) return undefined
  const own = confirmCopy.byPlatform?.[platform]
  const { title, body, confirmLabel, cancelLabel = 'Cancel', typeToConfirm } = { ...confirmCopy, ...own }
  const variants = { ...confirmCopy.variants, ...own?.variants }
  const extras = { ...confirmCopy.extras, ...own?.extras }
  const parts = [variants[values.variant ?? ''] ?? body, ...(values.extras ?? []).map((name) => extras[name])]
  return {
    title: fillPlaceholders(title, values),
    body: fillPlaceholders(parts.filter(Boolean).join(' '), values),
    confirmLabel: fillPlaceholders(confirmLabel, values),
    cancelLabel,
    ...(typeToConfirm && { typeToConfirm }),
  }
}
