import type { ChildProcess } from 'node:child_process'
import { setTimeout } from 'node:timers/promises'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { until } from '../../test/until.ts'
import { startTestDisplay, type TestDisplay } from '../../test/virtual-display.ts'
import type { Desktop } from '../desktop.ts'
import type { LinuxApp } from './linux-app.ts'

/** Longer than the program's start waits for the colour scheme. */
const LATE_MS = 1500

/**
 * What Plasma's portals do: keys are kept from session to session, and the question whether keys may be pressed waits for
 * the user, who is a call of "Answer" here. Prints what is asked of it.
 */
const PORTALS = `
const { Gio, GLib } = imports.gi
const PATH = '/org/freedesktop/portal/desktop'
const kept = new Map(['CommandOrControl+Shift+V', 'Control+Shift+Enter', 'Control+Shift+9'].map((name) => [name, 'keys']))
const waiting = []
const tell = (name, ...args) => print(JSON.stringify([name, ...args]))
const published = []
const publish = (face, path, object, members) => {
  const one = Gio.DBusExportedObject.wrapJSObject('<node><interface name="' + face + '">' + members + '</interface></node>', object)
  one.export(Gio.DBus.session, path)
  published.push(one)
}
const method = (name, types, answer = '') => '<method name="' + name + '">' +
  types.map((type, at) => '<arg type="' + type + '" name="a' + at + '" direction="in"/>').join('') +
  (answer && '<arg type="' + answer + '" name="answer" direction="out"/>') + '</method>'
const version = '<property name="version" type="u" access="read"/>'
const requestOf = (call, options) => PATH + '/request/' + call.get_sender().slice(1).replaceAll('.', '_') + '/' +
  options.handle_token.deepUnpack()
const respond = (call, options, results = {}) => {
  const request = requestOf(call, options)
  call.return_value(new GLib.Variant('(o)', [request]))
  answer(request, results)
}
const answer = (request, results) => Gio.DBus.session.emit_signal(null, request, 'org.freedesktop.portal.Request', 'Response',
  new GLib.Variant('(ua{sv})', [0, results]))
const open = (args, call) => {
  const session = PATH + '/session/' + args[0].session_handle_token.deepUnpack()
  respond(call, args[0], { session_handle: new GLib.Variant('s', session) })
}
publish('org.freedesktop.portal.GlobalShortcuts', PATH, {
  version: 1,
  CreateSessionAsync: open,
  ListShortcutsAsync: ([session, options], call) => respond(call, options,
    { shortcuts: new GLib.Variant('a(sa{sv})', [...kept.keys()].map((name) => [name, {}])) }),
  BindShortcutsAsync([session, shortcuts, parent, options], call) {
    tell('bind', ...shortcuts.map(([name]) => name))
    for (const [name] of shortcuts) kept.set(name, 'keys')
    respond(call, options)
  },
}, version + method('CreateSession', ['a{sv}'], 'o') + method('ListShortcuts', ['o', 'a{sv}'], 'o') +
  method('BindShortcuts', ['o', 'a(sa{sv})', 's', 'a{sv}'], 'o'))
publish('org.freedesktop.portal.RemoteDesktop', PATH, {
  version: 1,
  CreateSessionAsync: open,
  SelectDevicesAsync: ([session, options], call) => respond(call, options),
  StartAsync([session, parent, options], call) {
    const request = requestOf(call, options)
    call.return_value(new GLib.Variant('(o)', [request]))
    waiting.push(() => answer(request, { restore_token: new GLib.Variant('s', 'kept') }))
    tell('ask')
  },
  NotifyKeyboardKeycode(session, options, code, state) {
    if (!state) return
    tell('press', code)
    if (areModifiersHeld && code === 47) signal('Activated', 5000), signal('Deactivated', 5005)
  },
}, version + method('CreateSession', ['a{sv}'], 'o') + method('SelectDevices', ['o', 'a{sv}'], 'o') +
  method('Start', ['o', 's', 'a{sv}'], 'o') + method('NotifyKeyboardKeycode', ['o', 'a{sv}', 'i', 'u']))
const signal = (name, time) => Gio.DBus.session.emit_signal(null, PATH, 'org.freedesktop.portal.GlobalShortcuts', name,
  new GLib.Variant('(osta{sv})', [PATH + '/session/vellumate_shortcuts', 'CommandOrControl+Shift+V', time, {}]))
let areModifiersHeld = false
publish('test.User', PATH, {
  HoldModifiers: () => void (areModifiersHeld = true),
  Answer: () => waiting.splice(0).forEach((say) => say()),
  PressKey: () => signal('Activated', 100),
  HoldKey() {
    for (const time of [1000, 1501, 1534, 1567]) signal('Activated', time)
    signal('Deactivated', 1580)
  },
}, method('HoldModifiers', []) + method('Answer', []) + method('PressKey', []) + method('HoldKey', []))
publish('org.freedesktop.portal.Settings', PATH, {
  ReadAsync: (which, call) => GLib.timeout_add(0, ${LATE_MS}, () => {
    call.return_value(new GLib.Variant('(v)', [new GLib.Variant('v', new GLib.Variant('u', 1))]))
  }),
}, method('Read', ['s', 's'], 'v'))
publish('org.freedesktop.host.portal.Registry', PATH, { Register() {} }, method('Register', ['s', 'a{sv}']))
const ANOTHER_PROGRAMS = 0x04000040
publish('org.kde.KGlobalAccel', '/kglobalaccel', {
  allComponents: () => ['/component/ours'],
  doRegister() {},
  setShortcutKeys([, name], [[[key]]]) {
    if (key === ANOTHER_PROGRAMS) return []
    tell('take', name, key)
    if (name !== 'Alt+F2') kept.set(name, 'keys')
    return [[[key, 0, 0, 0]]]
  },
  globalShortcutAvailable: ([[key]]) => key !== ANOTHER_PROGRAMS,
  unregister(component, name) {
    tell('release', component, name)
    kept.delete(name)
    return true
  },
}, method('allComponents', [], 'ao') + method('unregister', ['s', 's'], 'b') + method('doRegister', ['as']) +
  method('setShortcutKeys', ['as', 'a(ai)', 'u'], 'a(ai)') + method('globalShortcutAvailable', ['(ai)', 's'], 'b'))
publish('org.kde.kglobalaccel.Component', '/component/ours', {
  uniqueName: 'ours',
  shortcutNames: () => [...kept.keys()],
}, '<property name="uniqueName" type="s" access="read"/>' + method('shortcutNames', [], 'as'))
const accessible = (path, object) => publish('org.a11y.atspi.Accessible', path, object,
  '<property name="Name" type="s" access="read"/>' + method('GetChildren', [], 'a(so)') + method('GetState', [], 'au'))
const child = (path) => ({ GetChildren: () => [[Gio.DBus.session.get_unique_name(), path]] })
accessible('/org/a11y/atspi/accessible/root', child('/program'))
accessible('/program', { ...child('/window'), Name: 'org.gnome.Terminal' })
accessible('/window', { Name: 'A window', GetState: () => [2, 0] })
publish('org.a11y.atspi.DeviceEventController', '/org/a11y/atspi/registry/deviceeventcontroller', {
  NotifyListenersAsync: ([isUp, key, code, modifiers, time, text]) => void (isUp || tell('typed', text)),
}, method('NotifyListenersAsync', ['(uinnisb)']))
publish('org.a11y.Status', '/org/a11y/bus', { IsEnabled: true }, '<property name="IsEnabled" type="b" access="read"/>')
publish('org.a11y.Bus', '/org/a11y/bus', { GetAddress: () => GLib.getenv('DBUS_SESSION_BUS_ADDRESS') }, method('GetAddress', [], 's'))
const names = ['org.freedesktop.portal.Desktop', 'org.kde.kglobalaccel', 'org.a11y.Bus', 'org.a11y.atspi.Registry']
let owned = 0
for (const name of names)
  Gio.bus_own_name(Gio.BusType.SESSION, name, 0, null, () => ++owned === names.length && tell('ready'), null)
new GLib.MainLoop(null, false).run()`

/** Longer than a desktop takes that asks nobody. */
const ASKED_MS = 1200
const PORTAL = 'org.freedesktop.portal.Desktop'

let display: TestDisplay
let portals: ChildProcess
let desktop: Desktop
const told: unknown[][] = []

beforeAll(async () => {
  display = await startTestDisplay({ bus: true })
  portals = display.open('gjs', '-c', PORTALS)
  portals.stdout!.on('data', (text: Buffer) => {
    for (const line of String(text).trim().split('\n')) told.push(JSON.parse(line) as unknown[])
  })
  await until(() => expect(told).toEqual([['ready']]))
  // Nobody listens there, so that windows go to the X server, as under GNOME.
  Object.assign(process.env, { WAYLAND_DISPLAY: 'none', XDG_CURRENT_DESKTOP: 'KDE' })
  desktop = display.createDesktop()
  await desktop.app.ready()
  told.length = 0
})
afterAll(() => display?.stop())

it('follows the dark desktop also when the portals tell of it only after the start', async () => {
  await until(() => expect(desktop.screen.prefersDark).toBe(true))
})

it('takes keys at Plasma without a question, if no other program has them, and gives back those not used any more', async () => {
  const { shortcuts } = desktop
  expect(await shortcuts.register('CommandOrControl+Shift+V', 'Show the clipboard history')).toBe(true)
  expect(await shortcuts.register('Control+Shift+Enter', 'Paste the next clip')).toBe(true)
  expect(await shortcuts.register('Control+Shift+2', 'Paste clip 2')).toBe(false)
  shortcuts.settle(true)
  await until(() =>
    expect(told).toEqual([
      ['take', 'CommandOrControl+Shift+V', 0x06000056],
      ['take', 'Control+Shift+Enter', 0x07000004],
      ['release', 'ours', 'Control+Shift+9'],
    ]),
  )
})

it('asks for keys that the desktop does not know only when it may', async () => {
  const { shortcuts } = desktop
  told.length = 0
  await shortcuts.register('Alt+F2', 'Paste clip 2')
  shortcuts.settle(false)
  const taken = [['take', 'Alt+F2', 0x09000031]]
  await until(() => expect(told).toEqual(taken))
  await setTimeout(300)
  expect(told).toEqual(taken)
  shortcuts.settle(true)
  await until(() => expect(told[1]).toEqual(['bind', 'CommandOrControl+Shift+V', 'Control+Shift+Enter', 'Alt+F2']))
})

/** What the user does at the desktop. */
const user = (does: 'Answer' | 'PressKey' | 'HoldKey' | 'HoldModifiers') =>
  display.run('gdbus', 'call', '-e', '-d', PORTAL, '-o', '/org/freedesktop/portal/desktop', '-m', `test.User.${does}`)

it('knows the window in front by what programs tell screen readers, where the desktop tells nobody', async () => {
  const { screen } = desktop
  expect(await screen.activeWindow()).toMatchObject({ program: 'org.gnome.Terminal', title: 'A window' })
})

it('hears a key that is held down once, although GNOME repeats it', async () => {
  let times = 0
  desktop.shortcuts.on('pressed', () => times++)
  for (const expected of [1, 2]) {
    await user('HoldKey')
    await until(() => expect(times).toBe(expected))
    await setTimeout(300)
    expect(times).toBe(expected)
  }
})

it('lets the key of a shortcut be typed at once, although the desktop did not tell that it went up', async () => {
  await user('PressKey')
  await setTimeout(300)
  const window = desktop.windows.create('overlay', { bounds: desktop.screen.lastLook.primary.workArea })
  const loaded = new Promise<void>((resolve) => window.once('page-loaded', resolve))
  void window.loadUrl('data:text/html,<input autofocus>')
  await loaded
  await window.show()
  await until(async () => expect(await window.evaluate('document.hasFocus()')).toBe(true))
  await display.run('xdotool', 'keydown', 'v', 'key', 'e', 'keyup', 'v')
  const typed = () => window.evaluate('document.querySelector("input").value')
  await until(async () => expect(await typed()).toBe('ve'))

  // A screen reader only hears of it: what it answers to comes from the toolkit, which waits.
  told.length = 0
  await display.run('xdotool', 'key', 'x', 'Return', 'keydown', 'Insert', 'key', 't', 'keyup', 'Insert')
  await until(async () => expect(await typed()).toBe('vext'))
  await until(() => expect(told.map(([, text]) => text)).toEqual(['x', 'Return']))
  await window.destroy()
})

it('lets one paste wait while the user is asked whether keys may be pressed, and refuses the others', async () => {
  told.length = 0
  const first = desktop.keyboard.pressPaste('Control+V')
  await until(() => expect(told).toEqual([['ask']]))
  expect(await desktop.keyboard.pressPaste('Control+V')).toBe(false)
  await user('Answer')
  expect(await first).toBe(true)
  const [control, letter] = [29, 47]
  await until(() =>
    expect(told.slice(1)).toEqual([
      ['press', control],
      ['press', letter],
    ]),
  )
})

it('pastes nothing when another copy took the place of the chosen one while the user was asked', async () => {
  told.length = 0
  const asked = desktop.keyboard.pressPaste('Control+V')
  await until(() => expect(told).toEqual([['ask']]))
  await desktop.clipboard.write({ text: 'copied meanwhile' })
  await setTimeout(ASKED_MS)
  await user('Answer')
  expect(await asked).toBe('outdated')
  expect(told).toEqual([['ask']])
})

it('tells when held modifiers made the own shortcut of the paste keys, and opens nothing by it', async () => {
  let times = 0
  desktop.shortcuts.on('pressed', () => times++)
  await user('HoldModifiers')
  expect(await desktop.keyboard.pressPaste('Control+V')).toBe('held')
  await setTimeout(300)
  expect(times).toBe(0)
})

it('waits once for portals that are silent, not for each key', async () => {
  portals.kill('SIGSTOP')
  const late = display.createDesktop()
  const began = performance.now()
  // The one time is here.
  await late.app.ready()
  const started = performance.now()
  for (const key of '12345') expect(await late.shortcuts.register(`Control+Shift+${key}`)).toBe(false)
  expect(performance.now() - started).toBeLessThan(started - began)
  ;(late.app as LinuxApp).end()
  portals.kill('SIGCONT')
})
