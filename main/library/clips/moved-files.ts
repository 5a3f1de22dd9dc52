import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { ItemMetadata } from '../../../packages/shared/clip.ts'
import type { Store } from '../store/store.ts'

/** A file of ours, by its place in the data folder. */
const OWN_FILE = /[/\\](vellumate-(?:assets|files|multi)[/\\].+)$/

/** All that is in a value from JSON, with the paths of our files as they are now. */
const withPresentPaths = (json: string, folder: string): unknown =>
  JSON.parse(json, (_key, value: unknown) => {
    const own = typeof value === 'string' && !value.startsWith(folder) && OWN_FILE.exec(value)?.[1]
    const path = own && join(folder, own)
    return path && existsSync(path) ? path : value
  })

/** Clips name their files by whole paths. A library that has moved, as with a new computer, finds them there too. */
export function withPresentFiles(
  { folder }: Store,
  { content, metadata }: { content: string; metadata: ItemMetadata },
): { content: string; metadata: ItemMetadata } {
  const { localAssets, paths } = metadata
  // Looking at one is enough, and some clips have thousands.
  const first: unknown = localAssets?.[0]?.snapshotPath ?? paths?.[0]
  if (typeof first !== 'string' || first.startsWith(folder) || !OWN_FILE.test(first)) return { content, metadata }
  const named = JSON.stringify({ localAssets, paths })
  const isNamed = /^\[.*[/\\]vellumate-/s.test(content)
  try {
    return {
      content: isNamed ? JSON.stringify(withPresentPaths(content, folder)) : content,
      metadata: { ...metadata, ...(withPresentPaths(named, folder) as ItemMetadata) },
    }
  } catch {
    return { content, metadata } // Content from an older version or another device names none.
  }
}
