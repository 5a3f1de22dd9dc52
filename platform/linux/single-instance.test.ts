import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { until } from '../../test/until.ts'
import { appFolders } from '../folders.ts'
import { claimInstance } from './single-instance.ts'

const home = mkdtempSync(join(tmpdir(), 'vellumate-runtime-'))
vi.stubEnv('XDG_CONFIG_HOME', home)
afterEach(() => void vi.stubEnv('XDG_CONFIG_HOME', home))
afterAll(() => rmSync(home, { recursive: true }))

it('leaves one program of several that start at once, and tells it of the others', async () => {
  const heard: string[][] = []
  const start = (name: string) => claimInstance(['vellumate', name], (argv) => heard.push(argv))
  const claims = await Promise.all(['a', 'b', 'c', 'd'].map(start))
  const [release, ...more] = claims.filter(Boolean)
  expect(more).toEqual([])
  await until(() => expect(heard).toHaveLength(3))
  expect(heard[0]![0]).toBe('vellumate')

  // What a killed program leaves behind stops nobody.
  const folder = join(appFolders().data, 'run')
  const [socket] = readdirSync(folder)
  release!()
  writeFileSync(join(folder, socket!), '')
  const next = await start('next')
  expect(next).toBeTypeOf('function')
  next!()
})

it.each([
  ['from another session', ''],
  ['in a folder whose name is longer than that of a socket may be', 'a-very-long-name-'.repeat(7)],
])('meets the others of its library %s', async (_name, folder) => {
  vi.stubEnv('XDG_CONFIG_HOME', join(home, folder))
  vi.stubEnv('XDG_RUNTIME_DIR', home)
  const release = await claimInstance([], () => {})
  vi.stubEnv('XDG_RUNTIME_DIR', undefined)
  expect(await claimInstance([], () => {})).toBeUndefined()
  release!()
})

it('leaves its library to a program that is too busy to answer', async () => {
  vi.stubEnv('XDG_CONFIG_HOME', join(home, 'busy'))
  const run = join(appFolders().data, 'run')
  mkdirSync(run, { recursive: true, mode: 0o700 })
  const busy = createServer({ pauseOnConnect: true }).listen(join(run, 'instance.sock'))
  onTestFinished(() => void busy.close())
  await once(busy, 'listening')
  expect(await claimInstance([], () => {})).toBeUndefined()
})

it('says so when its folder takes nothing, such as on a full disk', async () => {
  vi.stubEnv('XDG_CONFIG_HOME', join(home, 'broken'))
  mkdirSync(appFolders().data, { recursive: true })
  writeFileSync(join(appFolders().data, 'run'), '')
  await expect(claimInstance([], () => {})).rejects.toThrow('run')
})
