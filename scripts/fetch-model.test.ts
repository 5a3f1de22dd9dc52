import { createHash } from 'node:crypto'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { fetchModel } from './fetch-model.mjs'

it('downloads what is missing and keeps nothing that does not match', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vellumate-model-'))
  const asked: string[] = []
  const server = createServer(({ url = '' }, response) => {
    asked.push(url)
    response.writeHead(url === '/gone' ? 404 : 200).end(`the file ${url}`)
  }).listen(0, '127.0.0.1')
  await new Promise((resolve) => server.once('listening', resolve))
  const source = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const sum = (name: string) => createHash('sha256').update(`the file /${name}`).digest('hex')
  try {
    const files = { a: sum('a'), 'b/c': sum('b/c') }
    writeFileSync(join(folder, 'a'), 'half a fi')
    await fetchModel({ folder, source, files })
    await fetchModel({ folder, source, files })
    expect(asked).toEqual(['/a', '/b/c'])
    expect(readFileSync(join(folder, 'b/c'), 'utf8')).toBe('the file /b/c')
    await expect(fetchModel({ folder, source, files: { d: sum('e') } })).rejects.toThrow(/not the file it should be/)
    await expect(fetchModel({ folder, source, files: { gone: sum('gone') } })).rejects.toThrow(/404/)
    expect(readdirSync(folder).toSorted()).toEqual(['a', 'b'])
  } finally {
    server.close()
    rmSync(folder, { recursive: true, force: true })
  }
})
