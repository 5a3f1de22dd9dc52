import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { filesThere, lookForFiles } from './paths-on-disk.ts'

const folder = mkdtempSync(join(tmpdir(), 'vellumate-paths-'))
const { PATH } = process.env
afterAll(() => {
  process.env.PATH = PATH
  rmSync(folder, { recursive: true })
})

test('finds files whatever they are called, and waits for no drive that hangs', async () => {
  const files = ['new\nline', '-delete', `'"$(x) \\0`, '😀 [a]*'].map((name) => join(folder, name))
  for (const file of files) writeFileSync(file, '')
  expect(await filesThere([...files, join(folder, 'gone'), '', 'a\0b'])).toEqual(files)
  expect(await filesThere([])).toEqual([])

  // The process that looks stands still with the drive.
  writeFileSync(join(folder, 'xargs'), '#!/bin/sh\nexec sleep 60\n')
  chmodSync(join(folder, 'xargs'), 0o755)
  process.env.PATH = `${folder}:${PATH}`
  expect(await lookForFiles(files, 50)).toEqual({ there: [], hasAnswered: false })
})
