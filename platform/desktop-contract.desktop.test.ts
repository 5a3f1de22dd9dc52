import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { until } from '../test/until.ts'
import { startTestDisplay } from '../test/virtual-display.ts'
import { hasWaylandDesktop, startWaylandDisplay } from '../test/wayland-display.ts'
import type { Desktop } from './desktop.ts'
import type { MenuTemplate } from './menus.ts'
import { createMemoryDesktop } from './memory/memory-desktop.ts'
import type { DesktopWindow } from './windows.ts'

/** What people and other programs do, on each desktop. */
interface World {
  desktop: Desktop
  /** Whether the system has keys to lend. */
  lendsKeys: boolean
  copy(text: string): Promise<void>
  /** What another program would paste. */
  paste(): Promise<string>
  press(accelerator: string): Promise<void>
  /** Shows a box, and presses a key once it is there. */
  answerBox(key: 'Enter' | 'Escape', show: () => Promise<number>): Promise<number>
  /** Until the window that is laid over the others has the keyboard. */
  waitForShelf(): Promise<void>
  pickSecondEntry(): Promise<void>
  end(): Promise<void>
}

async function memoryWorld(): Promise<World> {
  const desktop = createMemoryDesktop()
  desktop.secrets.service = 'missing'
  return {
    desktop,
    lendsKeys: true,
    copy: async (text) => desktop.clipboard.copy({ text }),
    paste: async () => desktop.clipboard.now.text,
    press: async (accelerator) => void desktop.shortcuts.press(accelerator),
    answerBox: async (key, show) => {
      desktop.dialogs.answers.push(key === 'Enter' ? 1 : undefined)
      return show()
    },
    waitForShelf: async () => {},
    pickSecondEntry: async () => desktop.menus.pickShown('Second_entry'),
    end: async () => {},
  }
}

async function linuxWorld(): Promise<World> {
  const display = await startTestDisplay()
  const desktop = display.createDesktop()
  await desktop.app.ready()
  const key = (name: string) => display.run('xdotool', 'key', name)
  return {
    desktop,
    lendsKeys: true,
    copy: async (text) =>
      void (await display.run('sh', '-c', `printf %s '${text}' | xclip -selection clipboard >/dev/null 2>&1`)),
    paste: () => display.run('xclip', '-selection', 'clipboard', '-o'),
    press: async (accelerator) => void (await key(accelerator.replace('CommandOrControl', 'ctrl').toLowerCase())),
    answerBox: async (name, show) => {
      const answer = show()
      await display.run('xdotool', 'search', '--sync', '--onlyvisible', '--name', 'A question')
      await until(async () => {
        const title = await display.run('xdotool', 'getactivewindow', 'getwindowname')
        expect(title).toBe('A question')
      })
      await key(name === 'Enter' ? 'Return' : 'Escape')
      return answer
    },
    waitForShelf: () =>
      until(async () => expect(await display.run('xdotool', 'getactivewindow', 'getwindowname')).toBe('Vellumate')),
    pickSecondEntry: async () => {
      await key('Down')
      await key('Down')
      await key('Return')
    },
    end: () => display.stop(),
  }
}

async function waylandWorld(): Promise<World> {
  const display = await startWaylandDisplay()
  const desktop = display.createDesktop()
  await desktop.app.ready()
  return {
    desktop,
    lendsKeys: false,
    copy: async (text) => {
      display.open('wl-copy', '--foreground', '--type', 'text/plain;charset=utf-8', text)
    },
    paste: () => display.run('wl-paste', '--no-newline'),
    press: async () => {},
    answerBox: async (name, show) => {
      const answer = show()
      await until(async () => expect(await display.frontTitle()).toBe('A question'))
      await display.press(name === 'Enter' ? 'Return' : 'Escape')
      return answer
    },
    waitForShelf: () => until(async () => expect(await display.frontTitle()).toBe('')),
    pickSecondEntry: () => display.press('Down', 'Down', 'Return'),
    end: () => display.stop(),
  }
}

const worlds: [name: string, begin: () => Promise<World>][] = [
  ['in memory', memoryWorld],
  ['on Linux', linuxWorld],
]
if (hasWaylandDesktop) worlds.push(['under Wayland', waylandWorld])

describe.each(worlds)('the desktop %s', (_name, begin) => {
  let world: World
  let desktop: Desktop
  beforeAll(async () => {
    world = await begin()
    desktop = world.desktop
  })
  afterAll(() => world?.end())

  const loadAll = async () => {
    const snapshot = await desktop.clipboard.snapshot()
    expect(await desktop.clipboard.load(snapshot, snapshot.formats)).toBe(true)
    return snapshot
  }

  it('reads what another program copies, and notices when it is out of date', async () => {
    const serials: number[] = []
    const stop = desktop.clipboard.on('changed', (serial) => serials.push(serial))
    await world.copy('gr\u00fc\u00dfe')
    await until(() => expect(serials.length).toBeGreaterThan(0))
    const snapshot = await loadAll()
    expect(snapshot.formats).toContain('text/plain')
    expect(snapshot.text()).toBe('gr\u00fc\u00dfe')
    expect(snapshot.isWhole).toBe(true)
    expect(snapshot.serial).toBe(desktop.clipboard.serial)

    await world.copy('next')
    await until(() => expect(desktop.clipboard.serial).toBeGreaterThan(snapshot.serial))
    expect(await desktop.clipboard.load(snapshot, ['text/plain'])).toBe(false)
    stop()
  })

  it('writes text, HTML, pictures and other formats as one item', async () => {
    const serial = await desktop.clipboard.write({ text: 'plain', html: '<b>rich</b>' })
    const rich = await loadAll()
    expect([rich.serial, rich.text(), rich.html()]).toEqual([serial, 'plain', '<b>rich</b>'])
    expect(await world.paste()).toBe('plain')

    const image = Buffer.from('not really a picture')
    await desktop.clipboard.write({ image })
    const picture = await loadAll()
    expect(picture.formats).toEqual(['image/png'])
    expect(picture.bytes('image/png')).toEqual(image)
    expect(picture.text()).toBe('')

    const svg = Buffer.from('<svg/>')
    await desktop.clipboard.write({ text: '<svg/>', raw: { 'image/svg+xml': svg } })
    expect((await loadAll()).bytes('image/svg+xml')).toEqual(svg)
    await expect(desktop.clipboard.write({ image: new Uint8Array() })).rejects.toThrow()
  })

  it('shows, moves, hides and destroys a window', async () => {
    const created: DesktopWindow[] = []
    desktop.windows.on('window-created', (window) => created.push(window))
    const bounds = { x: 144, y: 522, width: 1152, height: 378 }
    const window = desktop.windows.create('overlay', { bounds })
    expect(created).toEqual([window])

    const told: string[] = []
    for (const event of ['page-loaded', 'ready-to-show', 'closed'] as const) window.on(event, () => told.push(event))
    void window.loadUrl('data:text/html,<p>hello</p>')
    expect(window.isLoading).toBe(true)
    await until(() => expect(told.toSorted()).toEqual(['page-loaded', 'ready-to-show']))
    expect([window.isLoading, await window.isVisible()]).toEqual([false, false])

    await window.show()
    await until(async () => expect(await window.isVisible()).toBe(true))
    const outside = { ...bounds, y: 900 }
    for (let y = 600; y <= 900; y += 100) void window.setBounds({ ...bounds, y })
    await window.setBounds(outside)
    expect(window.bounds).toEqual(outside)
    await window.hide()
    expect(await window.isVisible()).toBe(false)

    void window.destroy()
    expect([window.isDestroyed, told.filter((event) => event === 'closed').length]).toEqual([true, 1])
    await window.show()
    await window.destroy()
    await expect(window.evaluate('1')).rejects.toThrow('closed')
    expect(desktop.windows.all).not.toContain(window)
    expect(told.filter((event) => event === 'closed')).toHaveLength(1)
  })

  it('hears global shortcuts until they are given back', async () => {
    const pressed: string[] = []
    const shortcut = 'CommandOrControl+Shift+V'
    desktop.shortcuts.on('pressed', (accelerator) => pressed.push(accelerator))
    expect(await desktop.shortcuts.register(shortcut)).toBe(world.lendsKeys)
    if (!world.lendsKeys) return
    expect(await desktop.shortcuts.isRegistered([shortcut, 'Alt+F4'])).toEqual([true, false])
    await world.press(shortcut)
    await until(() => expect(pressed).toEqual([shortcut]))
    await desktop.shortcuts.unregister([shortcut])
    expect(await desktop.shortcuts.isRegistered([shortcut])).toEqual([false])
    await world.press(shortcut)
    expect(await desktop.shortcuts.register('')).toBe(false)
    expect(pressed).toHaveLength(1)
  })

  it('answers with the button that the user presses', async () => {
    const box = {
      type: 'question' as const,
      title: 'A question',
      message: 'Download?',
      buttons: ['Cancel', 'Download', 'Later'],
      default: 1,
      cancel: 2,
    }
    const show = () => desktop.dialogs.messageBox(box)
    expect(await world.answerBox('Enter', show)).toBe(1)
    expect(await world.answerBox('Escape', show)).toBe(2)
  })

  it('runs what is picked from a menu', async () => {
    const picked: string[] = []
    const window = desktop.windows.create('overlay', { bounds: { x: 0, y: 500, width: 600, height: 300 } })
    await window.show()
    await world.waitForShelf()
    const menu: MenuTemplate = [
      { label: 'First', pick: () => picked.push('first') },
      'separator',
      { label: 'Second_entry', accelerator: 'CommandOrControl+,', pick: () => picked.push('second') },
      { label: 'More', submenu: [{ label: 'Inside', enabled: false }] },
    ]
    await desktop.menus.popup(menu, window)
    await world.pickSecondEntry()
    await until(() => expect(picked).toEqual(['second']))
    await window.destroy()
  })

  it('follows the theme that the user chose', async () => {
    const told: boolean[] = []
    desktop.screen.on('appearance-changed', (dark) => told.push(dark))
    for (const source of ['dark', 'dark', 'light', 'system'] as const) await desktop.screen.setThemeSource(source)
    expect([told, desktop.screen.prefersDark]).toEqual([[true, false], false])
    const look = await desktop.screen.look()
    expect(look.primary.workArea).toEqual({ x: 0, y: 0, width: 1440, height: 900 })
    expect(desktop.screen.lastLook).toEqual(look)
  })

  it('starts with the log-in only while that is wished', async () => {
    expect(await desktop.login.getLoginItem()).toBe(false)
    await desktop.login.setLoginItem(true, 'Vellumate')
    expect(await desktop.login.getLoginItem()).toBe(true)
    await desktop.login.setLoginItem(false, 'Vellumate')
    expect(await desktop.login.getLoginItem()).toBe(false)
  })

  it('seals nothing without a secret storage', async () => {
    await desktop.secrets.open()
    expect(desktop.secrets.available).toBe(false)
    expect(() => desktop.secrets.seal('key')).toThrow('unavailable')
  })
})

it('seals so that only the same user’s key opens it', async () => {
  const { secrets } = createMemoryDesktop()
  await secrets.open()
  const sealed = secrets.seal('pässword')
  expect(sealed[0]).toBeGreaterThan(0x7f)
  expect(secrets.unseal(sealed)).toBe('pässword')
  const other = createMemoryDesktop().secrets
  await other.open()
  expect(() => other.unseal(sealed)).toThrow()
  expect(() => secrets.unseal(Buffer.from('{"plain":1}'))).toThrow('not sealed here')
})
