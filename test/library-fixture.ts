import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ClipboardDatabase, type LibraryOptions } from '../main/library/clipboard-database.ts'
import type { UpsertInput } from '../main/library/clips/upsert.ts'
import { removeFolder } from './remove-folder.ts'

/** Gives a test a data folder of its own; returns how to open libraries in it. */
export function libraryFolder() {
  const config = mkdtempSync(join(tmpdir(), 'vellumate-library-'))
  process.env.XDG_CONFIG_HOME = config
  const opened: ClipboardDatabase[] = []
  return {
    folder: join(config, 'Vellumate'),
    open(path?: string, options?: LibraryOptions) {
      const library = new ClipboardDatabase(path, options)
      opened.push(library)
      return library
    },
    remove() {
      for (const library of opened) library.close()
      removeFolder(config)
    },
  }
}

export const textClip = (content: string, more: UpsertInput = {}): UpsertInput => ({
  type: 'text',
  content,
  title: content,
  preview: content,
  ...more,
})

/** A 1 × 1 PNG. */
export const PIXEL =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
