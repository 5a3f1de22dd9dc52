import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import x11, { type Display, type InputDevices, type KeyPresser } from 'x11'
import { until } from '../../test/until.ts'
import { startTestDisplay, type TestDisplay } from '../../test/virtual-display.ts'
import type { Desktop } from '../desktop.ts'
import type { DesktopWindow } from '../windows.ts'
import { answered, X11Keys } from './x11-keys.ts'

/** The parts of a desktop that show notices and tray icons; prints what reaches them. */
const SHELL = `
const { Gio, GLib } = imports.gi
const shell = {
  Notify(app, replaces, icon, title, body) {
    print(JSON.stringify({ title, body }))
    let clicks = 0
    GLib.timeout_add(0, 50, () => {
      notices.emit_signal('ActionInvoked', new GLib.Variant('(us)', [7, 'default']))
      return ++clicks < 100
    })
    return 7
  },
  GetCapabilities: () => ['body-markup', 'actions'],
  RegisterStatusNotifierItemAsync: ([path], call) => {
    print(JSON.stringify([call.get_sender(), path + '/Menu']))
    call.return_value(null)
  },
  ShowItemsAsync: ([items], call) => GLib.timeout_add(0, 1500, () => {
    print(JSON.stringify(items))
    call.return_value(null)
    return false
  }),
  get IsStatusNotifierHostRegistered() { return true },
  get ProtocolVersion() { return 0 },
}
// Kept here, or they would be collected.
const published = []
const publish = (name, path, methods) => {
  const object = Gio.DBusExportedObject.wrapJSObject('<node><interface name="' + name + '">' + methods + '</interface></node>', shell)
  object.export(Gio.DBus.session, path)
  published.push(object)
  return object
}
const text = (name, type, way) => '<arg name="' + name + '" type="' + type + '" direction="' + way + '"/>'
const notices = publish('org.freedesktop.Notifications', '/org/freedesktop/Notifications',
  '<method name="Notify">' + ['s', 'u', 's', 's', 's', 'as', 'a{sv}', 'i'].map((type, i) => text('a' + i, type, 'in')).join('') +
  text('id', 'u', 'out') + '</method><method name="GetCapabilities">' + text('all', 'as', 'out') + '</method>' +
  '<signal name="ActionInvoked"><arg type="u"/><arg type="s"/></signal>')
publish('org.kde.StatusNotifierWatcher', '/StatusNotifierWatcher',
  '<method name="RegisterStatusNotifierItem">' + text('item', 's', 'in') + '</method>' +
  '<property name="IsStatusNotifierHostRegistered" type="b" access="read"/><property name="ProtocolVersion" type="i" access="read"/>' +
  '<signal name="StatusNotifierHostRegistered"/>')
publish('org.freedesktop.FileManager1', '/org/freedesktop/FileManager1',
  '<method name="ShowItems">' + text('items', 'as', 'in') + text('id', 's', 'in') + '</method>')
const names = ['org.freedesktop.Notifications', 'org.kde.StatusNotifierWatcher', 'org.freedesktop.FileManager1']
let owned = 0
const acquired = () => ++owned === names.length && print('ready')
for (const name of names)
  Gio.bus_own_name(Gio.BusType.SESSION, name, 0, null, acquired, null)
new GLib.MainLoop(null, false).run()`

/** Takes the clipboard and never says what it has. */
const SILENT_OWNER = `
imports.gi.versions.Gtk = '3.0'
const { Gdk, GLib, Gtk } = imports.gi
Gtk.init(null)
Gtk.Clipboard.get(Gdk.Atom.intern('CLIPBOARD', false)).set_text('kept to itself', -1)
Gdk.flush()
GLib.usleep(60_000_000)`

/** A window that prints which files are dropped on it. */
const DROP_TARGET = `
imports.gi.versions.Gtk = '3.0'
const { Gtk, Gdk } = imports.gi
Gtk.init(null)
const window = new Gtk.Window({ title: 'Drop here', default_width: 300, default_height: 200 })
window.drag_dest_set(Gtk.DestDefaults.ALL, null, Gdk.DragAction.COPY)
window.drag_dest_add_uri_targets()
window.connect('drag-data-received', (widget, context, x, y, data) => print(JSON.stringify(data.get_uris())))
window.connect('drag-motion', () => print('over'))
window.connect('map-event', () => print('ready'))
window.move(900, 50)
window.show_all()
Gtk.main()`

const PAGE = `<!doctype html><title>Page</title><body style="margin:0">
<b id="card" draggable="true" style="display:block;width:200px;height:100px;background:gold">card</b>
<a id="web" target="_blank" href="https://example.com/page" style="position:absolute;left:300px;top:10px">web</a>
<a id="login" target="_blank" href="https://login.invalid/start" style="position:absolute;left:400px;top:10px">login</a>
<input style="position:absolute;left:0;top:150px">
<script>
  seen = []
  onkeydown = ({ key }) => seen.push(key)
  ondragstart = (event) => { event.preventDefault(); dragged = true }
</script>`

let display: TestDisplay
let desktop: Desktop
let window: DesktopWindow
let server: Server
let shellPrints: string[]
const connected = vi.spyOn(X11Keys, 'open')

beforeAll(async () => {
  display = await startTestDisplay({ bus: true })
  server = createServer((_request, response) => response.setHeader('content-type', 'text/html').end(PAGE))
  await once(server.listen(0, '127.0.0.1'), 'listening')

  desktop = display.createDesktop()
  desktop.media.registerScheme('clip-media')
  await desktop.app.ready()
  desktop.windows.setPageRules({ popupHosts: ['login.invalid'], permissions: [] })
  window = desktop.windows.create('overlay', { bounds: { x: 0, y: 500, width: 600, height: 300 } })
  const loaded = new Promise<void>((resolve) => window.once('page-loaded', resolve))
  void window.loadUrl(`http://localhost:${(server.address() as AddressInfo).port}/`)
  await loaded
  await window.show()
  await until(async () => expect(await display.run('xdotool', 'getactivewindow', 'getwindowname')).toBe('Vellumate'))

  // Programs that start at log-in are often there before the desktop's own parts.
  const shell = display.open('gjs', '-c', SHELL)
  shellPrints = []
  shell.stdout!.on('data', (text: Buffer) => shellPrints.push(...String(text).trim().split('\n')))
  await until(() => expect(shellPrints).toContain('ready'))
})
afterAll(async () => {
  server?.close()
  await display?.stop()
})

const click = (x: number, y: number) =>
  display.run('xdotool', 'mousemove', String(x), String(500 + y), 'click', '1').then(() => {})

it('waits for no program that owns the clipboard and does not answer', async () => {
  const owner = display.open('gjs', '-c', SILENT_OWNER)
  const before = desktop.clipboard.serial
  await until(() => expect(desktop.clipboard.serial).not.toBe(before))
  const reading = desktop.clipboard.snapshot().then(() => 'read')
  expect(await Promise.race([reading, desktop.screen.look().then(() => 'looked')])).toBe('looked')
  await reading
  owner.kill()
})

it('lets the page see the theme, be pictured and follow the pointer', async () => {
  const dark = 'matchMedia("(prefers-color-scheme: dark)").matches'
  for (const theme of ['dark', 'light'] as const) {
    await desktop.screen.setThemeSource(theme)
    await until(async () => expect(await window.evaluate(dark)).toBe(theme === 'dark'))
  }
  expect(
    Buffer.from(await window.capturePage())
      .subarray(1, 4)
      .toString(),
  ).toBe('PNG')

  await display.run('xdotool', 'mousemove', '300', '700', 'mousedown', '1')
  await window.beginMove()
  await display.run('xdotool', 'mousemove', '400', '650')
  await until(() => expect(window.bounds).toEqual({ x: 100, y: 450, width: 600, height: 300 }))
  await display.run('xdotool', 'mouseup', '1')
  await window.setBounds({ x: 0, y: 500, width: 600, height: 300 })
})

it('keeps some keys from the page', async () => {
  const keys: string[] = []
  window.on('key', (accelerator) => keys.push(accelerator))
  await window.consumeKeys(['CommandOrControl+,', 'CommandOrControl+W'])
  for (const key of ['ctrl+comma', 'ctrl+w', 'ctrl+shift+w', 'x']) await display.run('xdotool', 'key', key)
  await until(async () => expect(await window.evaluate('seen.at(-1)')).toBe('x'))
  expect(keys).toEqual(['CommandOrControl+,', 'CommandOrControl+W'])
  expect(await window.evaluate('seen')).toEqual(['Control', 'Control', 'Control', 'Shift', 'W', 'x'])
})

it('opens sign-in pages in a window of their own and no other page', async () => {
  const created: string[] = []
  const refused: string[] = []
  desktop.windows.on('window-created', ({ kind }) => created.push(kind))
  window.on('link-refused', (url) => refused.push(url))
  await click(310, 20)
  await until(() => expect(refused).toEqual(['https://example.com/page']))
  await click(410, 20)
  await until(() => expect(created).toEqual(['popup']))
  const popup = desktop.windows.all.find(({ kind }) => kind === 'popup')!
  expect(await popup.evaluate('typeof vellumate')).toBe('undefined')
  await popup.destroy()

  const elsewhere = ['https://example.com/script', 'https://ann@login.invalid/']
  for (const url of elsewhere) await window.evaluate(`void window.open('${url}')`, true)
  await until(() => expect(refused.slice(1)).toEqual(elsewhere))
  expect(created).toEqual(['popup'])
})

it('serves the media scheme to images and fetch', async () => {
  desktop.media.handleScheme(async ({ url }) =>
    url.endsWith('?n=found')
      ? {
          status: 200,
          headers: { 'content-type': 'text/plain', 'x-content-type-options': 'nosniff' },
          body: { bytes: Buffer.from('icon') },
        }
      : { status: 404 },
  )
  const load = (name: string) =>
    `fetch("clip-media://icon/app?n=${name}").then(async (r) => [r.status, r.headers.get("content-type"), await r.text()])`
  expect(await window.evaluate(load('found'))).toEqual([200, 'text/plain', 'icon'])
  expect(await window.evaluate(load('lost'))).toEqual([404, null, ''])
})

it('saves what a page downloads where the user says, for the user alone', async () => {
  const downloads = join(display.home, 'Downloads')
  mkdirSync(downloads)
  const download = `void Object.assign(document.createElement('a'), {
    download: 'Vellumate Key.txt', href: URL.createObjectURL(new Blob(['secret'])) }).click()`
  for (const key of ['Escape', 'Return']) {
    await window.evaluate(download)
    await until(async () => expect(await display.run('xdotool', 'getactivewindow', 'getwindowname')).toBe('Save File'))
    expect(readdirSync(downloads)).toEqual([])
    await display.run('xdotool', 'key', key)
    await until(async () => expect(await display.run('xdotool', 'getactivewindow', 'getwindowname')).toBe('Vellumate'))
  }
  const path = join(downloads, 'Vellumate Key.txt')
  await until(() => expect(existsSync(path)).toBe(true))
  expect([readFileSync(path, 'utf8'), statSync(path).mode & 0o777]).toEqual(['secret', 0o600])
})

it('drags files into another program', async () => {
  const target = display.open('gjs', '-c', DROP_TARGET)
  const prints: string[] = []
  target.stdout!.on('data', (text: Buffer) => prints.push(...String(text).trim().split('\n')))
  await until(() => expect(prints).toEqual(['ready']))
  const file = join(display.home, 'a file.txt')
  writeFileSync(file, '')
  const ended: DesktopWindow[] = []
  desktop.drag.on('drag-ended', (from) => ended.push(from))

  const move = (x: number, y: number) => display.run('xdotool', 'mousemove', String(x), String(y))
  await move(50, 550)
  await display.run('xdotool', 'mousedown', '1')
  await move(70, 560)
  await move(90, 570)
  await until(async () => expect(await window.evaluate('window.dragged')).toBe(true))
  await desktop.drag.startFileDrag(window, [file])
  let x = 1000
  await until(async () => {
    await move(x++, 150)
    expect(prints).toContain('over')
  })
  await display.run('xdotool', 'mouseup', '1')
  await until(() => expect(ended).toEqual([window]))
  await until(() => expect(prints.at(-1)).toBe(JSON.stringify([`file://${file.replace(' ', '%20')}`])))
})

it('hears keys typed anywhere, once asked to', async () => {
  const typed: string[] = []
  desktop.keyboard.on('keydown', ({ code, character, shift }) => typed.push(`${code}${character}${shift}`))
  expect([await desktop.keyboard.hookAvailable(), await desktop.keyboard.startHook()]).toEqual([true, true])
  await until(async () => {
    await display.run('xdotool', 'key', 'a')
    expect(typed).toContain('30afalse')
  })
  typed.length = 0
  await display.run('xdotool', 'keydown', 'shift')
  expect(await desktop.keyboard.modifiersHeld()).toBe(true)
  await display.run('xdotool', 'key', '1')
  await until(() => expect(typed).toContain('2!true'))
  await display.run('xdotool', 'keyup', 'shift')
  expect(await desktop.keyboard.modifiersHeld()).toBe(false)

  // The listener ends, as when another program takes the keyboard.
  let listener = String(process.pid)
  for (const name of ['vellumate', 'sh', 'xinput']) listener = await display.run('pgrep', '-P', listener, '-x', name)
  process.kill(Number(listener))
  typed.length = 0
  await until(async () => {
    await display.run('xdotool', 'key', 'b')
    expect(typed).toContain('48bfalse')
  })
  // Behind the last of them, for the next test.
  await display.run('xdotool', 'key', 'c')
  await until(() => expect(typed).toContain('46cfalse'))
})

it('holds keys back and passes them on, whatever the program in front, the fingers and the layout do', async () => {
  const typed: string[] = []
  desktop.keyboard.on('keydown', ({ character }) => typed.push(character))
  const field = await display.openTextField()
  await display.run('xdotool', 'type', 'ab')
  await until(() => expect(field.text()).toBe('ab'))
  const held = await desktop.keyboard.hold()
  expect([await desktop.keyboard.countUnseen(), typed]).toEqual([0, ['a', 'b']])
  await display.run('xdotool', 'keydown', 'shift', 'key', 'c', 'keyup', 'shift', 'keydown', 'd', 'keydown', 'shift')
  expect(field.text()).toBe('ab')
  await desktop.clipboard.write({ text: 'pasted ' })
  field.program.kill('SIGSTOP')
  setTimeout(() => field.program.kill('SIGCONT'), 400)
  await desktop.keyboard.pressPaste('Control+V', 1)
  await held?.release()
  await display.run('xdotool', 'keyup', 'd', 'key', 'e', 'keyup', 'shift')
  await until(() => expect(field.text()).toBe('apasted CdE'))

  await display.run('setxkbmap', 'ru')
  await desktop.clipboard.write({ text: 'снова' })
  await desktop.keyboard.pressPaste('Control+V', 3)
  await until(() => expect(field.text()).toBe('apasted снова'))
  await display.run('setxkbmap', 'us')
})

it('keeps keys in order that reach the server while it is told to press others', async () => {
  const { client } = connected.mock.lastCall![0]
  const { majorOpcode } = await answered<KeyPresser>((answer) => client.require('xtest', answer))
  const { press } = X11Keys.prototype
  const fingers: string[] = []
  const pressed = vi.spyOn(X11Keys.prototype, 'press').mockImplementation(function (this: X11Keys, ...codes) {
    const code = { x: 53, y: 29 }[fingers.shift() ?? '']
    for (const event of code ? [2, 3] : []) {
      const request = Buffer.alloc(36)
      request.set([majorOpcode, 2, request.length / 4, 0, event, code!])
      client.seq_num++
      client.pack_stream.put(request)
      client.pack_stream.submit()
    }
    press.apply(this, codes)
  })
  onTestFinished(() => pressed.mockRestore())
  const field = await display.openTextField()
  await desktop.clipboard.write({ text: 'pasted' })
  const held = await desktop.keyboard.hold()
  await display.run('xdotool', 'type', 'abc')
  fingers.push('x', 'y')
  await desktop.keyboard.pressPaste('Control+V')
  fingers.push('none at the mark', 'y')
  await held?.release()
  await until(() => expect(field.text()).toBe('pastedabcxyy'))
})

it('leaves Shift to other tools when the user has held it during a paste', async () => {
  const SHIFT = 50
  const { client } = await answered<Display>((answer) => x11.createClient({}, answer))
  const { majorOpcode } = await answered<KeyPresser>((answer) => client.require('xtest', answer))
  const { firstEvent } = await answered<InputDevices>((answer) => client.require('xinput', answer))
  const keyboard = Number(await display.run('xinput', 'list', '--id-only', 'Xvfb keyboard'))
  // Other tools press keys on a keyboard of the server's own.
  const finger = (event: number) => {
    const request = Buffer.alloc(36)
    request.set([majorOpcode, 2, request.length / 4, 0, firstEvent + event, SHIFT])
    request[35] = keyboard
    client.seq_num++
    client.pack_stream.put(request)
    client.pack_stream.submit()
  }
  const field = await display.openTextField()
  await desktop.clipboard.write({ text: 'pasted' })
  finger(1)
  await until(async () => expect(await desktop.keyboard.modifiersHeld()).toBe(true))
  const held = await desktop.keyboard.hold()
  await desktop.keyboard.pressPaste('Control+V')
  await held?.release()
  expect(await desktop.keyboard.modifiersHeld()).toBe(true)
  finger(2)
  await until(async () => expect(await desktop.keyboard.modifiersHeld()).toBe(false))
  await display.run('xdotool', 'key', 'shift+x')
  await until(() => expect(field.text()).toBe('pastedX'))
  client.terminate()
})

it('shows notices as plain text and hears the click', async () => {
  await until(() => expect(desktop.dialogs.noticesSupported).toBe(true))
  const clicked = new Promise<void>((resolve) => {
    void desktop.dialogs.notify({ title: 'New device', body: '<b>Ann</b> & Bob', onClick: resolve })
  })
  await clicked
  expect(JSON.parse(shellPrints.at(-1)!)).toEqual({ title: 'New device', body: '&lt;b&gt;Ann&lt;/b&gt; &amp; Bob' })
})

it('waits for a file manager that has to start, and opens no second window', async () => {
  await desktop.dialogs.reveal('/home/ann/notes.txt')
  expect(JSON.parse(shellPrints.at(-1)!)).toEqual(['file:///home/ann/notes.txt'])
})

it('shows a tray icon whose menu can be picked from', async () => {
  const picked: string[] = []
  await desktop.menus.createTray(join(display.home, 'missing.png'))
  const menu = [
    { label: 'snake_case & more', accelerator: 'Control+Shift+V', pick: () => picked.push('first') },
    'separator',
  ] as const
  await desktop.menus.setTrayMenu(menu)
  await until(() => expect(shellPrints.at(-1)).toContain('/Menu'))
  const [sender, path] = JSON.parse(shellPrints.at(-1)!) as [string, string]
  const call = (method: string, ...args: string[]) => {
    const place = ['--session', '--dest', sender, '--object-path', path]
    return display.run('gdbus', 'call', ...place, '--method', `com.canonical.dbusmenu.${method}`, '--', ...args)
  }
  const layout = await call('GetLayout', '0', '-1', '[]')
  const [, id] = /\((\d+), \{[^}]*snake/.exec(layout)!
  // In the words of desktops that draw the menu themselves.
  expect(layout).toContain("[['Control', 'Shift', 'v']]")
  await call('Event', id!, 'clicked', '<0>', '0')
  await until(() => expect(picked).toEqual(['first']))
  await desktop.menus.destroyTray()
})

it('holds a shortcut on keyboards of every script, also when the layout changes', async () => {
  const V = '55'
  const pressed: string[] = []
  desktop.shortcuts.on('pressed', (accelerator) => pressed.push(accelerator))
  const press = () =>
    display.run('xdotool', 'keydown', 'ctrl', 'keydown', 'shift', 'key', V, 'keyup', 'shift', 'keyup', 'ctrl')
  await display.run('setxkbmap', 'ru,us')
  expect(await desktop.shortcuts.register('CommandOrControl+Shift+V')).toBe(true)
  for (const layout of ['ru,us', 'us', 'il', 'gr,us', 'ru', 'de']) {
    await display.run('setxkbmap', layout)
    const before = pressed.length
    await until(async () => {
      await press()
      expect(pressed.length).toBeGreaterThan(before)
    })
  }
  // Other programs have the keys back that the shortcut was on.
  await display.run('setxkbmap', 'us', 'dvorak')
  await window.focus()
  await until(async () => {
    await press()
    expect(await window.evaluate('seen.at(-1)')).toBe('K')
  })
  await desktop.shortcuts.unregister(['CommandOrControl+Shift+V'])
  await display.run('setxkbmap', 'us')
})

it('knows whether the user would have to look for a window', async () => {
  await window.setAlwaysOnTop(false)
  await window.show()
  await until(async () => expect(await window.isCovered()).toBe(false))
  const other = display.open('xterm', '-title', 'Above', '-geometry', '80x24+100+450', '-e', 'sleep 60')
  // A search fails when any window goes while it looks.
  const does = (action: string) => until(() => display.run('xdotool', 'search', '--name', '^Above$', action))
  await does('windowactivate')
  await until(async () => expect(await window.isCovered()).toBe(true))
  await does('windowminimize')
  await until(async () => expect(await window.isCovered()).toBe(false))
  other.kill()
})

it('is drawn whole, and see-through, under a compositor', async () => {
  display.open('picom', '--backend', 'xrender', '--config', '/dev/null')
  await window.evaluate('(document.body.style.background = "transparent", 0)')
  await until(async () => expect(await display.shows('#ffd700')).toBe(true))
  // The changed piece must not be all that is left.
  await window.evaluate('(document.querySelector("input").style.background = "#12e4a7", 0)')
  await until(async () => expect(await display.shows('#12e4a7')).toBe(true))
  expect(await display.shows('#ffd700')).toBe(true)
})
