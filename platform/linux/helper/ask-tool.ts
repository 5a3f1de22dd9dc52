import Gio from 'gi://Gio?version=2.0'
import type GLib from 'gi://GLib?version=2.0'

Gio._promisify(Gio.Subprocess.prototype, 'communicate_async')

const ANSWER_MS = 1000

/** Returns what a tool of the system prints within a second. */
export async function ask(...command: string[]): Promise<string> {
  const { STDOUT_PIPE, STDERR_SILENCE } = Gio.SubprocessFlags
  const tool = Gio.Subprocess.new(command, STDOUT_PIPE | STDERR_SILENCE)
  const timer = setTimeout(() => tool.force_exit(), ANSWER_MS)
  const [output] = (await tool.communicate_async(null, null)) as unknown as [GLib.Bytes | null]
  clearTimeout(timer)
  return new TextDecoder().decode(output?.toArray())
}
