import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { until } from '../../test/until.ts'
import { startTestDisplay, type TestDisplay } from '../../test/virtual-display.ts'
import { hasWaylandDesktop, startWaylandDisplay } from '../../test/wayland-display.ts'
import type { LinuxApp } from './linux-app.ts'

/** GNOME does so: it keeps texts alone, once the clipboard has no owner any more. One that is busy is asked again. */
const TEXT_KEEPER = `
while sleep 0.02; do
  timeout 0.3 xclip -selection clipboard -o -t TARGETS
  [ $? = 1 ] && printf 'text alone' | xclip -selection clipboard
done >/dev/null 2>&1`

/** On a busy machine it takes this long until a program runs. */
const SLOW_GJS = `#!/bin/sh
sleep 1.5
exec ${process.env
  .PATH!.split(':')
  .map((folder) => join(folder, 'gjs'))
  .find(existsSync)} "$@"`

const startWithKeeper = async () => {
  const display = await startTestDisplay()
  writeFileSync(join(display.home, 'gjs'), SLOW_GJS, { mode: 0o755 })
  process.env.PATH = `${display.home}:${process.env.PATH}`
  display.open('sh', '-c', TEXT_KEEPER)
  await until(async () => expect(await display.run('xclip', '-selection', 'clipboard', '-o')).toBe('text alone'))
  return display
}

type Place = [name: string, start: () => Promise<TestDisplay>, paste: readonly string[]]

const places: Place[] = [['X11', startWithKeeper, ['xclip', '-selection', 'clipboard', '-o', '-t']]]
if (hasWaylandDesktop) places.push(['Wayland', startWaylandDisplay, ['wl-paste', '--no-newline', '--type']])

it.each(places)(
  'leaves files on the clipboard as files when the program ends under %s',
  async (_name, start, paste) => {
    const display = await start()
    const desktop = display.createDesktop()
    await desktop.app.ready()
    const list = 'file:///etc/hostname'
    await desktop.clipboard.write({ text: '/etc/hostname', raw: { 'text/uri-list': Buffer.from(list) } })
    ;(desktop.app as LinuxApp).end()
    // Asked in the moment of its end, the program would owe the answer for ever.
    const read = (format: string) => display.run('timeout', '2', ...paste, format).catch(() => '')
    await until(async () => expect(await read('text/uri-list')).toBe(list))
    expect(await read('UTF8_STRING')).toBe('/etc/hostname')
    await display.stop()
  },
)
