import { chmodSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { claimInstance } from './single-instance.ts'

const home = mkdtempSync(join(tmpdir(), 'vellumate-runtime-'))
vi.stubEnv('XDG_RUNTIME_DIR', home)
vi.stubEnv('XDG_CONFIG_HOME', home)
afterAll(() => rmSync(home, { recursive: true }))

it('leaves one program of several that start at once, and tells it of the others', async () => {
  const heard: string[][] = []
  const start = (name: string) => claimInstance(['vellumate', name], (argv) => heard.push(argv))
  const claims = await Promise.all(['a', 'b', 'c', 'd'].map(start))
  const [release, ...more] = claims.filter(Boolean)
  expect(more).toEqual([])
  await vi.waitFor(() => expect(heard).toHaveLength(3))
  expect(heard[0]![0]).toBe('vellumate')

  // What a killed program leaves behind stops nobody.
  const folder = join(home, 'vellumate')
  const [socket] = readdirSync(folder)
  release!()
  writeFileSync(join(folder, socket!), '')
  const next = await start('next')
  expect(next).toBeTypeOf('function')
  next!()
})

it('meets the others of its user also where somebody else could listen', async () => {
  chmodSync(join(home, 'vellumate'), 0o777)
  const release = await claimInstance([], () => {})
  expect(readdirSync(join(home, 'vellumate'))).toEqual([])
  expect(await claimInstance([], () => {})).toBeUndefined()
  release!()
})
