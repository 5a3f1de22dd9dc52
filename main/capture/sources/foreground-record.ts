import type { ForegroundSource } from './foreground-source.ts'

export const UNKNOWN_SOURCE: Readonly<ForegroundSource> = {
  appName: null,
  processName: null,
  appPath: null,
  bundleId: null,
  appIcon: null,
  sourceUrl: null,
  windowTitle: null,
}

/** What an unpackaged build calls itself where windows come from Electron. */
export const RUNTIME_PROCESS_NAME = 'Electron'

/** The address of a web page in its normal form; null for everything else that an address bar may show. */
export function sanitizeSourceUrl(raw: string): string | null {
  const text = raw.trim()
  const url = URL.canParse(text) ? new URL(text) : null
  return url && /^https?:$/.test(url.protocol) && url.hostname ? url.href : null
}
