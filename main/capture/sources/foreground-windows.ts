import type { Tools } from '../../core/processes.ts'
import { sanitizeSourceUrl, UNKNOWN_SOURCE } from './foreground-record.ts'
import type { ForegroundSource } from './foreground-source.ts'

const WIN_BROWSER_PROCS = new Set(['msedge', 'chrome', 'brave', 'vivaldi', 'opera', 'arc'])

/** Descriptions that Windows gives to its own hosts, not to what runs in them. */
const HOST_DESCRIPTION = /platform binary|platform se binary|host process|runtime broker|application frame host/i

const FRONT_WINDOW_SCRIPT = `
[Console]::OutputEncoding = [System.Text.Encoding]::UTF8
Add-Type -Namespace Vellumate -Name Front -MemberDefinition '
[DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
[DllImport("user32.dll")] public static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);
[DllImport("user32.dll", CharSet = CharSet.Unicode)]
public static extern int GetWindowText(IntPtr window, System.Text.StringBuilder text, int length);'
$window = [Vellumate.Front]::GetForegroundWindow()
$id = [uint32]0
[void][Vellumate.Front]::GetWindowThreadProcessId($window, [ref]$id)
$process = Get-Process -Id $id -ErrorAction SilentlyContinue
if ($process) {
  $title = New-Object System.Text.StringBuilder 512
  [void][Vellumate.Front]::GetWindowText($window, $title, 512)
  $description = ''
  try { $description = $process.MainModule.FileVersionInfo.FileDescription } catch {}
  $process.ProcessName, $process.Path, $description, $title.ToString().Trim() -join '|'
}`

/** Prints what the first edit field of the window in front holds: in a browser the address bar. */
const ADDRESS_BAR_SCRIPT = `
[Console]::OutputEncoding = [System.Text.Encoding]::UTF8
Add-Type -AssemblyName UIAutomationClient, UIAutomationTypes
Add-Type -Namespace Vellumate -Name Front -MemberDefinition '
[DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();'
try {
  $element = [System.Windows.Automation.AutomationElement]
  $window = $element::FromHandle([Vellumate.Front]::GetForegroundWindow())
  $isEdit = New-Object System.Windows.Automation.PropertyCondition(
    $element::ControlTypeProperty, [System.Windows.Automation.ControlType]::Edit)
  $bar = $window.FindFirst([System.Windows.Automation.TreeScope]::Descendants, $isEdit)
  $bar.GetCurrentPropertyValue([System.Windows.Automation.ValuePattern]::ValueProperty)
} catch {}`

async function powershell(script: string, limit: number, tools: Tools): Promise<string> {
  const args = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', script]
  return (await tools.run('powershell.exe', args, { limit })).stdout.toString('utf8').trim()
}

/** Reads "process|path|description|window title"; only the title may hold further bars. */
export function parseWindowsForegroundOutput(output: string): ForegroundSource {
  const [process = '', path = '', description = '', ...title] = output.trim().split('|')
  const processName = process.trim() || null
  const product = HOST_DESCRIPTION.test(description) ? '' : description.trim()
  return {
    appName: product || processName,
    processName,
    appPath: path.trim() || null,
    bundleId: null,
    appIcon: null,
    sourceUrl: null,
    windowTitle: title.join('|').trim() || null,
  }
}

export const isWindowsBrowserProc = (processName: string | null): boolean =>
  WIN_BROWSER_PROCS.has(processName?.toLowerCase() ?? '')

export async function getWindowsBrowserTabUrl(processName: string | null, tools: Tools): Promise<string | null> {
  return isWindowsBrowserProc(processName) ? sanitizeSourceUrl(await powershell(ADDRESS_BAR_SCRIPT, 1500, tools)) : null
}

export async function getWindowsForegroundSource(tools: Tools): Promise<ForegroundSource> {
  const output = await powershell(FRONT_WINDOW_SCRIPT, 2000, tools)
  if (!output) return { ...UNKNOWN_SOURCE }
  const source = parseWindowsForegroundOutput(output)
  return { ...source, sourceUrl: await getWindowsBrowserTabUrl(source.processName, tools) }
}
