import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import sharp from 'sharp'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { ClipboardFlavours } from '../../../platform/clipboard.ts'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import type { Tools } from '../../core/processes.ts'
import { filenamesPlist, parseFilenamesPlist } from './copied-files.ts'
import { isRichHtml } from './read-clipboard.ts'
import { SharedClipboard } from './shared-clipboard.ts'

const noTools: Tools = { platform: 'linux', run: async () => ({ ok: false, stdout: Buffer.alloc(0) }) }
const picture = (side: number) =>
  sharp({ create: { width: side, height: side, channels: 3, background: '#3366cc' } })
    .png()
    .toBuffer()
const utf8 = (text: string) => Buffer.from(text)

let folder = ''
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vellumate-read-'))
  process.env.XDG_CONFIG_HOME = folder
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

function read(flavours: ClipboardFlavours, tools = noTools) {
  const { clipboard } = createMemoryDesktop()
  clipboard.copy(flavours)
  return new SharedClipboard(clipboard, tools).read()
}

describe('a copied text', () => {
  const long = 'x'.repeat(300)
  it.each([
    [{ text: ' https://a.example/x?q=1 \n' }, 'url', 'https://a.example/x?q=1', 'a.example'],
    [{ text: 'https://a.example/1\nhttps://a.example/2' }, 'text', undefined, 'https://a.example/1'],
    [{ text: 'mailto:a@b.example' }, 'text', undefined, 'mailto:a@b.example'],
    [{ text: '\n\n' }, 'text', undefined, 'Text'],
    [{ text: '\n  \nDear Ada\nhello' }, 'text', undefined, 'Dear Ada'],
    [{ text: 'const a = 1;\nfunction f() { return a; }\n' }, 'code', undefined, 'const a = 1;'],
    [{ text: long }, 'text', undefined, `${'x'.repeat(60)}…`],
    [{ text: 'a b', raw: { 'text/rtf': utf8('{\\rtf1}') } }, 'richtext', undefined, 'a b'],
    [{ text: 'a b', html: '<b>a</b> b' }, 'text', undefined, 'a b'],
    [{ text: `<html><p>Hi &amp; bye</p></html>` }, 'text', undefined, '<html><p>Hi &amp; bye</p></html>'],
    [
      { text: '<html><p>Hi</p></html>', html: '<b>&lt;html>&lt;p>Hi&lt;/p>&lt;/html></b>' },
      'text',
      undefined,
      '<html><p>Hi</p></html>',
    ],
    [{ text: '<html><p>Hi &amp; bye</p></html>', html: '<p>Hi &amp; bye</p>' }, 'text', 'Hi & bye', 'Hi & bye'],
    [{ text: 'a b', html: '<table><tr><td>a<td>b</table>' }, 'html', '<table><tr><td>a<td>b</table>', 'a b'],
    [{ html: '<p>only <b>this</b></p>' }, 'html', '<p>only <b>this</b></p>', 'only this'],
    [{ text: 'C:\\new plan.txt\r\nC:\\b' }, 'text', undefined, 'C:\\new plan.txt'],
  ] as const)('%j is a clip of type "%s"', async (flavours, type, content, title) => {
    const clip = await read(flavours)
    expect(clip).toMatchObject({ type, content: content ?? flavours.text, title })
  })

  it('carries its HTML along up to a size', async () => {
    const html = `<b>${'a'.repeat(299_993)}</b>`
    expect((await read({ text: 'a', html }))?.metadata.html).toBe(html)
    expect((await read({ text: 'a', html: `${html}b` }))?.metadata).toEqual({ length: 1 })
  })

  it('is none when the owner offers nothing', async () => {
    expect(await read({})).toBeNull()
    expect(await read({ text: '', html: '' })).toBeNull()
  })
})

describe('copied files', () => {
  it('are all of them while one exists, by whichever list the file manager offers', async () => {
    const file = join(folder, 'a & ü.txt')
    writeFileSync(file, 'a')
    mkdirSync(join(folder, 'sub'))
    const uris = [file, join(folder, 'gone'), join(folder, 'sub')].map((path) => pathToFileURL(path).href)
    const paths = [file, join(folder, 'gone'), join(folder, 'sub')]
    const lists: Record<string, Buffer>[] = [
      { 'text/uri-list': utf8(`# list\r\n${uris.join('\r\n')}\r\nhttps://a.example/\r\n`) },
      { 'x-special/gnome-copied-files': utf8(`cut\n${uris.join('\n')}`) },
    ]
    for (const raw of lists) {
      const clip = await read({ text: 'Look at these', raw })
      expect(clip).toMatchObject({ type: 'file', content: JSON.stringify(paths), title: '3 files' })
      expect(clip?.metadata).toMatchObject({ paths, count: 3, companionPlainText: 'Look at these' })
    }
  })

  it('may have names in an old encoding', async () => {
    writeFileSync(Buffer.concat([utf8(`${folder}/caf`), Buffer.from([0xe9])]), '')
    const raw = { 'text/uri-list': utf8(`file://${folder}/caf%E9\n`) }
    expect((await read({ raw }))?.metadata.paths).toEqual([`${folder}/caf\ufffd`])
    expect(await read({ raw: { 'text/uri-list': utf8(`file://${folder}/gone%E9\n`) } })).toBeNull()
  })

  it('come from the pasteboard on macOS, by names or by asking once', async () => {
    const file = join(folder, 'a&b <1>.txt')
    writeFileSync(file, 'a')
    expect(parseFilenamesPlist(filenamesPlist([file, '/b']))).toEqual([file, '/b'])
    const runs: string[] = []
    const tools: Tools = {
      platform: 'darwin',
      run: async (tool, args) => {
        const isFileQuery = args[1]?.includes('readObjectsForClasses')
        if (isFileQuery) runs.push(tool)
        return { ok: true, stdout: utf8(isFileQuery ? `${file}\n/gone\n` : '') }
      },
    }
    const named = { NSFilenamesPboardType: utf8(filenamesPlist([file])) }
    expect((await read({ raw: named }, tools))?.metadata.paths).toEqual([file])
    expect(runs).toEqual([])

    const { clipboard } = createMemoryDesktop()
    const shared = new SharedClipboard(clipboard, tools)
    clipboard.copy({ raw: { 'public.file-url': utf8('file:///.file/id=1') } })
    expect((await shared.read())?.title).toBe('a&b <1>.txt')
    expect((await shared.read())?.metadata.paths).toEqual([file])
    expect(runs).toEqual(['osascript'])
  })

  it('come from PowerShell on Windows, else from the flavour itself', async () => {
    const raw = { FileNameW: Buffer.from('C:\\a.txt\0\0', 'utf16le') }
    const tools: Tools = { ...noTools, platform: 'win32' }
    expect((await read({ raw }, tools))?.metadata.paths).toEqual(['C:\\a.txt'])
    const titleOf = async (text: string) => (await read({ text }, tools))?.title
    expect(await titleOf('C:\\new plan.txt\r\nD:\\b\r\n')).toBe('2 files')
    expect(await titleOf('C:\\new plan.txt is the one\nto keep')).toBe('C:\\new plan.txt is the one')
    const answering: Tools = { ...tools, run: async () => ({ ok: true, stdout: utf8('C:\\ü.txt\r\nC:\\b\r\n') }) }
    expect((await read({ raw }, answering))?.metadata.paths).toEqual(['C:\\ü.txt', 'C:\\b'])
  })
})

describe('a copied picture', () => {
  const remote = '<img src="https://a.example/photo.jpg" alt="A photo">'
  it('is kept byte for byte, and wins over the HTML around it', async () => {
    const png = await picture(200)
    const clip = await read({ image: png, html: remote })
    expect(clip).toMatchObject({ type: 'image', metadata: { width: 200, height: 200, size: png.length } })
    expect(clip?.content).toBe(`data:image/png;base64,${png.toString('base64')}`)
    expect(clip?.rawHash).toMatch(/^[\da-f]{64}$/)
  })

  it('is no more than a rendering beside the cells of a spreadsheet', async () => {
    const html = '<table><tr><td>1<td>2</table>'
    const clip = await read({ image: await picture(200), html, text: '1\t2' })
    expect(clip).toMatchObject({ type: 'html', content: html, metadata: { plainText: '1\t2' } })
  })

  it('leaves a text its pictures, one or several', async () => {
    const inline = `<img src="data:image/png;base64,${(await picture(20)).toString('base64')}">`
    const html = `<p>Before ${inline} between ${inline}</p>`
    for (const image of [undefined, await picture(200)])
      expect(await read({ image, html, text: 'Before between' })).toMatchObject({ type: 'html', content: html })
    expect(await read({ html: `${inline}<br>${inline}` })).toMatchObject({ type: 'file', title: '2 photos' })
  })

  it('gives way to the one on the web that it only stands for', async () => {
    const clip = await read({ image: await picture(16), html: remote })
    expect(clip).toMatchObject({
      type: 'image',
      content: '',
      metadata: { pendingImageSrcs: ['https://a.example/photo.jpg'] },
    })
  })

  it('may be one of several on the web, or lie inside the HTML', async () => {
    const several = await read({ html: `${remote}<img src="https://a.example/2.png">` })
    expect(several).toMatchObject({ type: 'file', content: '[]', title: '2 photos', metadata: { count: 2 } })
    const inline = `data:image/png;base64,${(await picture(20)).toString('base64')}`
    expect(await read({ html: `<img src="${inline}">` })).toMatchObject({ type: 'image', content: inline })
  })

  it('may be SVG, as a flavour or inside HTML', async () => {
    const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><path d="M0 0h9v9z"/></svg>'
    const expected = { type: 'image', metadata: { svg: true }, content: `data:image/svg+xml;base64,${btoa(svg)}` }
    expect(await read({ text: svg, raw: { 'image/svg+xml': utf8(svg) } })).toMatchObject(expected)
    expect(await read({ html: `<div>${svg}</div>` })).toMatchObject(expected)
  })
})

it.each([
  ['<p>a <b>b</b></p>', false],
  ['<head><title><img></title></head><!-- <table> --><style>td{}</style>', false],
  ['<p><IMG src="a"></p>', true],
  ['<thead>', true],
  ['<tracker>', false],
])('finds %s rich: %s', (html, rich) => expect(isRichHtml(html)).toBe(rich))
