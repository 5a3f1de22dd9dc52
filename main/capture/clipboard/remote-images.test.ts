import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { fetchRemoteImageBuffer, inlineHtmlImages, remoteImageRequestHeaders } from './remote-images.ts'

/** The servers of these tests stand on this computer, where no copied page may send the program. */
const network = vi.hoisted(() => ({ isPrivate: false }))
vi.mock('../sources/public-addresses.ts', () => ({ isPrivateAddress: () => network.isPrivate }))

let picture: Buffer
let sent = 0
let origin: string

const server = createServer((request, response) => {
  if (request.url === '/moved.png') response.writeHead(302, { location: '/a.png?size=1&kind=2' }).end()
  else if (request.url === '/a.png?size=1&kind=2')
    response.writeHead(200, { 'content-length': picture.length }).end(picture)
  else if (request.url === '/page') response.end('<p>No picture, but long enough for one</p>')
  else if (request.url === '/endless') {
    const chunk = Buffer.alloc(1_000_000)
    const more = () => {
      sent += chunk.length
      if (!response.destroyed) response.write(chunk, more)
    }
    response.write(picture, more)
  } else response.writeHead(404).end(picture)
})

beforeAll(async () => {
  picture = await sharp({ create: { width: 60, height: 40, channels: 3, background: 'red' } })
    .jpeg()
    .toBuffer()
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => {
  server.closeAllConnections()
  server.close()
})

it('fetches a picture as it was sent, telling how far it is', async () => {
  const progress: number[][] = []
  const source = `${origin}/a.png?size=1&amp;kind=2`
  expect(await fetchRemoteImageBuffer(source, (...step) => progress.push(step))).toEqual(picture)
  expect(progress.at(-1)).toEqual([picture.length, picture.length])
  expect(await fetchRemoteImageBuffer(`${origin}/moved.png`)).toEqual(picture)
  expect(await fetchRemoteImageBuffer(`DATA:image/jpeg;base64,${picture.toString('base64')}`)).toEqual(picture)
})

it('takes nothing that is no picture, missing or elsewhere', async () => {
  for (const source of [
    `${origin}/page`,
    `${origin}/gone`,
    'http://127.0.0.1:1/',
    'file:///etc/hostname',
    'data:text/plain,x',
  ])
    expect(await fetchRemoteImageBuffer(source)).toBeNull()
})

it('calls no device in the network of the user', async () => {
  network.isPrivate = true
  expect(await fetchRemoteImageBuffer(`${origin}/a.png?size=1&kind=2`)).toBeNull()
  network.isPrivate = false
})

it('stops a download that grows too large', async () => {
  expect(await fetchRemoteImageBuffer(`${origin}/endless`)).toBeNull()
  const soon = sent
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(sent).toBeLessThan(soon + 3_000_000)
})

it('puts pictures into HTML only where they stand as pictures', async () => {
  const html = `<a href="${origin}/moved.png"><img class="x" src='${origin}/moved.png'></a><img src="${origin}/gone">`
  const inlined = await inlineHtmlImages(html)
  expect(inlined).toMatch(/^<a href="http[^"]+\/moved\.png"><img class="x" src="data:image\/png;base64,[^"]+"><\/a>/)
  expect(inlined).toContain(`<img src="${origin}/gone">`)
})

it('asks as a page of the picture would', () => {
  expect(remoteImageRequestHeaders('https://img.example.com/a')).toMatchObject({ Referer: 'https://img.example.com/' })
  expect(remoteImageRequestHeaders('https://img.example.com/a')).not.toHaveProperty('Origin')
  const chat = { Referer: 'https://chatgpt.com/', Origin: 'https://chatgpt.com' }
  expect(remoteImageRequestHeaders('https://files.oaiusercontent.com/a')).toMatchObject(chat)
  expect(remoteImageRequestHeaders('https://notopenai.com/a')).not.toHaveProperty('Origin')
  expect(remoteImageRequestHeaders('nowhere')).not.toHaveProperty('Referer')
})
