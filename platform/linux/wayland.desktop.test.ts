import { setTimeout } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { startVirtualDisplay } from '../../scripts/virtual-display.mjs'
import { until } from '../../test/until.ts'
import { hasWaylandDesktop, startWaylandDisplay } from '../../test/wayland-display.ts'
import type { Desktop } from '../desktop.ts'
import { activeDisplay } from '../screen.ts'
import type { LinuxApp } from './linux-app.ts'

describe.runIf(hasWaylandDesktop)('under Wayland', () => {
  let display: Awaited<ReturnType<typeof startWaylandDisplay>>
  let desktop: Desktop
  beforeAll(async () => {
    display = await startWaylandDisplay()
    desktop = display.createDesktop()
    await desktop.app.ready()
  })
  afterAll(() => display?.stop())

  it('selects nothing for terminals when the clip is a picture', async () => {
    const selected = () => display.run('wl-paste', '--primary', '--no-newline').catch(() => 'nothing')
    await desktop.clipboard.write({ text: 'A text' })
    expect(await desktop.clipboard.select()).toBe(true)
    await until(async () => expect(await selected()).toBe('A text'))
    await desktop.clipboard.write({ image: Buffer.from('PNG') })
    expect(await desktop.clipboard.select()).toBe(false)
    await until(async () => expect(await selected()).toBe('nothing'))
  })

  it('counts its own copy once that takes the place of another, and hears the next of other programs', async () => {
    await desktop.clipboard.write({ text: 'First' })
    const second = await desktop.clipboard.write({ text: 'Second' })
    await setTimeout(500)
    expect(desktop.clipboard.serial).toBe(second)
    display.open('wl-copy', 'Another program’s')
    await until(() => expect(desktop.clipboard.serial).toBe(second! + 1))
  })

  it('keeps what is typed until the page of a window that opens is drawn', async () => {
    const window = desktop.windows.create('overlay', { bounds: { x: 100, y: 500, width: 600, height: 300 } })
    const loaded = new Promise<void>((resolve) => window.once('page-loaded', resolve))
    const page = `<script>
      const heard = []
      addEventListener('keydown', ({ key }) => document.querySelector('main') && heard.push(key))</script>`
    void window.loadUrl(`data:text/html,${encodeURIComponent(page)}`)
    await loaded
    await window.show()
    await display.press('a', 'Right', 'Return')
    await window.evaluate('document.body.append(document.createElement("main"))')
    await until(async () => expect(await window.evaluate('heard')).toEqual(['a', 'ArrowRight', 'Enter']))

    await window.hide()
    await window.setBounds({ x: 100, y: 500, width: 400, height: 300 })
    await window.show()
    await until(async () => expect(await window.evaluate('innerWidth')).toBe(400))
    await window.destroy()
  })

  it('finds the display where the user works among several', async () => {
    await display.run('swaymsg', 'create_output')
    await display.run('swaymsg', 'output X11-2 resolution 800x600')
    for (const [name, width] of [
      ['X11-2', 800],
      ['X11-1', 1440],
    ] as const) {
      await display.run('swaymsg', `focus output ${name}`)
      await until(async () => expect(activeDisplay(await desktop.screen.look()).bounds.width).toBe(width))
    }
  })

  it('outlives a keyboard that goes while it has a copy at Plasma’s X server', async () => {
    const server = await startVirtualDisplay('640x480')
    Object.assign(process.env, { DISPLAY: server.display, XDG_CURRENT_DESKTOP: 'KDE' })
    const plasma = display.createDesktop()
    let losses = 0
    plasma.app.on('child-gone', () => losses++)
    await plasma.app.ready()
    await plasma.clipboard.write({ text: 'A text' })
    for (const is of ['disable', 'enable']) await display.run('xinput', is, 'Xvfb keyboard')
    await setTimeout(300)
    expect(await plasma.screen.look().catch(() => 'lost')).not.toBe('lost')
    expect(losses).toBe(0)
    ;(plasma.app as LinuxApp).end()
    server.stop()
  })
})
