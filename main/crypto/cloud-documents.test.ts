import { expect, it } from 'vitest'
import { readClipDocument } from '../../packages/shared/cloud-clip-document.ts'
import {
  buildE2eeCloudClipboardDocument,
  decryptCloudCollectionDocument,
  decryptCloudRow,
  openSnippetTexts,
  wrapClipboardDocForE2ee,
  wrapCollectionDocForE2ee,
  wrapSnippetDocForE2ee,
} from './cloud-documents.ts'
import { decryptString, encryptString, randomSyncKey } from './envelopes.ts'

const key = randomSyncKey()
const clip = readClipDocument({
  id: 'c1',
  fields: {
    type: 'text',
    content: 'The secret plan',
    preview: 'The secret',
    title: '',
    metadata: { pageTitle: 'secret page' },
    hash: 'h1',
    sourceApp: 'Secret Notes',
    deviceName: 'secret laptop',
    createdAt: 5,
  },
})

it('seals all of a clip that can be read, and opens to the same clip', () => {
  const sealed = buildE2eeCloudClipboardDocument(clip, key, '')
  expect(JSON.stringify(sealed)).not.toMatch(/secret/i)
  expect(sealed).toMatchObject({ hash: 'h1', e2eeKeyId: 'legacy', captureOrigin: 'clipboard', enc: { title: '' } })
  expect(decryptCloudRow({ ...sealed }, key)).toMatchObject({
    content: clip.content,
    preview: clip.preview,
    title: '',
    sourceApp: 'Secret Notes',
    deviceName: 'secret laptop',
    metadata: { pageTitle: 'secret page', sourceApp: 'Secret Notes', syncedFrom: 'secret laptop' },
    enc: null,
  })
})

it('skips a clip that does not open, instead of showing its ciphertext', () => {
  const sealed = buildE2eeCloudClipboardDocument(clip, key, 'k1')
  expect(decryptCloudRow(sealed, null)).toBeNull()
  expect(decryptCloudRow(sealed, randomSyncKey())).toBeNull()
  const swapped = { ...sealed.enc, metadata: encryptString(randomSyncKey(), '{}') }
  expect(decryptCloudRow({ ...sealed, enc: swapped }, key)).toBeNull()
  expect(decryptCloudRow({ ...sealed, enc: { ...sealed.enc, metadata: '' } }, key)?.metadata).toEqual({})
})

it('tells screenshots from other copies, and nothing more', () => {
  const originOf = (sourceApp: string | null) =>
    buildE2eeCloudClipboardDocument({ ...clip, sourceApp }, key, 'k1').captureOrigin
  expect(['SCREENSHOTS', 'Screen Recordings', 'Mail', null].map(originOf)).toEqual([
    'screenshot',
    'screenshot',
    'clipboard',
    undefined,
  ])
})

it('finishes half-sealed clips without losing what they had sealed', () => {
  const sealed = buildE2eeCloudClipboardDocument(clip, key, 'k1')
  expect(wrapClipboardDocForE2ee(sealed, key, 'k1')).toBeNull()
  const half = { ...sealed, deviceName: 'old phone' }
  const whole = wrapClipboardDocForE2ee(half, key, 'k1')
  expect(whole).toMatchObject({ deviceName: '', enc: { content: sealed.enc.content } })
  expect(decryptCloudRow(whole!, key)?.metadata).toMatchObject({ pageTitle: 'secret page', deviceName: 'old phone' })
  expect(wrapClipboardDocForE2ee(half, randomSyncKey(), 'k1')).toBeNull()
})

it('seals snippets and collections', () => {
  const snippet = wrapSnippetDocForE2ee({ id: 's1', trigger: ';sig', body: 'Bye', updatedAt: 3 }, key, 'k1')
  expect(snippet).toMatchObject({ id: 's1', trigger: '', body: '', name: '', updatedAt: 3, e2eeKeyId: 'k1' })
  expect(openSnippetTexts(snippet.enc, key)).toEqual({ trigger: ';sig', body: 'Bye', name: '' })
  expect(openSnippetTexts(snippet.enc, randomSyncKey())).toBeNull()

  const plain = { id: 'g1', name: 'Work', rules: null, deviceName: 'laptop' }
  const collection = wrapCollectionDocForE2ee(plain, key, 'k1')
  expect(collection).toMatchObject({ id: 'g1', name: '', rules: null, deviceName: '' })
  expect(decryptString(key, collection.enc.rules)).toBe('null')
  expect(decryptCloudCollectionDocument(collection, key)).toMatchObject({ name: 'Work', rules: null, enc: null })
  expect(decryptCloudCollectionDocument(collection, null)).toBeNull()
  expect(decryptCloudCollectionDocument(plain, null)).toBe(plain)
})
