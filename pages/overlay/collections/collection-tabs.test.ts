import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { SharedCollectionMember } from '../../../packages/shared/cloud-clips.ts'
import { startPages } from '../../../test/page-fixture.ts'
import { SAMPLE_COLLECTIONS } from '../../../test/sample-library.ts'
import { moveTo, orderWithHidden } from './tab-order.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

const without = (...ids: string[]) =>
  SAMPLE_COLLECTIONS.map((collection) => ({ ...collection, enabled: !ids.includes(collection.id) }))

async function openTabs(options: Parameters<typeof pages.open>[0] = {}) {
  const opened = await pages.open(options)
  const { page } = opened
  const tab = (name: string) => page.getByRole('tab', { name })
  await tab('All Items').waitFor()
  await page.locator('.clip-card').first().waitFor()
  return {
    ...opened,
    tab,
    card: (text: string) => page.locator('.clip-card', { hasText: text }),
    names: () => page.getByRole('tab').allInnerTexts(),
    selected: () => page.locator('[role="tab"][aria-selected="true"]').innerText(),
    plus: page.getByRole('button', { name: /^New collection/ }),
    item: (name: string) => page.getByRole('menuitem', { name }),
  }
}

test('hidden collections keep their places when others are moved', () => {
  const collections = without('favorites', 'code')
  const visible = collections.filter(({ enabled }) => enabled).map(({ id }) => id)
  expect(visible).toEqual(['all', 'pinned', 'photos', 'links', 'files', 'trip'])
  expect(orderWithHidden(collections, moveTo(visible, 'photos', 'all'))).toEqual(
    ['photos', 'favorites', 'all', 'pinned', 'code', 'links', 'files', 'trip'], // prettier-ignore
  )
  expect(moveTo(['a', 'b', 'c'], 'a', 'c')).toEqual(['b', 'c', 'a'])
  expect(moveTo(['a', 'b'], 'gone', 'a')).toEqual(['a', 'b'])
})

describe('dragging', () => {
  test('a tab takes another one’s place, and goes back when it is let go elsewhere', async () => {
    const { page, core, tab, names, close } = await openTabs({ collections: without('favorites') })
    await tab('Photos').dragTo(tab('All Items'))
    await expect.poll(() => core.callsOf('collections:reorder')).toHaveLength(1)
    const [[order]] = core.callsOf('collections:reorder') as [[string[]]]
    expect(order.slice(0, 4)).toEqual(['photos', 'favorites', 'all', 'pinned'])
    expect((await names()).slice(0, 3)).toEqual(['Photos', 'All Items', 'Pinned'])

    await tab('Code').hover()
    await page.mouse.down()
    await tab('Photos').hover()
    await expect.poll(async () => (await names())[0]).toBe('Code')
    const search = page.getByRole('textbox', { name: 'Search clips' })
    await search.hover()
    await page.mouse.up()
    await expect.poll(async () => (await names())[0]).toBe('Photos')
    expect(core.callsOf('collections:reorder')).toHaveLength(1)
    expect(await search.inputValue()).toBe('')
    await close()
  })

  test('clips go into the user’s own collections and into no other', async () => {
    const { page, core, tab, card, names, close } = await openTabs()
    const before = await names()
    await card('typography').dragTo(tab('Galway trip'))
    await page.getByText('Added to Galway trip').waitFor()
    expect(core.callsOf('collections:addItem')).toEqual([['trip', 'clip-1']])

    await card('Ready for review').click({ modifiers: ['Control'] })
    await card('fold<T').click({ modifiers: ['Control'] })
    await card('fold<T').dragTo(tab('Galway trip'))
    await page.getByText('Added 2 clips to Galway trip').waitFor()

    await card('typography').hover()
    await page.mouse.down()
    await tab('Favorites').hover()
    await tab('Favorites').hover()
    expect(await page.locator('.collection-tab-target').count()).toBe(0)
    await tab('Galway trip').hover()
    await tab('Galway trip').hover()
    expect(await page.locator('.collection-tab-target').innerText()).toBe('Galway trip')
    await tab('Favorites').hover()
    await page.mouse.up()
    expect(core.callsOf('collections:addItem')).toHaveLength(3)
    expect(await names()).toEqual(before)
    await close()
  })

  test('says why a clip was not added', async () => {
    const { page, tab, card, close } = await openTabs({
      answers: { 'collections:addItem': () => Promise.reject(new Error('Sharing is not available yet.')) },
    })
    await card('typography').dragTo(tab('Galway trip'))
    await page.getByText('Sharing is not available yet.', { exact: true }).waitFor()
    await close()
  })
})

test('a collection is made, opened, renamed, hidden, brought back and deleted', async () => {
  const { page, core, tab, plus, item, names, selected, close, problems } = await openTabs()
  await plus.click()
  await page.keyboard.type(' Recipes ')
  await page.keyboard.press('Enter')
  await expect.poll(selected).toBe('Recipes')
  expect(core.callsOf('clipboard:paste')).toEqual([])

  await tab('Recipes').click({ button: 'right' })
  await item('Rename…').click()
  await page.keyboard.type('Soups')
  await page.getByRole('button', { name: 'Save' }).click()
  await expect.poll(selected).toBe('Soups')

  await tab('Soups').click({ button: 'right' })
  await item('Hide tab').click()
  await expect.poll(selected).toBe('All Items')
  await expect.poll(names).not.toContain('Soups')
  await plus.click()
  await item('Soups').click()
  await expect.poll(selected).toBe('Soups')

  await tab('Soups').click({ button: 'right' })
  await item('Delete…').click()
  await expect.poll(selected).toBe('All Items')
  await expect.poll(names).not.toContain('Soups')
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(selected).toBe('Soups')

  await tab('All Items').click({ button: 'right' })
  expect(await page.getByRole('menu', { name: 'All Items' }).innerText()).toBe('All Items')
  await page.keyboard.press('Escape')
  await plus.click()
  await page.keyboard.type('  ')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  expect(core.callsOf('collections:create')).toHaveLength(1)
  expect(problems).toEqual([])
  await close()
})

test('a collection that goes while its tab is open leaves the shelf with all clips', async () => {
  const { core, push, tab, selected, close } = await openTabs()
  await tab('Links').click()
  await expect.poll(selected).toBe('Links')
  core.collections = without('links')
  await push('collections:updated')
  await expect.poll(selected).toBe('All Items')
  await close()
})

test('a press elsewhere closes a tab’s menu though the web view missed the right button’s release', async () => {
  const { page, tab, selected, close } = await openTabs()
  await tab('Photos').hover()
  await page.mouse.down({ button: 'right' })
  const menu = page.getByRole('menu', { name: 'Photos' })
  await menu.waitFor()
  await tab('Links').click()
  expect(await menu.count()).toBe(0)
  expect(await selected()).toBe('Links')
  await page.mouse.up({ button: 'right' })
  await close()
})

test('arrow keys go along the tabs for who came by keyboard, and along the cards after a click', async () => {
  const { page, tab, selected, close } = await openTabs()
  await tab('Links').click()
  await tab('All Items').click()
  await page.locator('.clip-card').first().waitFor()
  await page.keyboard.press('ArrowRight')
  expect(await page.locator('.clip-card[aria-current]').innerText()).toContain('typography')

  await page.getByRole('textbox', { name: 'Search clips' }).focus()
  while (!(await tab('All Items').evaluate((element) => element.matches(':focus')))) await page.keyboard.press('Tab')
  for (const key of ['ArrowRight', 'ArrowRight', 'Enter']) await page.keyboard.press(key)
  expect(await selected()).toBe('Pinned')
  await close()
})

test('the owner of a shared collection manages its people; a guest only sees them', async () => {
  const shared = { ...SAMPLE_COLLECTIONS.at(-1)!, id: 'sc-1', name: 'Wedding', kind: 'shared' as const, memberCount: 2 }
  const members: SharedCollectionMember[] = [
    { uid: 'u1', email: 'robin@home.example', role: 'owner' },
    { uid: 'u2', email: 'maya@home.example', role: 'member' },
  ]
  const { page, core, push, tab, close } = await openTabs({
    collections: [...SAMPLE_COLLECTIONS, { ...shared, shareRole: 'owner' }, { ...shared, id: 'sc-2', name: 'Choir' }],
    answers: {
      'share:members': () => members,
      'share:addMember': (_id, email) => (email.includes('@') ? { ok: true } : { ok: false, error: 'No such person.' }),
      'share:removeMember': () => ({ ok: true }),
    },
  })
  await tab('Wedding').click()
  const field = page.getByPlaceholder('Add by email…')
  await field.fill('tom')
  await page.keyboard.press('Enter')
  await page.getByText('No such person.').waitFor()
  await page.getByRole('button', { name: 'Add person' }).click()
  await page.locator('input:focus[aria-label="Add by email"][aria-invalid]').waitFor()
  expect(await field.inputValue()).toBe('tom')
  await field.fill('tom@home.example')
  await page.getByRole('button', { name: 'Add person' }).click()
  await expect.poll(() => field.inputValue()).toBe('')
  // The account lists the new member a moment after it has agreed.
  members.push({ uid: 'u3', email: 'tom@home.example', role: 'member' })
  await push('collections:updated')
  await page.getByRole('button', { name: 'Remove tom@home.example' }).waitFor()
  await page.getByRole('button', { name: 'Remove maya@home.example' }).click()
  await expect.poll(() => core.callsOf('share:removeMember')).toEqual([['sc-1', 'u2']])

  await tab('Choir').click()
  await page.getByText('robin@home.example, maya@home.example, tom@home.example').waitFor()
  expect(await field.count()).toBe(0)
  expect(core.callsOf('clipboard:paste')).toEqual([])
  await close()
})
