import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { CARD_SIZES, type CardSize } from '../../../packages/shared/app-constants.ts'
import { startPages } from '../../../test/page-fixture.ts'
import { sampleCards } from '../../../test/sample-cards.ts'
import { toClip } from '../../../test/sample-library.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

type Options = NonNullable<Parameters<typeof pages.open>[0]>

async function openCards({ settings, ...options }: Options) {
  const opened = await pages.open({ settings: { copyOnClick: false, ...settings }, ...options })
  const cards = opened.page.locator('.clip-card')
  await cards.first().waitFor()
  return { ...opened, cards }
}

const cardSizes = Object.keys(CARD_SIZES) as CardSize[]

test.each(cardSizes)('every kind of clip fits its %s card, also while it is on the clipboard', async (cardSize) => {
  const clips = sampleCards()
  const size = { width: clips.length * 290, height: CARD_SIZES[cardSize].height + 158 }
  const { page, push, problems, close } = await openCards({ clips, size, settings: { cardSize } })
  const cutOff = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('.clip-card')].flatMap((card) => {
        const parts = [...card.querySelectorAll('.card-well, .card-text, .card-file, .card-meta')]
        const over = parts.filter((part) => part.scrollHeight > part.clientHeight + 1).map((part) => part.className)
        return over.length > 0 ? [`${card.getAttribute('aria-label')}: ${over}`] : []
      }),
    )
  expect(await cutOff()).toEqual([])
  const overOnClipboard = []
  for (const { id } of clips) {
    await push('clipboard:current', id)
    overOnClipboard.push(...(await cutOff()))
  }
  expect(overOnClipboard).toEqual([])
  expect(problems).toEqual([])
  await close()
})

describe('a sensitive clip', () => {
  const secret = { ...sampleCards(['secret'])[0]!, id: 'secret', createdAt: Date.now() + 1000 }

  test('that comes up under a resting pointer stays hidden until the pointer returns', async () => {
    const { page, push, cards, close } = await openCards({ clips: sampleCards(['text', 'code']) })
    // What is only blurred could still be read out.
    const look = () =>
      page
        .locator('.clip-card', { hasText: 'Sensitive' })
        .locator('.secret-part')
        .evaluate((part) => [getComputedStyle(part).filter !== 'none', part.textContent.includes('correct-horse')])
    const [HIDDEN, SHOWN] = [
      [true, false],
      [false, true],
    ]
    const place = (await cards.first().boundingBox())!
    const rest = () => page.mouse.move(place.x + 60, place.y + 120)
    await rest()
    await push('clipboard:new', secret)
    await page.waitForTimeout(400)
    expect(await look()).toEqual(HIDDEN)
    await page.mouse.move(5, 5)
    await rest()
    await expect.poll(look).toEqual(SHOWN)
    // Nothing lies above the text then.
    await expect.poll(() => page.locator('.card-badge').evaluate((badge) => getComputedStyle(badge).opacity)).toBe('0')

    await page.keyboard.press('Home')
    await page.keyboard.press('ArrowRight')
    await page.keyboard.press('Space')
    await page.getByRole('dialog', { name: 'Preview' }).waitFor()
    await page.mouse.move(5, 5)
    await rest()
    await page.keyboard.press('Space')
    await page.mouse.move(place.x + 61, place.y + 120)
    await page.waitForTimeout(200)
    expect(await look()).toEqual(HIDDEN)
    await close()
  })

  test('is neither read out nor previewed, and names no page and no address', async () => {
    const page = 'https://bank.example/login'
    const entities = { addresses: ['1 Bank Street'] }
    const metadata = { sensitive: true, sourceUrl: page, sourceLocation: page, entities }
    const opened = await openCards({ clips: [...sampleCards(['text']), { ...secret, createdAt: 0, metadata }] })
    const card = opened.cards.nth(1)
    expect(await card.getAttribute('aria-label')).toBe('text, sensitive, from Terminal')
    expect(await card.innerHTML()).not.toMatch(/bank.example|Bank Street/)
    await opened.page.keyboard.press('Space')
    await opened.page.keyboard.press('ArrowRight')
    const preview = opened.page.getByRole('dialog', { name: 'Preview' })
    await preview.getByText('Sensitive clips have no preview').waitFor()
    expect(await preview.innerHTML()).not.toContain('correct-horse')
    await opened.close()
  })
})

test('no site is asked for the icon of a link that others shared', async () => {
  const { page, core, push, close } = await openCards({ clips: sampleCards(['text']) })
  const asked: string[] = []
  page.on('request', (request) => asked.push(request.url()))
  core.clips = [false, true].map((shared, place) => {
    const address = `https://${shared ? 'shared' : 'own'}.example/`
    return toClip({ ago: place, type: 'url', content: address, preview: address, metadata: { shared } }, place)
  })
  await push('clipboard:refresh')
  await page.locator('.clip-card', { hasText: 'shared.example' }).waitFor()
  await expect.poll(() => asked.filter((address) => address.includes('own.example'))).not.toEqual([])
  expect(asked.filter((address) => address.includes('shared.example'))).toEqual([])
  await close()
})

test('markup in clips runs nothing and loads nothing, on cards and in previews', async () => {
  const hostile = `<div><img src="https://spy.example/a.png" onerror="pwned = 1"><script>pwned = 1</script>
    <iframe src="https://spy.example"></iframe><a href="https://spy.example" autofocus onfocus="pwned = 1">Hi</a></div>`
  const types = ['text', 'code', 'html', 'richtext'] as const
  const clips = types.map((type, place) =>
    toClip({ ago: place, type, title: hostile, preview: hostile, content: hostile }, place),
  )
  const { page, close } = await openCards({ clips })
  const asked: string[] = []
  page.on('request', (request) => asked.push(request.url()))
  await page.keyboard.press('Space')
  for (const _ of types) {
    await page.getByRole('dialog', { name: 'Preview' }).getByText('Hi').first().waitFor()
    await page.waitForTimeout(50)
    await page.keyboard.press('ArrowRight')
  }
  expect(await page.evaluate(() => 'pwned' in globalThis)).toBe(false)
  expect(asked.filter((url) => url.includes('spy.example'))).toEqual([])
  await close()
})

describe('the pointer on a card', () => {
  test('a double click is one paste, whatever a click does', async () => {
    for (const settings of [{ copyOnClick: true }, { pasteOnClick: true }]) {
      const { core, cards, close } = await openCards({ clips: sampleCards(['text', 'log', 'address']), settings })
      await cards.nth(1).dblclick({ position: { x: 60, y: 80 } })
      await expect.poll(() => core.callsOf('clipboard:paste')).toEqual([['clip-1']])
      // A copy of its own, which waits for the second press, would close the shelf under it.
      await cards.first().page().waitForTimeout(350)
      expect(core.callsOf('clipboard:copy')).toEqual([])
      await close()
    }
  })

  test('leaves a clip alone that a key deletes right behind the click', async () => {
    const { page, core, cards, close } = await openCards({
      clips: sampleCards(['text', 'log']),
      settings: { copyOnClick: true },
    })
    await cards.first().click({ position: { x: 60, y: 80 } })
    await page.keyboard.press('Delete')
    await page.waitForTimeout(350)
    expect(await cards.count()).toBe(1)
    expect(core.callsOf('clipboard:copy')).toEqual([])
    await close()
  })

  test('closes an open menu without pasting the clip below, which the next click does', async () => {
    const { page, core, cards, close } = await openCards({
      clips: sampleCards(['text']),
      settings: { pasteOnClick: true },
    })
    await page.locator('button', { hasText: 'All types' }).click()
    await cards.first().click({ position: { x: 60, y: 80 } })
    expect(await page.locator('.popover').count()).toBe(0)
    expect(core.callsOf('clipboard:paste')).toEqual([])
    await page.waitForTimeout(500)
    await cards.first().click({ position: { x: 60, y: 80 } })
    await expect.poll(() => core.callsOf('clipboard:paste')).toHaveLength(1)
    await close()
  })

  test('its buttons do what they say and leave the card alone', async () => {
    const { page, core, cards, close } = await openCards({
      clips: sampleCards(['text', 'link', 'address', 'document', 'failed upload']),
      settings: { copyOnClick: true, mapsProvider: 'google' },
      answers: {
        'clipboard:downloadFile': async () => {
          await new Promise((resolve) => setTimeout(resolve, 100))
          return { ok: true, path: '/home/robin/Downloads/a.pdf' }
        },
        'clipboard:retryTransfer': () => ({ ok: false, error: 'Sign in first' }),
      },
    })
    await cards.nth(1).getByRole('button', { name: 'Open' }).dblclick()
    await cards.nth(2).getByRole('button', { name: 'Map' }).click()
    await expect
      .poll(() => core.callsOf('shell:openExternal').map(([url]) => new URL(String(url)).hostname))
      .toEqual(['typography.example', 'typography.example', 'www.google.com'])

    await cards.nth(3).getByRole('button', { name: 'Download' }).click()
    await cards.nth(3).getByRole('button', { name: 'Download' }).dblclick()
    await page.getByText('Saved to /home/robin/Downloads/a.pdf').waitFor()
    expect(core.callsOf('clipboard:downloadFile')).toEqual([['clip-3', { skipConfirm: true }]])
    await cards.nth(4).getByRole('button', { name: 'Sync failed' }).click()
    await page.getByText('Sign in first').waitFor()

    expect(core.callsOf('clipboard:copy').concat(core.callsOf('clipboard:paste'))).toEqual([])
    expect(await cards.first().getAttribute('aria-current')).toBe('true')
    await close()
  })
})

test('a video whose picture cannot be had still looks like one', async () => {
  const [link] = sampleCards(['link'])
  const url = 'https://www.youtube.com/watch?v=aaaaaaaaaaa'
  const clip = { ...link!, content: url, preview: url, metadata: { url, thumbnail: 'data:image/png;base64,AAAA' } }
  const { page, cards, close } = await openCards({ clips: [clip] })
  await page.locator('.video-still-missing').waitFor()
  await cards.getByRole('button', { name: 'Preview video' }).waitFor()
  expect(await cards.getByRole('img', { name: 'Image preview unavailable' }).count()).toBe(0)
  await close()
})

test('a tooltip goes when the pointer leaves the window, and comes for none that only rests', async () => {
  const { page, cards, push, close } = await openCards({ clips: sampleCards(['text', 'log']) })
  const tooltip = page.locator('.tooltip')
  const device = cards.nth(1).locator('.card-device')
  await device.hover()
  await tooltip.waitFor()
  await page.locator('html').dispatchEvent('pointerleave')
  await tooltip.waitFor({ state: 'detached' })
  // The next clip's device comes to lie under the pointer.
  await push('clipboard:deleted', ['clip-0'])
  await push('clipboard:new', { ...sampleCards(['text'])[0]!, id: 'new', createdAt: Date.now() + 1000 })
  await page.waitForTimeout(700)
  expect(await tooltip.count()).toBe(0)
  await close()
})

test('a card that was dragged away does not look pointed at until the pointer is back', async () => {
  const { page, cards, close } = await openCards({ clips: sampleCards(['text', 'log']) })
  const isLifted = () => cards.nth(1).evaluate((card) => getComputedStyle(card).transform !== 'none')
  await cards.nth(1).hover()
  await expect.poll(isLifted).toBe(true)
  await cards.nth(1).dispatchEvent('dragend')
  await expect.poll(isLifted).toBe(false)
  await page.mouse.move(450, 200)
  await expect.poll(isLifted).toBe(true)
  await close()
})

test('pictures are dragged as files, anything else as text', async () => {
  const { page, core, cards, push, close } = await openCards({
    clips: sampleCards(['text', 'picture', 'document', 'log']),
  })
  const drag = (place: number) =>
    cards.nth(place).evaluate((card) => {
      const dataTransfer = new DataTransfer()
      const event = new DragEvent('dragstart', { dataTransfer, bubbles: true, cancelable: true })
      return { taken: !card.dispatchEvent(event), plain: dataTransfer.getData('text/plain') }
    })
  await cards.nth(1).click({ position: { x: 60, y: 215 } })
  await cards.nth(2).click({ position: { x: 60, y: 100 }, modifiers: ['Control'] })
  expect((await drag(2)).taken).toBe(true)
  await expect.poll(() => core.callsOf('clipboard:dragStart')).toEqual([[['clip-1', 'clip-2']]])
  await push('clipboard:dragEnded')
  expect(await drag(3)).toMatchObject({ taken: false, plain: expect.stringContaining('connection refused') })
  expect(core.callsOf('clipboard:dragStart')).toHaveLength(1)
  expect(await page.locator('.clip-card-marked').count()).toBe(2)
  await close()
})

describe('the preview', () => {
  test('shows a long text as far as anybody reads, also one that came without its content', async () => {
    const [long] = sampleCards(['log'])
    const whole = { ...long!, content: 'word '.repeat(10_000) }
    const { page, close } = await openCards({
      clips: [{ ...whole, content: '' }],
      answers: { 'clipboard:get': () => whole },
    })
    await page.keyboard.press('Space')
    const text = page.locator('.preview-text')
    await expect.poll(async () => (await text.textContent())?.length).toBe(20_000)
    await page.getByRole('button', { name: 'Close preview' }).click()
    expect(await text.count()).toBe(0)
    await close()
  })

  test('names the files that were copied', async () => {
    const [film] = sampleCards(['video'])
    const files = { ...film!, content: '["/home/ann/table.xlsx","/home/ann/trip.mp4"]', metadata: {} }
    const { page, close } = await openCards({ clips: [files] })
    await page.keyboard.press('Space')
    await expect.poll(() => page.locator('.preview-text').innerText()).toBe('table.xlsx\ntrip.mp4')
    await close()
  })

  test('never shows the film of the clip before', async () => {
    const answers: Record<string, () => void> = {}
    const { page, close } = await openCards({
      clips: ['first', 'second'].map((id) => ({ ...sampleCards(['video'])[0]!, id })),
      answers: {
        'clipboard:resolveMedia': (id) =>
          new Promise((resolve) => {
            answers[id] = () => resolve({ kind: 'file', url: `blob:${id}` })
          }),
      },
    })
    const film = page.locator('.preview video')
    await page.keyboard.press('Space')
    await expect.poll(() => Object.keys(answers)).toEqual(['first'])
    await page.keyboard.press('ArrowRight')
    await expect.poll(() => Object.keys(answers)).toEqual(['first', 'second'])
    answers.first!()
    await page.waitForTimeout(50)
    expect(await film.count()).toBe(0)
    answers.second!()
    await expect.poll(() => film.getAttribute('src')).toBe('blob:second')
    await close()
  })

  test('plays a film that arrives while it is open', async () => {
    const [film] = sampleCards(['video'])
    const { page, core, push, close } = await openCards({
      clips: [film!],
      answers: { 'clipboard:resolveMedia': () => null },
    })
    await page.keyboard.press('Space')
    await page.getByText('This video isn’t available to preview yet.').waitFor()
    core.answers['clipboard:resolveMedia'] = () => ({ kind: 'file', url: 'blob:film' })
    await push('clipboard:updated', {
      ...film!,
      metadata: { ...film!.metadata, fileTransfers: [{ state: 'ready', updatedAt: 0 }] },
    })
    await expect.poll(() => page.locator('.preview video').getAttribute('src')).toBe('blob:film')
    await close()
  })
})
