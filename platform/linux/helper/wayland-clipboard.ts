import Gio from 'gi://Gio?version=2.0'
import GLib from 'gi://GLib?version=2.0'
import { tidyUp } from './core.ts'
import { contentLimit, type CopyReader, OWNER_SILENT_MS } from './selection.ts'

Gio._promisify(Gio.Subprocess.prototype, 'communicate_async')
Gio._promisify(Gio.DataInputStream.prototype, 'read_line_async', 'read_line_finish_utf8')

const { STDIN_PIPE, STDOUT_PIPE, STDERR_SILENCE } = Gio.SubprocessFlags

const reading = new Set<Gio.Subprocess>()

async function wlPaste(limit: number, ...args: string[]): Promise<Uint8Array | undefined> {
  const tool = Gio.Subprocess.new(['wl-paste', '--no-newline', ...args], STDOUT_PIPE | STDERR_SILENCE)
  const timer = setTimeout(() => tool.force_exit(), limit)
  reading.add(tool)
  const [output] = (await tool.communicate_async(null, null)) as unknown as [GLib.Bytes | null]
  clearTimeout(timer)
  reading.delete(tool)
  const bytes = output?.toArray()
  tidyUp(bytes?.length ?? 0)
  return tool.get_successful() ? bytes : undefined
}

/**
 * Prints a line for each copy. The contents come along, and are read: an owner that nobody listens to might end for it.
 * The tool goes with the helper, also when that is killed and its end of the input closes.
 */
const WATCH = `wl-paste --watch sh -c "echo; timeout 2 cat >/dev/null" &
exec >/dev/null; read -r end; kill 0`

/** Reads copies of all programs without having the focus, which GTK cannot. */
export class WaylandCopyReader implements CopyReader {
  #watcher: Gio.Subprocess | undefined

  watch(changed: () => void): void {
    this.#watcher = Gio.Subprocess.new(['setsid', 'sh', '-c', WATCH], STDIN_PIPE | STDOUT_PIPE | STDERR_SILENCE)
    void this.#follow(new Gio.DataInputStream({ base_stream: this.#watcher.get_stdout_pipe()! }), changed)
  }

  async #follow(lines: Gio.DataInputStream, changed: () => void): Promise<void> {
    for (;;) {
      const [line] = (await lines.read_line_async(GLib.PRIORITY_DEFAULT, null)) as unknown as [string | null, number]
      if (line === null) return
      for (const tool of reading) tool.force_exit()
      changed()
    }
  }

  async targets(): Promise<string[]> {
    const list = await wlPaste(OWNER_SILENT_MS, '--list-types')
    return list ? new TextDecoder().decode(list).split('\n').filter(Boolean) : []
  }

  read(target: string): Promise<Uint8Array | undefined> {
    return wlPaste(contentLimit(target), '--type', target)
  }
}
