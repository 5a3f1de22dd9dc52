import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { SIGNED_OUT_STATE } from '../../../packages/shared/sync-records.ts'
import { startPages } from '../../../test/page-fixture.ts'
import { sampleClips } from '../../../test/sample-library.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

async function openShelf(options: Parameters<typeof pages.open>[0] = {}) {
  const opened = await pages.open(options)
  const { page, core } = opened
  const card = (text: string) => page.locator('.clip-card', { hasText: text })
  await page.locator('.clip-card').first().waitFor()
  return {
    ...opened,
    card,
    cards: page.locator('.clip-card'),
    press: (...keys: string[]) =>
      keys.reduce((before, key) => before.then(() => page.keyboard.press(key)), Promise.resolve()),
    /** Texts of the clips that a channel was called for. */
    clipsOf: (channel: string) =>
      core.callsOf(channel).map(([id]) => core.clips.find((clip) => clip.id === id)?.preview.slice(0, 20)),
    selected: () => page.locator('.clip-card[aria-current]'),
  }
}

describe('keyboard alone', () => {
  test('typing two letters searches, and Enter at once pastes the best match', async () => {
    const { page, core, press, clipsOf, problems, close } = await openShelf()
    await page.keyboard.type('bre', { delay: 20 })
    await press('Enter')
    await expect.poll(() => clipsOf('clipboard:paste')).toEqual(['Bread, olives, two l'])
    const searches = core.callsOf('clipboard:search').map(([filters]) => (filters as { query: string }).query)
    // A busy machine may type so slowly that there is one for the first letters too.
    expect(searches.at(-1)).toBe('bre')
    expect(problems).toEqual([])
    await close()
  })

  test('an arrow right behind a search chooses its second match', async () => {
    const { page, core, press, close } = await openShelf({ clips: sampleClips(60) })
    await press('ArrowRight', 'ArrowRight')
    await page.keyboard.type('bread')
    await press('ArrowDown', 'Enter')
    await expect.poll(() => core.callsOf('clipboard:paste')).toEqual([['clip-21']])
    await close()
  })

  test('a key behind an arrow acts on the clip that the arrow leads to, also while the list is loaded again', async () => {
    const { core, push, press, close } = await openShelf()
    const [, second] = core.clips
    let answer = () => {}
    core.answers['clipboard:search'] = () => new Promise((resolve) => (answer = () => resolve(core.clips)))
    await push('clipboard:refresh')
    await press('ArrowRight', 'Control+c')
    answer()
    await expect.poll(() => core.callsOf('clipboard:copy')).toEqual([[second!.id]])
    await close()
  })

  test('asks for the first letter once more where an input method writes the letters', async () => {
    const { page, push, close } = await openShelf()
    await page.evaluate(() => {
      const told: string[] = []
      Object.assign(window, {
        told,
        webkit: { messageHandlers: { keys: { postMessage: (text: string) => told.push(text) } } },
      })
    })
    await page.keyboard.type('k')
    const told = () => page.evaluate(() => (window as unknown as { told: string[] }).told)
    await expect.poll(told).toEqual(['elsewhere', 'in a field', 'again'])
    await page.keyboard.type('ka')
    await expect.poll(() => page.getByRole('textbox', { name: 'Search clips' }).inputValue()).toBe('ka')

    // The first letter may come before the shelf is drawn again.
    await push('overlay:visibility', false)
    await page.getByRole('main').waitFor({ state: 'detached' })
    await page.keyboard.type('k')
    await page.waitForTimeout(50)
    const before = (await told()).length
    await push('overlay:visibility', true)
    await expect.poll(async () => (await told()).slice(before)).toContain('again')
    await close()
  })

  test('arrows select, Enter pastes, Shift+Enter pastes plainly, Escape leaves', async () => {
    const { page, core, press, clipsOf, selected, close } = await openShelf()
    await press('ArrowRight', 'ArrowRight', 'ArrowLeft')
    expect(await selected().innerText()).toContain('typography')
    await press('Enter')
    await expect.poll(() => clipsOf('clipboard:paste')).toEqual(['https://typography.e'])
    await expect.poll(() => page.locator('.clip-card').first().innerText()).toContain('typography')
    await press('ArrowRight', 'Shift+Enter')
    await expect.poll(() => clipsOf('clipboard:pastePlain')).toEqual(['Ready for review: th'])
    await press('Escape')
    await expect.poll(() => core.callsOf('overlay:hide')).toHaveLength(1)
    await close()
  })

  test('whoever turns back on the way to the last card is at the first one again', async () => {
    const { page, press, close } = await openShelf()
    const place = () => page.locator('[data-scroller]').evaluate((strip) => strip.scrollLeft)
    await press('End', 'Home')
    await page.waitForTimeout(900)
    expect(await place()).toBe(0)
    await press('End')
    await expect.poll(place).toBeGreaterThan(5000)
    await press('Home')
    await expect.poll(place).toBe(0)
    await close()
  })

  test('a control reached with Tab keeps its keys; one that was clicked leaves them to the shelf', async () => {
    const { page, core, press, close } = await openShelf()
    const snippets = page.getByRole('button', { name: 'Snippets' })
    await page.getByRole('textbox', { name: 'Search clips' }).focus()
    while (!(await snippets.evaluate((button) => button.matches(':focus')))) await press('Tab')
    await press('Enter')
    await expect.poll(() => core.callsOf('settings:openWindow')).toHaveLength(1)
    expect(core.callsOf('clipboard:paste')).toEqual([])

    await snippets.click()
    await press('Enter')
    await expect.poll(() => core.callsOf('clipboard:paste')).toHaveLength(1)
    expect(core.callsOf('settings:openWindow')).toHaveLength(2)
    await close()
  })

  test('a first press that the web view takes for a repeat counts, a key held down does not', async () => {
    const { page, core, close } = await openShelf()
    const pressAgain = (isLast = false) =>
      page.evaluate((isLast) => {
        const press = { key: 'Enter', code: 'Enter', repeat: true, bubbles: true, cancelable: true }
        document.body.dispatchEvent(new KeyboardEvent('keydown', press))
        if (isLast) window.dispatchEvent(new Event('blur'))
      }, isLast)
    // The shelf closes at once, and opens again for the second one.
    for (const pastes of [1, 2]) {
      await pressAgain(pastes === 1)
      await expect.poll(() => core.callsOf('clipboard:paste')).toHaveLength(pastes)
    }
    await pressAgain()
    await page.waitForTimeout(100)
    expect(core.callsOf('clipboard:paste')).toHaveLength(2)
    await close()
  })

  test('Enter that ends a composed word, as in Chinese and Japanese, pastes nothing', async () => {
    const { page, core, close } = await openShelf()
    const pressEnter = (isComposing: boolean) =>
      page.getByRole('textbox', { name: 'Search clips' }).evaluate((field, isComposing) => {
        const press = { key: 'Enter', code: 'Enter', isComposing, bubbles: true, cancelable: true }
        field.dispatchEvent(new KeyboardEvent('keydown', press))
      }, isComposing)
    await pressEnter(true)
    await pressEnter(false)
    await expect.poll(() => core.callsOf('clipboard:paste')).toHaveLength(1)
    await page.waitForTimeout(50)
    expect(core.callsOf('clipboard:paste')).toHaveLength(1)
    await close()
  })

  test('Ctrl+C without a selection leaves the clipboard alone while a list is open', async () => {
    const { page, press, close } = await openShelf()
    await page
      .getByRole('button', { name: /shortcuts/i })
      .first()
      .click()
    const heard = await page.evaluateHandle(() => {
      const letters: KeyboardEvent[] = []
      addEventListener('keydown', (event) => void (event.code === 'KeyC' && letters.push(event)))
      return letters
    })
    await press('Control+KeyC')
    expect(await heard.evaluate((letters) => letters.map((event) => event.defaultPrevented))).toEqual([true])
    await close()
  })

  test('both keys that copy take the words marked in the preview, without the colours of the page', async () => {
    const { page, core, press, close } = await openShelf()
    await press('ArrowRight', ' ')
    await page.locator('.preview-text').dblclick({ position: { x: 8, y: 8 } })
    const copied = await page.evaluateHandle(() => {
      const copies: object[] = []
      addEventListener('copy', ({ clipboardData: data }) => {
        copies.push({ types: [...data!.types], isMarked: data!.getData('text/plain') === getSelection()!.toString() })
      })
      return copies
    })
    await press('Control+c', 'Control+Shift+C')
    const words = { types: ['text/plain'], isMarked: true }
    expect(await copied.jsonValue()).toEqual([words, words])
    expect([...core.callsOf('clipboard:copy'), ...core.callsOf('clipboard:copyPlain')]).toEqual([])
    await close()
  })

  test('the menu key opens the menu of the selected clip, or of the tab that has the focus', async () => {
    const { page, core, press, close } = await openShelf()
    const menusOf = () => core.callsOf('clipboard:contextMenu').map(([id]) => id)
    await page.mouse.move(700, 200)
    await press('ArrowRight', 'ArrowRight', 'ContextMenu')
    await expect.poll(menusOf).toEqual(['clip-2'])
    // A screen reader says what has the focus.
    expect(await page.evaluate('document.activeElement.ariaLabel')).toMatch(/^code, /i)
    await page.getByRole('tab', { selected: true }).focus()
    await press('ArrowRight', 'Shift+F10')
    await page.getByRole('menu', { name: 'Favorites' }).waitFor()
    expect(menusOf()).toEqual(['clip-2'])
    await close()
  })

  test('a card reached with Tab is selected, and one Enter is one paste', async () => {
    const { core, card, press, selected, clipsOf, close } = await openShelf()
    await card('Ready for review').focus()
    await press('Tab', 'Enter')
    await expect.poll(() => clipsOf('clipboard:paste')).toEqual(['https://typography.e'])
    expect(core.callsOf('clipboard:copy')).toEqual([])

    // Not only its edge is in sight then.
    while (!(await selected().innerText()).includes('#3D7EFF')) await press('Tab')
    const offCentre = () =>
      selected().evaluate((card) => {
        const { left, right } = card.getBoundingClientRect()
        return Math.abs(left + right - innerWidth)
      })
    await expect.poll(offCentre).toBeLessThan(30)
    await close()
  })
})

test('says what a search found until an arrow key has chosen a clip', async () => {
  const { page, press, close } = await openShelf()
  const outcome = page.locator('main > [role="status"].visually-hidden')
  await page.keyboard.type('e')
  await outcome.filter({ hasText: /^\d+ clips\. text, Ready for review/ }).waitFor()
  await press('ArrowRight')
  await expect.poll(() => outcome.textContent()).toBe('')
  await close()
})

test('says of a pin and a star that they were set and taken off, or why not', async () => {
  const { page, core, press, close } = await openShelf()
  const said = page.locator('.toast-place')
  for (const [key, words] of [
    ['p', 'Pinned'],
    ['p', 'Unpinned'],
    ['s', 'Added to favorites'],
    ['s', 'Removed from favorites'],
  ] as const) {
    await press(`Control+${key}`)
    await expect.poll(() => said.innerText()).toBe(words)
  }
  core.answers = { 'clipboard:togglePin': () => Promise.reject(new Error('The disk is full.')) }
  await press('Control+p')
  await expect.poll(() => said.innerText()).toBe('The disk is full.')
  await close()
})

test('the clear button drops what was still being typed', async () => {
  const { page, core, close } = await openShelf()
  const field = page.getByRole('textbox', { name: 'Search clips' })
  await page.clock.pauseAt(Date.now() + 3_600_000)
  await page.keyboard.type('bread')
  await page.getByRole('button', { name: 'Clear search' }).click()
  expect(await field.inputValue()).toBe('')
  await page.clock.runFor(300)
  expect(core.callsOf('clipboard:search')).toHaveLength(1)
  await close()
})

test('draws nothing while hidden, and begins with the newest clip when shown again', async () => {
  const { page, core, push, press, selected, close } = await openShelf()
  await press('ArrowRight', 'ArrowRight')
  await push('overlay:visibility', false)
  await page.getByRole('main').waitFor({ state: 'detached' })
  await push('overlay:visibility', true)
  expect(await selected().innerText()).toContain('Ready for review')
  expect(core.callsOf('clipboard:search')).toHaveLength(1)
  await close()
})

test('what arrives takes the selection only while nobody has chosen a clip', async () => {
  const { page, push, press, selected, clipsOf, close } = await openShelf()
  const arrive = (preview: string, later: number) =>
    push('clipboard:new', { ...sampleClips(1)[0]!, id: preview, preview, title: '', updatedAt: Date.now() + later })
  await arrive('first news', 1000)
  await expect.poll(() => selected().innerText()).toContain('first news')
  await press('ArrowRight', 'ArrowRight')
  const chosen = await selected().getAttribute('id')
  await arrive('second news', 2000)
  expect(await page.locator('.clip-card').first().innerText()).toContain('second news')
  expect(await selected().getAttribute('id')).toBe(chosen)
  await press('Enter')
  await expect.poll(() => clipsOf('clipboard:paste')).toHaveLength(1)
  expect(clipsOf('clipboard:paste')).not.toContain('second news')
  await close()
})

test('a screen reader hears each clip of the preview, which keeps its clip when others arrive', async () => {
  const { page, push, press, close } = await openShelf()
  const heard = () =>
    page.evaluate(() => {
      const { ariaLabel, attributes } = document.activeElement!
      const text = document.getElementById(attributes.getNamedItem('aria-describedby')?.value ?? '')
      return `${ariaLabel}: ${text?.textContent}`
    })
  await press('Space')
  await expect.poll(heard).toContain('Preview: Ready for review')
  await push('clipboard:new', { ...sampleClips(1)[0]!, id: 'new', preview: 'news', updatedAt: Date.now() + 1000 })
  await page.locator('#clip-new').waitFor()
  expect(await heard()).toContain('Preview: Ready for review')
  await press('ArrowRight')
  await expect.poll(heard).toContain('Preview: https://typography')
  await close()
})

test.each([
  ['at once', 0],
  ['once it has slid away', 600],
])('closing ends the search and leaves the tab, also for who summons the shelf again %s', async (_when, wait) => {
  const { page, push, press, core, card, close } = await openShelf({
    clips: sampleClips(30).map((clip, place) => ({ ...clip, isPinned: place > 12 })),
  })
  await page.getByRole('tab', { name: 'Pinned' }).click()
  await page.keyboard.type('26')
  await card('(26)').waitFor()
  await card('(27)').waitFor({ state: 'detached' })
  await push('overlay:visibility', false)
  await expect.poll(() => core.callsOf('quickPaste:syncVisibleOrder').at(-1)).toEqual([[]])
  await page.waitForTimeout(wait)
  await push('overlay:visibility', true)
  await press('Enter')
  await expect.poll(() => core.callsOf('clipboard:paste')).toEqual([['clip-13']])
  expect(await page.getByRole('textbox', { name: 'Search clips' }).inputValue()).toBe('')
  await close()
})

test('names no shortcuts while the desktop lends none', async () => {
  let areLent = false
  const { page, push, close } = await openShelf({ answers: { 'shortcuts:areLent': () => areLent } })
  const named = async () => [
    (await page.locator('.clip-card kbd').count()) > 0,
    (await page.getByText('Shift+V · Esc').count()) > 0,
  ]
  await expect.poll(named).toEqual([false, false])
  areLent = true
  await push('overlay:visibility', true)
  await expect.poll(named).toEqual([true, true])
  await close()
})

test('opens on the last copy though a clip of a clock that goes ahead stands before it', async () => {
  const { push, selected, close } = await openShelf()
  await push('overlay:visibility', false)
  const now = Date.now()
  for (const [preview, createdAt] of [['ahead', now + 60_000] as const, ['just copied', now] as const]) {
    await push('clipboard:new', { ...sampleClips(1)[0]!, id: preview, preview, createdAt, updatedAt: createdAt })
    await push('clipboard:current', preview)
  }
  await push('overlay:visibility', true)
  expect(await selected().innerText()).toContain('just copied')
  // Pasted by its number after another clip, it is no new copy.
  await push('overlay:visibility', false)
  for (const id of ['ahead', 'just copied']) await push('clipboard:current', id)
  await push('overlay:visibility', true)
  expect(await selected().innerText()).toContain('ahead')
  await close()
})

test('takes the keys by which it is closed and those that come after, or the web view would lose the next one', async () => {
  const { page, push, close } = await openShelf()
  const takes = (name: string) =>
    page.evaluate((key) => !window.dispatchEvent(new KeyboardEvent('keydown', { key, cancelable: true })), name)
  expect(await takes('Shift')).toBe(true)
  expect(await takes('F9')).toBe(false)
  await push('overlay:visibility', false)
  await expect.poll(() => takes('F9')).toBe(true)
  await close()
})

test('the first letter typed stays when the window hears of its focus late', async () => {
  const { page, press, close } = await openShelf()
  await page.evaluate(() =>
    addEventListener('focusin', (event) => event.stopPropagation(), { capture: true, once: true }),
  )
  await press('n')
  const search = page.getByRole('textbox', { name: 'Search clips' })
  await search.evaluate((field) => field.dispatchEvent(new FocusEvent('focusin', { bubbles: true })))
  await press('o')
  expect(await search.inputValue()).toBe('no')
  await close()
})

describe('the pointer', () => {
  test('selects one, several and a range, and several are pasted in the order of their selection', async () => {
    const { page, core, card, press, close } = await openShelf()
    // The card that the shelf opened on was not chosen by anybody.
    await card('#3D7EFF')
      .or(card('COLOR'))
      .first()
      .click({ modifiers: ['Control'] })
    await card('typography').click({ modifiers: ['Control'] })
    await press('Enter')
    await expect.poll(() => core.callsOf('clipboard:pasteMany')).toEqual([[['clip-4', 'clip-1'], '\n', true]])
    await expect.poll(() => page.locator('.clip-card-marked').count()).toBe(0)
    await press('ArrowRight')
    await card('#3D7EFF')
      .or(card('COLOR'))
      .first()
      .click({ modifiers: ['Control'] })
    await press('Enter')
    await expect.poll(() => core.callsOf('clipboard:pasteMany')[1]?.[0]).toEqual(['clip-1', 'clip-4'])
    await expect.poll(() => page.locator('.clip-card-marked').count()).toBe(0)
    await press('ArrowRight')
    await card('Ready for review').click({ modifiers: ['Shift'] })
    expect(await page.locator('.clip-card-marked').count()).toBe(2)
    await close()
  })

  test('a double click on a card at the edge pastes that card', async () => {
    const { card, clipsOf, close } = await openShelf({ settings: { copyOnClick: false } })
    await card('fold<T').dblclick()
    await expect.poll(() => clipsOf('clipboard:paste')).toEqual(['export function fold'])
    await close()
  })
})

test('deletes with a way back, and says so', async () => {
  const { page, core, card, press, selected, close } = await openShelf()
  await press('ArrowRight', 'Delete')
  await page.getByText('Moved to Recently Deleted — restore from Settings within 30 days').waitFor()
  expect(await card('typography').count()).toBe(0)
  expect(await selected().innerText()).toContain('fold<T')
  await page.getByRole('button', { name: 'Undo' }).click()
  await card('typography').waitFor()
  expect(await selected().innerText()).toContain('typography')
  await press('Delete', 'Control+z')
  await card('typography').waitFor()
  expect(core.callsOf('clipboard:deleteMany')).toEqual([])
  await close()
})

describe('a long library', () => {
  const CARD = 280

  async function openLong(count: number, reducedMotion: 'reduce' | 'no-preference' = 'reduce') {
    const opened = await openShelf({ clips: sampleClips(count), reducedMotion })
    const strip = opened.page.locator('[data-scroller]')
    const { cards } = opened
    return {
      ...opened,
      /** Scrolls by so many cards as a quick wheel does, never faster than the next clips come. */
      scroll: (count: number) =>
        strip.evaluate(async (element, distance) => {
          const end = Math.max(0, element.scrollLeft + distance)
          while (element.scrollLeft !== end) {
            const step = Math.max(-2800, Math.min(2800, end - element.scrollLeft))
            element.scrollLeft += step
            await new Promise(requestAnimationFrame)
          }
        }, count * CARD),
      numberOf: async (place: number) => Number(/\((\d+)\)/.exec(await cards.nth(place).innerText())?.[1]),
    }
  }

  test('scrolls down and back with few cards built, each in its place', async () => {
    const { cards, scroll, numberOf, close } = await openLong(10_000)
    await scroll(600)
    expect(await cards.count()).toBeLessThan(14)
    expect(await numberOf(2)).toBe(601)
    await scroll(-600)
    expect(await cards.first().innerText()).toContain('Ready for review')
    await close()
  })

  test('after many clips were deleted the next one is in sight, and so is one brought back into another view', async () => {
    const { page, cards, card, press, selected, scroll, close } = await openLong(300, 'no-preference')
    await scroll(60)
    await cards.nth(2).click({ modifiers: ['Shift'] })
    await press('Delete')
    await card('Ready for review').waitFor({ state: 'detached' })
    const isInSight = () =>
      selected().evaluate((card) => {
        const { left, right } = card.getBoundingClientRect()
        return left >= 0 && right <= innerWidth
      })
    await expect.poll(isInSight).toBe(true)

    await page.getByRole('textbox', { name: 'Search clips' }).fill('coffee')
    await card('(78)').waitFor()
    await card('(78)').click()
    await press('Delete')
    await card('(78)').waitFor({ state: 'detached' })
    await page.getByRole('button', { name: 'Clear search' }).click()
    await card('(84)').waitFor()
    await page.getByRole('button', { name: 'Undo' }).click()
    await expect.poll(() => selected().innerText()).toContain('(78)')
    await expect.poll(isInSight).toBe(true)
    await close()
  })

  test('an arrow begins at what the user looks at, and later goes on from the chosen card', async () => {
    const { press, selected, scroll, numberOf, close } = await openLong(500)
    await scroll(30)
    const looked = await numberOf(2)
    await press('ArrowRight')
    const chosen = Number(/\((\d+)\)/.exec(await selected().innerText())?.[1])
    expect(Math.abs(chosen - looked)).toBeLessThanOrEqual(2)
    await scroll(-20)
    await press('ArrowRight')
    await expect.poll(() => selected().innerText()).toContain(`(${chosen + 1})`)
    await close()
  })

  test('a copy that arrives while the user looks at older clips moves nothing', async () => {
    const { page, card, push, cards, scroll, numberOf, close } = await openLong(500)
    await scroll(300)
    const looked = card(`(${await numberOf(3)})`)
    const before = await looked.boundingBox()
    await push('clipboard:new', { ...sampleClips(1)[0]!, id: 'new', createdAt: Date.now() + 60_000 })
    await page.waitForTimeout(50)
    expect(await looked.boundingBox()).toEqual(before)
    await scroll(-300)
    expect(await cards.count()).toBeGreaterThan(0)
    await close()
  })
})

test('in the sidebar nothing lies on the buttons below the clips', async () => {
  const { page, cards, press, close } = await openShelf({
    size: { width: 312, height: 720 },
    settings: { shelfLayout: 'vertical' },
    answers: { 'sync:getState': () => ({ ...SIGNED_OUT_STATE, userId: 'me' }) },
  })
  const expectAbove = async (upper: Locator, lower: Locator) => {
    const { y, height } = (await upper.boundingBox())!
    expect(y + height).toBeLessThanOrEqual((await lower.boundingBox())!.y)
  }
  await page.getByRole('button', { name: 'Got it' }).waitFor()
  await expectAbove(
    page.getByRole('button', { name: 'Send feedback' }),
    page.getByRole('button', { name: 'Keyboard shortcuts' }),
  )
  await press('Delete')
  await cards.nth(1).click({ modifiers: ['Control'] })
  await expectAbove(page.locator('.toast'), page.getByRole('toolbar', { name: 'Selected clips' }))
  await close()
})

test('says what is wrong when the library does not answer, and tries again', async () => {
  const { page, core, close } = await pages.open({
    answers: { 'clipboard:search': () => Promise.reject(new Error('The library is being repaired.')) },
  })
  await page.getByText('The library is being repaired.').waitFor()
  core.answers = {}
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.locator('.clip-card').first().waitFor()
  await close()
})

test.each([
  ['text', { type: 'text', metadata: { color: 5 as never, plainText: 5 as never } }],
  ['source', { sourceApp: 5 as never }],
] as const)('a clip whose %s cannot be drawn leaves the others there, and can be deleted', async (_what, fault) => {
  const clips = sampleClips()
  clips[1] = { ...clips[1]!, ...fault }
  const { core, card, press, close } = await openShelf({ clips })
  await card('This clip cannot be shown').waitFor()
  await card('Ready for review').waitFor()
  await press('ArrowRight', 'Delete')
  await card('This clip cannot be shown').waitFor({ state: 'detached' })
  expect(core.callsOf('diagnostics:rendererError')).toHaveLength(1)
  await close()
})

test('draws no vector picture that the core could not draw', async () => {
  const svg = 'data:image/svg+xml;base64,PHN2ZyB4bWxucz0iaHR0cDovL3d3dy53My5vcmcvMjAwMC9zdmciLz4='
  const [clip, ...others] = sampleClips()
  const picture = { ...clip!, type: 'image' as const, content: svg, metadata: { thumbnailError: true } }
  const { page, press, close } = await openShelf({ clips: [picture, ...others] })
  await page.getByRole('img', { name: 'Image preview unavailable' }).waitFor()
  await press('ArrowLeft', 'Space')
  await page.getByRole('dialog', { name: 'Preview' }).waitFor()
  expect(await page.locator('img[src^="data:image/svg"]').count()).toBe(0)
  await close()
})
