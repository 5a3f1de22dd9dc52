import { isUtf8 } from 'node:buffer'
import { access, readdir } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { runTool } from '../../core/processes.ts'

/** Stands in a text for bytes that are no UTF-8. */
const UNREADABLE = '\uFFFD'

const PRINT_THOSE_THERE = 'for file do if [ -e "$file" ]; then printf "%s\\0" "$file"; fi; done'
/** A busy computer takes its time, too. */
const DRIVE_LIMIT_MS = 3000
/** A disk that stood still takes some ten seconds to turn. */
export const WAKING_DRIVE_MS = 20_000

/**
 * Those of a clip's files that are there. A drive that hangs, as one in a network that this computer has left, stops whoever
 * asks for a file on it until it is back: so another process asks. When it hears nothing in time, none are found, and
 * `hasAnswered` is false: they may be there all the same.
 */
export async function lookForFiles(
  paths: readonly string[],
  limit = DRIVE_LIMIT_MS,
): Promise<{ there: string[]; hasAnswered: boolean }> {
  if (paths.length === 0) return { there: [], hasAnswered: true }
  const args = ['-0', 'sh', '-c', PRINT_THOSE_THERE, 'sh']
  const { ok, stdout } = await runTool('xargs', args, { input: paths.join('\0'), limit })
  const found = new Set(stdout.toString().split('\0'))
  return { there: paths.filter((path) => path && found.has(path)), hasAnswered: ok }
}

export const filesThere = async (paths: readonly string[]): Promise<string[]> => (await lookForFiles(paths)).there

/** Where a file of a folder lies; its name may be in any encoding. */
export const pathIn = (folder: string | Buffer, name: Buffer): Buffer =>
  Buffer.concat([Buffer.from(folder), Buffer.from('/'), name])

/** A file's name for people. One that is no UTF-8 mostly comes from an old Windows or archive of the West. */
export const textOfName = (name: Buffer): string =>
  isUtf8(name) ? name.toString() : new TextDecoder('windows-1252').decode(name)

/**
 * The path under which a clip's file can be opened. Clips hold paths as text, and a name that is no UTF-8 is only hinted at
 * there: its file is the one that reads the same. Never rejects.
 */
export async function findOnDisk(path: string): Promise<string | Buffer> {
  const isThere = () =>
    access(path).then(
      () => true,
      () => false,
    )
  if (!path.includes(UNREADABLE) || (await isThere())) return path
  const folder = await findOnDisk(dirname(path))
  const names = await readdir(folder, { encoding: 'buffer' }).catch(() => [])
  const alike = names.filter((name) => name.toString() === basename(path))
  return alike.length === 1 ? pathIn(folder, alike[0]!) : path
}
