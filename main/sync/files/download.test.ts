import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { shouldEmitTransferProgress, streamHttpsToFile, type DownloadOptions } from './download.ts'

let server: Server
let answer: RequestListener
let folder: string
let path: string
let address: string

beforeEach(async () => {
  server = createServer((request, response) => answer(request, response)).listen(0, '127.0.0.1')
  await once(server, 'listening')
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  folder = mkdtempSync(join(tmpdir(), 'vellumate-download-'))
  path = join(folder, 'download.partial')
})
afterEach(() => {
  server.closeAllConnections()
  server.close()
  rmSync(folder, { recursive: true, force: true })
})

const fetchFile = (options?: DownloadOptions, from = address) => streamHttpsToFile(from, path, options)
const file = () => readFileSync(path, 'utf8')

it('goes on from what has come already, wherever the link leads', async () => {
  writeFileSync(path, 'half ')
  answer = ({ url, headers }, response) => {
    if (url === '/') return void response.writeHead(302, { location: '/moved' }).end()
    expect(headers.range).toBe('bytes=5-')
    response.writeHead(206, { 'content-range': 'bytes 5-9/10', 'content-length': 5 }).end('whole')
  }
  const onProgress = vi.fn()
  expect(await fetchFile({ offset: 5, onProgress })).toEqual({ size: 10, total: 10 })
  expect(file()).toBe('half whole')
  expect(onProgress.mock.calls.at(0)).toEqual([5, 10])
  expect(onProgress).toHaveBeenLastCalledWith(10, 10)

  answer = (_request, response) => response.end('all of it anew')
  await fetchFile({ offset: 10 })
  expect(file()).toBe('all of it anew')

  answer = (_request, response) => response.writeHead(206, { 'content-range': 'bytes 0-9/10' }).end('half whole')
  await expect(fetchFile({ offset: 5 })).rejects.toThrow('wrong place')
})

it('takes nothing for a file that is none', async () => {
  answer = (_request, response) => response.writeHead(302, { location: '/' }).end()
  await expect(fetchFile()).rejects.toThrow('file fetch failed: 302')
  answer = (_request, response) => response.writeHead(302, { location: 'http://[' }).end()
  await expect(fetchFile()).rejects.toThrow('invalid download URL')
  answer = (_request, response) => response.writeHead(403).end('Denied')
  await expect(fetchFile()).rejects.toThrow('file fetch failed: 403')
  answer = (_request, response) => response.end('x'.repeat(2000))
  await expect(fetchFile({ expectedTotal: 5_000_000 })).rejects.toThrow(
    'download too small (2000 bytes, expected 5000000)',
  )
  expect(existsSync(path)).toBe(false)
})

it('notices bodies that end early, stop coming or never end', async () => {
  let cut = () => {}
  answer = (_request, response) => {
    response.writeHead(200, { 'content-length': 10 }).write('half ')
    cut = () => response.destroy()
  }
  await expect(fetchFile({ onProgress: (loaded) => loaded > 0 && cut() })).rejects.toThrow(
    'download size mismatch (5 of 10 bytes)',
  )
  expect(file()).toBe('half ')

  answer = (_request, response) => void response.writeHead(200, { 'content-length': 10 }).write('half ')
  await expect(fetchFile({ stallMs: 50 })).rejects.toThrow('download stalled')
  answer = () => {}
  await expect(fetchFile({ stallMs: 50 })).rejects.toThrow('download stalled')

  answer = (_request, response) => {
    const flood = () => response.write('x'.repeat(100), (error) => error || flood())
    flood()
  }
  await expect(fetchFile({ expectedTotal: 1000 })).rejects.toThrow('of 1000 bytes')
})

it('tells of progress at each percent, and now and then', () => {
  const at = (loaded: number, now: number) =>
    shouldEmitTransferProgress({ lastPct: 40, lastEmitAt: 1000, loaded, total: 1000, now })
  expect(at(409, 1249)).toEqual({ emit: false, pct: 40 })
  expect(at(409, 1250)).toEqual({ emit: true, pct: 40 })
  expect(at(410, 1001)).toEqual({ emit: true, pct: 41 })
})
