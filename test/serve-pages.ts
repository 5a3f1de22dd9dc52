import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import type { TestProject } from 'vitest/node'

const root = fileURLToPath(new URL('..', import.meta.url))
const TYPES: Partial<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.woff2': 'font/woff2',
}

/** The built pages, in memory. */
async function buildPages() {
  const built = await build({
    root: `${root}/pages`,
    configFile: `${root}/vite.config.ts`,
    logLevel: 'error',
    build: { write: false, minify: false },
  })
  const files = new Map<string, string | Uint8Array>()
  for (const result of Array.isArray(built) ? built : [built]) {
    if (!('output' in result)) continue
    for (const file of result.output) files.set(`/${file.fileName}`, file.type === 'chunk' ? file.code : file.source)
  }
  return files
}

/** Serves the pages to all test files of a run; the first that asks has them built. */
export default async function servePages(project: TestProject) {
  let files: ReturnType<typeof buildPages> | undefined
  project.onTestsRerun(() => void (files = undefined))
  const server = createServer(async (request, response) => {
    const path = request.url!.split('?')[0]!.replace(/^\/$/, '/index.html')
    try {
      const body = (await (files ??= buildPages())).get(path)
      response.writeHead(body === undefined ? 404 : 200, { 'content-type': TYPES[extname(path)] ?? 'text/plain' })
      response.end(body)
    } catch (error) {
      response.writeHead(500).end(String(error))
    }
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  project.provide('pagesAddress', `http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
  return () => void server.close()
}
