import { spawn } from 'node:child_process'
import { chownSync, existsSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { startTestDisplay, type TestDisplay } from './virtual-display.ts'

interface WaylandDisplay extends TestDisplay {
  /** Presses keys as the keyboard does. */
  press(...keys: string[]): Promise<void>
  /** The title of the window with the keyboard; empty for windows laid over all others. */
  frontTitle(): Promise<string>
}

interface Node {
  focused: boolean
  name: string | null
  nodes: Node[]
  floating_nodes: Node[]
}

const findFocused = (node: Node): Node | undefined =>
  node.focused ? node : [...node.nodes, ...node.floating_nodes].map(findFocused).find(Boolean)

const CONFIGURATION = `
output * resolution 1440x900
exec sh -c 'echo "$WAYLAND_DISPLAY $DISPLAY $SWAYSOCK" > answer.new && mv answer.new answer'`

/** Sway does not run as root, which machines that only run tests often are. */
const NOBODY = 65534

/** Whether this machine has the Wayland desktop for tests. */
export const hasWaylandDesktop = ['sway', 'wl-copy', 'wtype'].every((tool) => existsSync(`/usr/bin/${tool}`))

/** A Wayland desktop in a window of the virtual display, from which it gets its keyboard. */
export async function startWaylandDisplay(): Promise<WaylandDisplay> {
  const outer = await startTestDisplay()
  const screen = process.env.DISPLAY!
  // A short name: the path of a socket in here may have 107 characters.
  const folder = mkdtempSync(join(tmpdir(), 'sway-'))
  const answer = join(folder, 'answer')
  writeFileSync(join(folder, 'configuration'), CONFIGURATION)
  const isRoot = process.getuid!() === 0
  if (isRoot) chownSync(folder, NOBODY, NOBODY)
  const sway = spawn('sway', ['-c', 'configuration'], {
    env: { ...process.env, XDG_RUNTIME_DIR: folder, HOME: folder, WLR_BACKENDS: 'x11', WLR_RENDERER: 'pixman' },
    cwd: folder,
    stdio: 'ignore',
    ...(isRoot && { uid: NOBODY, gid: NOBODY }),
  })
  outer.endAtStop(() => {
    sway.kill()
    rmSync(folder, { recursive: true, force: true })
  })
  while (!existsSync(answer)) {
    if (sway.exitCode !== null) throw new Error('The Wayland desktop did not start')
    await wait(20)
  }
  const [wayland, server, socket] = readFileSync(answer, 'utf8').trim().split(' ')
  // Pages of ordinary users are shut in, and find the desktop only where desktops usually are.
  symlinkSync(join(folder, wayland!), join(process.env.XDG_RUNTIME_DIR!, wayland!))
  Object.assign(process.env, { WAYLAND_DISPLAY: wayland, DISPLAY: server, SWAYSOCK: socket })
  return {
    ...outer,
    press: async (...keys) => void (await outer.run('env', `DISPLAY=${screen}`, 'xdotool', 'key', ...keys)),
    async frontTitle() {
      const tree = JSON.parse(await outer.run('swaymsg', '-r', '-t', 'get_tree')) as Node
      return findFocused(tree)?.name ?? ''
    },
  }
}
