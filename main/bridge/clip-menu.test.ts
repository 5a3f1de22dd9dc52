import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ItemMetadata } from '../../packages/shared/clip.ts'
import { E2EE_RECOVERY_CLIP, RECOVERY_CLIP_ID } from '../../packages/shared/recovery-clip.ts'
import { updateSettings } from '../core/settings-store.ts'
import { PIXEL, textClip } from '../../test/library-fixture.ts'
import { startCore, type TestCore } from '../../test/handler-fixture.ts'
import { until } from '../../test/until.ts'

const backend = vi.hoisted(() => ({ isBackendConfigured: true }))
vi.mock('../core/configuration.ts', async (original) => {
  const configuration = await original<object>()
  return Object.defineProperty(
    { ...configuration, SHARE_LINK_BASE_URL: 'https://example.com/s/' },
    'isBackendConfigured',
    {
      get: () => backend.isBackendConfigured,
      enumerable: true,
    },
  )
})

let core: TestCore
beforeEach(() => void (core = startCore()))
afterEach(() => core.stop())

/** The menu as it reads; a submenu as its label and entries. */
const shown = () =>
  core.desktop.menus.shown.map((entry) => {
    if (entry === 'separator') return '-'
    return 'submenu' in entry
      ? [entry.label, ...entry.submenu.map((one) => (one === 'separator' ? '-' : one.label))]
      : entry.label
  })
const open = async (id: string, selected?: string[]) => {
  expect(await core.ask('clipboard:contextMenu', id, selected)).toBe(true)
  return shown()
}
const OWN = ['-', 'Pin', 'Add to favorites', 'Blur / mark sensitive', 'Duplicate']
const SHARE = ['Copy share link', '1 day', '7 days', '30 days']

it('offers what fits the clip, and tells the page that asked what was picked', async () => {
  core.library.createCollection('Trip')
  core.library.createSmartCollection('Rules', {})
  const { id } = core.library.upsertItem({ ...textClip('<b>hi</b>'), type: 'html' })
  const menu = await open(id, [id])
  expect(menu).toEqual([
    'Paste',
    'Copy',
    SHARE,
    'Copy as plain text',
    ['Copy formatted…', 'Match destination style', 'Clean formatting (keep structure)'],
    expect.arrayContaining(['AI', 'Summarize', 'Translate']),
    ['Add to collection', 'Trip'],
    ...OWN,
    '-',
    'Delete',
  ])
  core.desktop.menus.pickShown('7 days')
  core.desktop.menus.pickShown('Clean formatting (keep structure)')
  expect(core.told.slice(-2)).toEqual([
    ['asking', 'clipboard:menuAction', { action: 'shareLink', ids: [id], id, arg: '7' }],
    ['asking', 'clipboard:menuAction', { action: 'format', ids: [id], id, arg: 'clean' }],
  ])
  expect(await core.ask('clipboard:contextMenu', 'gone')).toBe(false)

  backend.isBackendConfigured = false
  const cloudOnly = ['AI', 'Copy share link']
  expect((await open(id)).flat().filter((label) => cloudOnly.includes(label))).toEqual([])
  backend.isBackendConfigured = true
})

it('takes clips out of the collections that the clip is in', async () => {
  const { id: trip } = core.library.createCollection('Trip')
  core.library.createCollection('Work')
  const ids = ['a', 'b'].map((text) => core.library.upsertItem(textClip(text)).id)
  for (const id of ids) core.library.addToCollection(trip, id)
  const inTrip = () => core.library.search({ query: '', collectionId: trip }).length
  expect(await open(ids[0]!, ids)).toContain('Remove 2 items from Trip')
  expect(await open(ids[0]!)).not.toContain('Remove from Work')
  core.desktop.menus.pickShown('Remove from Trip')
  expect(inTrip()).toBe(1)
  expect(core.told.at(-1)).toEqual(['overlay', 'collections:updated'])
  expect(await open(ids[0]!)).not.toContain('Remove from Trip')
})

it('offers no way out for the recovery code', async () => {
  const clip = { ...E2EE_RECOVERY_CLIP, id: RECOVERY_CLIP_ID, content: 'ABCD-EFGH-JKMN-PQRS-TVWX' }
  const menu = await open(core.library.upsertItem(clip).id)
  expect(menu.flat()).toContain('Copy')
  expect(menu.flat()).not.toEqual(expect.arrayContaining(['AI']))
  expect(menu.flat()).not.toEqual(expect.arrayContaining(['Copy share link']))
})

it('acts on the selection when the clip is part of it', async () => {
  const ids = ['a', 'b', 'c', 'd'].map((text) => core.library.upsertItem(textClip(text)).id)
  expect(await open(ids[1]!, ids.slice(0, 3))).toEqual(['Paste 3 items', 'Copy 3 items', '-', 'Delete 3 items'])
  core.desktop.menus.pickShown('Delete 3 items')
  expect(core.told.at(-1)![2]).toEqual({ action: 'delete', ids: ids.slice(0, 3), id: ids[1] })
  expect(await open(ids[3]!, ids.slice(0, 3))).toContain('Duplicate')
})

it('calls, writes, looks up and copies what the text names', async () => {
  updateSettings({ mapsProvider: 'google' })
  const metadata: ItemMetadata = {
    entities: { addresses: ['1 Long Street, Springfield, Some County, 12345'], phones: ['+44 (20) 1234-5678'] },
    color: { hex: '#ff8000', format: 'hex', raw: '#ff8000' },
    sourceUrl: 'https://www.news.example/today',
  }
  const { id } = core.library.upsertItem(textClip('x', { metadata }))
  const menu = await open(id)
  const entries = ['Open in Google Maps: 1 Long Street, Springfield, Some County…', 'Call +44 (20) 1234-5678']
  expect(menu).toEqual(expect.arrayContaining([...entries, ['Copy color as', '#ff8000', 'rgb(255, 128, 0)']]))
  for (const entry of [...entries, 'rgb(255, 128, 0)', "Don't keep copies from news.example"])
    core.desktop.menus.pickShown(entry)
  await until(() => expect(core.desktop.calls.of('dialogs.openExternal')).toHaveLength(2))
  await until(() => expect(core.desktop.clipboard.now.text).toBe('rgb(255, 128, 0)'))
  const [[map], [call]] = core.desktop.calls.of('dialogs.openExternal') as [[string], [string]]
  expect(map).toMatch(/^https:.*query=1%20Long%20Street/)
  expect(call).toBe('tel:+442012345678')
  await until(() => expect(core.library.isTrashed(id)).toBe(true))

  const secret = core.library.upsertItem(textClip('y', { metadata: { ...metadata, sensitive: true } }))
  const offered = JSON.stringify(await open(secret.id))
  expect(offered).toContain('Show as normal')
  expect(offered).not.toMatch(/Long Street|1234|#ff8000/)
})

it('writes to the whole address where an older version stored its end', async () => {
  const metadata: ItemMetadata = { entities: { emails: ['rgen@post.example'] } }
  const { id } = core.library.upsertItem(textClip('jürgen@post.example', { metadata }))
  expect(await open(id)).toContain('Email jürgen@post.example')
  core.desktop.menus.pickShown('Email jürgen@post.example')
  expect(core.desktop.calls.of('dialogs.openExternal')).toEqual([['mailto:j%C3%BCrgen@post.example']])

  const secret = core.library.upsertItem(textClip('ann@post.example', { metadata: { ...metadata, sensitive: true } }))
  expect(JSON.stringify(await open(secret.id))).not.toContain('post.example')
})

it('opens files that are there, and asks little of a clip that somebody shared', async () => {
  const path = join(core.home, 'notes.txt')
  writeFileSync(path, 'x')
  const { id } = core.library.upsertItem({ ...textClip(JSON.stringify(['/gone.txt', path])), type: 'file' })
  expect((await open(id)).slice(-6)).toEqual(['-', 'Download…', 'Open', 'Show in file manager', '-', 'Delete'])
  core.desktop.menus.pickShown('Open')
  expect(core.told.at(-1)).toMatchObject(['asking', 'clipboard:menuAction', { action: 'open', id }])

  const picture = core.library.upsertItem({ type: 'image', content: PIXEL, title: 'Image', preview: '[Image]' })
  const shared = { ...picture, id: 's', metadata: { shared: true } }
  core.services.sharing.getItem = (one) => (one === 's' ? shared : null)
  expect(await open('s')).toEqual([
    'Paste',
    'Copy',
    'Preview',
    'Keep in my history',
    ['AI', 'Extract text (OCR)'],
    '-',
    'Delete',
  ])
})
