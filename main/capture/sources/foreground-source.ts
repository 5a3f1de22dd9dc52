import { systemTools, type Tools } from '../../core/processes.ts'
import { getLinuxForegroundSource } from './foreground-linux.ts'
import { getMacForegroundSource } from './foreground-mac.ts'
import { getWindowsForegroundSource } from './foreground-windows.ts'
import { RUNTIME_PROCESS_NAME, UNKNOWN_SOURCE } from './foreground-record.ts'
import { withXdotoolSession } from './xdotool-session.ts'

/** The application in front and, for a browser, its page. What is not known is null, never an empty text. */
export interface ForegroundSource {
  appName: string | null
  /** As the system reports it. */
  processName: string | null
  /** The bundle on macOS, elsewhere the executable. */
  appPath: string | null
  /** macOS only. */
  bundleId: string | null
  /** Always null: icons are made when a card asks for one. */
  appIcon: null
  sourceUrl: string | null
  windowTitle: string | null
}

/** By what this application knows itself in front. */
interface OwnApp {
  name: string
  execPath: string
}

const askingTools: Tools = { ...systemTools, run: withXdotoolSession(systemTools.run) }

const OWN_BUNDLE_ID = 'com.brennavik.vellumate'
/** A burst of copies asks the system once. */
const CACHE_TTL = 800

let cached: { source: ForegroundSource; at: number } | null = null
let lastExternalSource: ForegroundSource | null = null

function readForegroundSource(tools: Tools): Promise<ForegroundSource> | ForegroundSource {
  if (tools.platform === 'darwin') return getMacForegroundSource(tools)
  if (tools.platform === 'win32') return getWindowsForegroundSource(tools)
  if (tools.platform === 'linux') return getLinuxForegroundSource(tools)
  return { ...UNKNOWN_SOURCE }
}

/** Where the user works at this moment. Never rejects. */
export async function getForegroundSourceAsync(
  self: OwnApp = { name: 'Vellumate', execPath: process.execPath },
  tools: Tools = askingTools,
): Promise<ForegroundSource> {
  const asked = Date.now()
  // A clock set back must not keep an old answer alive.
  if (cached && asked >= cached.at && asked - cached.at < CACHE_TTL) return cached.source
  const source = await readForegroundSource(tools)
  cached = { source, at: asked }
  if (source.appName && !isOwnAppSource(source, self)) lastExternalSource = source
  return source
}

/**
 * Where a copy was made just now. Within the time of the cache a user goes to another window and copies there, which
 * would count as a copy from the first. On Linux asking each time takes a few milliseconds, elsewhere far longer.
 */
export function getSourceOfCopy(): Promise<ForegroundSource> {
  if (askingTools.platform === 'linux') cached = null
  return getForegroundSourceAsync()
}

/** Where the user worked last outside this application. */
export const getLastExternalSource = (): ForegroundSource | null => lastExternalSource

export function isOwnAppSource(
  info: Pick<ForegroundSource, 'appName' | 'bundleId' | 'appPath'>,
  self: OwnApp,
): boolean {
  const name = info.appName?.trim().toLowerCase()
  if (name && (name === self.name.toLowerCase() || name === RUNTIME_PROCESS_NAME.toLowerCase())) return true
  if (info.bundleId === OWN_BUNDLE_ID) return true
  if (!info.appPath || !self.execPath) return false
  const bundle = self.execPath.replace(/\/Contents\/MacOS\/[^/]+$/, '')
  return info.appPath === self.execPath || info.appPath === bundle
}
