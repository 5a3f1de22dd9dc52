import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, expect, it } from 'vitest'
import { AssetStore } from './asset-store.ts'
import { formatItem } from '../clipboard/write-clipboard.ts'
import { temporaryPictures, withKeptPictures } from './pictures-in-text.ts'

const folder = mkdtempSync(join(tmpdir(), 'vellumate-text-'))
afterAll(() => rmSync(folder, { recursive: true }))

it('pastes a text with its pictures after the program has ended that it was copied in, and reads no other files', async () => {
  const [picture, other] = ['lu12x.tmp/a.png', 'private.png'].map((name) => join(folder, name)) as [string, string]
  mkdirSync(join(folder, 'lu12x.tmp'))
  writeFileSync(picture, 'picture')
  writeFileSync(other, 'private')
  const img = (path: string) => `<img src="${pathToFileURL(path)}" width="9"/>`
  const content = `<p>Plan ${img(picture)} ${img(picture)} ${img(other)}</p>`
  const paths = temporaryPictures({ type: 'html', content })
  expect(paths).toEqual([picture])
  const asset = await new AssetStore({ rootDir: join(folder, 'kept') }).prepareOne('clip', picture, 0)
  rmSync(picture)
  const inlined = `<img src="data:image/png;base64,${btoa('picture')}" width="9"/>`
  const clip = { type: 'html' as const, content, metadata: { localAssets: [asset] } }
  expect(await withKeptPictures(clip)).toBe(`<p>Plan ${inlined} ${inlined} ${img(other)}</p>`)
  expect(await withKeptPictures(formatItem(clip, 'clean').item)).toContain('src="data:image/png')
})

it.each([
  'lu1.tmp/..%5Cx',
  'lu1.tmp/..',
  'lu1.tmp/..\\private',
  'private#/lu1.tmp/x',
  'private?/lu1.tmp/x',
  '%2F/lu1.tmp/x',
])('reads no file that a page names in the way of a temporary picture: %s', (name) => {
  const content = `<img src="file:///home/${name}">`
  expect(temporaryPictures({ type: 'html', content })).toEqual([])
})
