import type { Tools } from '../../core/processes.ts'
import { RUNTIME_PROCESS_NAME, sanitizeSourceUrl } from './foreground-record.ts'
import type { ForegroundSource } from './foreground-source.ts'

const SAFARI_LIKE = new Set(['Safari', 'Safari Technology Preview'])
const CHROMIUM_LIKE = new Set([
  'Google Chrome',
  'Google Chrome Canary',
  'Google Chrome Beta',
  'Google Chrome Dev',
  'Chromium',
  'Brave Browser',
  'Brave Browser Beta',
  'Brave Browser Nightly',
  'Microsoft Edge',
  'Microsoft Edge Beta',
  'Microsoft Edge Dev',
  'Microsoft Edge Canary',
  'Vivaldi',
  'Opera',
  'Arc',
])
const SAFARI_LIKE_BUNDLES = new Set(['com.apple.Safari', 'com.apple.SafariTechnologyPreview'])
const CHROMIUM_LIKE_BUNDLES = new Set([
  'com.google.Chrome',
  'com.google.Chrome.beta',
  'com.google.Chrome.dev',
  'com.google.Chrome.canary',
  'org.chromium.Chromium',
  'com.brave.Browser',
  'com.brave.Browser.beta',
  'com.brave.Browser.nightly',
  'com.microsoft.edgemac',
  'com.microsoft.edgemac.Beta',
  'com.microsoft.edgemac.Dev',
  'com.microsoft.edgemac.Canary',
  'com.vivaldi.Vivaldi',
  'com.operasoftware.Opera',
  'company.thebrowser.Browser',
])

/** Each field is asked for by itself, so that one refusal does not lose the others. */
const FRONT_APP_SCRIPT = `
set appPath to ""
set bundleId to ""
set windowTitle to ""
tell application "System Events"
  set frontApp to first application process whose frontmost is true
  set appName to name of frontApp
  try
    set appPath to POSIX path of application file of frontApp
  end try
  try
    set bundleId to (bundle identifier of frontApp) as text
    if bundleId is "missing value" then set bundleId to ""
  end try
  try
    set windowTitle to (name of front window of frontApp) as text
    if windowTitle is "missing value" then set windowTitle to ""
  end try
end tell
return appName & "|" & appPath & "|" & bundleId & "|" & windowTitle`

/** The application that an executable belongs to: the innermost bundle around it, else the path itself. */
export const resolveMacAppBundlePath = (exePath: string): string =>
  /^(.*\.app)\/Contents\/MacOS\//.exec(exePath)?.[1] ?? exePath

/** Helpers and unpackaged builds run under names that no user knows: their bundle's name says what they are. */
export function refineMacAppName(name: string, appPath: string): string {
  const bundle = resolveMacAppBundlePath(appPath).replace(/\/$/, '')
  const bundleName = bundle.endsWith('.app') ? bundle.slice(bundle.lastIndexOf('/') + 1, -'.app'.length) : ''
  const isGeneric = name.toLowerCase() === RUNTIME_PROCESS_NAME.toLowerCase() || /\bhelper\b/i.test(name)
  return !name || (bundleName && isGeneric) ? bundleName : name
}

/** Reads "process|path|bundle id|window title"; only the title may hold further bars. */
export function parseMacForegroundOutput(output: string): ForegroundSource {
  const [processName = '', appPath = '', bundleId = '', ...title] = output.trim().split('|')
  return {
    appName: refineMacAppName(processName.trim(), appPath.trim()) || null,
    processName: processName.trim() || null,
    appPath: appPath.trim() || null,
    bundleId: bundleId.trim() || null,
    appIcon: null,
    sourceUrl: null,
    windowTitle: title.join('|').trim() || null,
  }
}

/** The script that asks a browser for its page. Only entries of the tables above ever stand in it. */
export function getBrowserUrlScript(appName: string | null, bundleId: string | null): string | null {
  const PAGE = 'to get URL of front document'
  const TAB = 'to get URL of active tab of front window'
  if (bundleId && SAFARI_LIKE_BUNDLES.has(bundleId)) return `tell application id "${bundleId}" ${PAGE}`
  if (bundleId && CHROMIUM_LIKE_BUNDLES.has(bundleId)) return `tell application id "${bundleId}" ${TAB}`
  if (appName && SAFARI_LIKE.has(appName)) return `tell application "${appName}" ${PAGE}`
  if (appName && CHROMIUM_LIKE.has(appName)) return `tell application "${appName}" ${TAB}`
  return null
}

export async function getMacBrowserTabUrl(
  appName: string | null,
  bundleId: string | null,
  tools: Tools,
): Promise<string | null> {
  const script = getBrowserUrlScript(appName, bundleId)
  if (!script) return null
  return sanitizeSourceUrl((await tools.run('osascript', ['-e', script], { limit: 1500 })).stdout.toString('utf8'))
}

export async function getMacForegroundSource(tools: Tools): Promise<ForegroundSource> {
  const { stdout } = await tools.run('osascript', ['-e', FRONT_APP_SCRIPT], { limit: 1500 })
  const source = parseMacForegroundOutput(stdout.toString('utf8'))
  return { ...source, sourceUrl: await getMacBrowserTabUrl(source.processName, source.bundleId, tools) }
}
