import type { CapturedClip } from '../../packages/shared/clip.ts'
import { isMarkedByPasswordManager, PASSWORD_MANAGER_APPS } from '../../packages/shared/sensitive-content.ts'
import {
  DEFAULT_CAPTURE_RULES,
  shouldIgnoreWebsiteCapture,
  type CaptureRules,
} from '../../packages/shared/website-rules.ts'
import type { ForegroundSource } from './sources/foreground-source.ts'

/** Copies that the user wants to keep out of the library. */
export interface IgnoreSettings extends CaptureRules {
  /** Parts of application names, in any case. */
  apps: readonly string[]
  /** Extensions, with or without a dot. */
  fileTypes: readonly string[]
  /** Parts of clipboard format names. */
  formats: readonly string[]
  passwordManagers: boolean
}

export const DEFAULT_IGNORE_SETTINGS: IgnoreSettings = {
  apps: [],
  fileTypes: [],
  formats: [],
  passwordManagers: true,
  ...DEFAULT_CAPTURE_RULES,
}

/** A blank entry would be a part of every name. */
const entries = (list: readonly string[]): string[] => list.flatMap((entry) => entry.trim().toLowerCase() || [])

type Application = Pick<ForegroundSource, 'appName' | 'processName'>

function isOneOf({ appName, processName }: Application, parts: readonly string[]): boolean {
  const names = entries([appName ?? '', processName ?? ''])
  return entries(parts).some((part) => names.some((name) => name.includes(part)))
}

/** By its mark, too: its window may be hidden before anybody can ask whose it was. */
const isPasswordManager = (source: Application, formats: readonly string[]): boolean =>
  isMarkedByPasswordManager(formats) || isOneOf(source, PASSWORD_MANAGER_APPS)

export function shouldIgnoreCopy(
  rules: IgnoreSettings,
  source: Application & Pick<ForegroundSource, 'sourceUrl'>,
  clip: Pick<CapturedClip, 'type' | 'metadata'>,
  formats: readonly string[],
): boolean {
  if (isOneOf(source, rules.apps) || (rules.passwordManagers && isPasswordManager(source, formats))) return true

  const endings = entries(rules.fileTypes).map((type) => `.${type.replace(/^\./, '')}`)
  const paths = clip.type === 'file' ? entries(clip.metadata.paths ?? []) : []
  if (paths.some((path) => endings.some((ending) => path.endsWith(ending)))) return true

  const formatNames = entries(rules.formats)
  if (entries(formats).some((format) => formatNames.some((name) => format.includes(name)))) return true
  return Boolean(source.sourceUrl && shouldIgnoreWebsiteCapture(source.sourceUrl, rules))
}
