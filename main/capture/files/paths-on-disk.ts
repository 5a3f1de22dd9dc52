import { isUtf8 } from 'node:buffer'
import { access, readdir } from 'node:fs/promises'
import { basename, dirname } from 'node:path'

/** Stands in a text for bytes that are no UTF-8. */
const UNREADABLE = '\uFFFD'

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
