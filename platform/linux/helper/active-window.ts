import Gio from 'gi://Gio?version=2.0'
import GLib from 'gi://GLib?version=2.0'
import type { ActiveWindow } from '../../screen.ts'
import { accessibleWindow } from './accessible-window.ts'
import { ask } from './ask-tool.ts'
import { callBus } from './bus.ts'
import { hasLayers } from './layers.ts'
import { isPlasma, isWaylandSession } from './portal.ts'

// Sway

interface SwayNode {
  focused: boolean
  name: string | null
  pid?: number
  app_id?: string | null
  window_properties?: { class?: string }
  nodes: SwayNode[]
  floating_nodes: SwayNode[]
}

function findFocused(node: SwayNode): SwayNode | undefined {
  if (node.focused) return node
  for (const inner of [...node.nodes, ...node.floating_nodes]) {
    const found = findFocused(inner)
    if (found) return found
  }
  return undefined
}

async function askSway(): Promise<ActiveWindow | null> {
  const found = findFocused(JSON.parse(await ask('swaymsg', '-r', '-t', 'get_tree')) as SwayNode)
  // A workspace has the focus while it is empty.
  if (!found?.pid) return null
  return { pid: found.pid, program: found.app_id ?? found.window_properties?.class ?? '', title: found.name ?? '' }
}

// Others with layers, by a tool that many of them work with

async function askWlrctl(): Promise<ActiveWindow | null> {
  const [, program, title = ''] =
    /^([^\n:]+): (.*)/.exec(await ask('wlrctl', 'toplevel', 'list', 'state:focused')) ?? []
  return program ? { pid: null, program, title } : null
}

// Plasma, whose window manager runs a script of ours

const SCRIPT = 'vellumate-active-window'
const FACE = 'com.brennavik.vellumate.ActiveWindow'
const PATH = '/ActiveWindow'

/** For both of the last two versions, which name windows differently. */
const source = (address: string) => `
const known = new Set()
const current = () => workspace.activeWindow ?? workspace.activeClient
const tell = (window) => window && window === current() &&
  callDBus('${address}', '${PATH}', '${FACE}', 'Tell', window.pid, String(window.resourceClass), String(window.caption))
const follow = (window) => {
  if (window && !known.has(window)) {
    known.add(window)
    window.captionChanged.connect(() => tell(window))
  }
  tell(window)
}
const activated = workspace.windowActivated ?? workspace.clientActivated
activated.connect(follow)
follow(current())`

let told: ActiveWindow | null = null
/** Kept here, or it would be collected. */
let listener: Gio.DBusExportedObject | undefined

async function startScript(): Promise<void> {
  const args = ['i', 's', 's'].map((type) => `<arg type="${type}" direction="in"/>`).join('')
  const methods = `<node><interface name="${FACE}"><method name="Tell">${args}</method></interface></node>`
  listener = Gio.DBusExportedObject.wrapJSObject(methods, {
    Tell: (pid: number, program: string, title: string) => void (told = { pid: pid || null, program, title }),
  })
  listener.export(Gio.DBus.session, PATH)
  const file = GLib.build_filenamev([GLib.get_user_runtime_dir(), 'vellumate', `${SCRIPT}.js`])
  GLib.file_set_contents(file, source(Gio.DBus.session.get_unique_name()!))
  const scripting = ['org.kde.KWin', '/Scripting', 'org.kde.kwin.Scripting'] as const
  // One of an earlier run would keep this one out.
  await callBus(scripting, 'unloadScript', new GLib.Variant('(s)', [SCRIPT]))
  await callBus(scripting, 'loadScript', new GLib.Variant('(ss)', [file, SCRIPT]))
  await callBus(scripting, 'start', null)
}

export function watchActiveWindow(): void {
  if (!isPlasma || !hasLayers()) return
  startScript().catch((error: Error) => console.warn(`[desktop] copies have no source: ${error.message}`))
}

/** Under X11 tools see all windows. */
export async function activeWindow(): Promise<ActiveWindow | null> {
  if (!hasLayers()) return isWaylandSession ? accessibleWindow() : null
  if (isPlasma) return told
  return GLib.getenv('SWAYSOCK') ? askSway() : askWlrctl()
}
