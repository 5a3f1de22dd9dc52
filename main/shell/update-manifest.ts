/** Updates without the system's own updater: a small file tells the newest version and where its installer is. */
import { createWriteStream } from 'node:fs'
import { readdir, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { appFolders, privateFolder } from '../../platform/folders.ts'
import { makeWhole } from '../core/whole-files.ts'

export interface UpdateManifest {
  version: string
  /** This system's installer; null when there is none. */
  downloadUrl: string | null
  notes: string | null
}

const PLATFORM_KEYS: Record<string, string> = { darwin: 'mac', win32: 'windows' }
const EXTENSIONS: Record<string, string> = { darwin: '.dmg', win32: '.exe' }

const ANSWER_WITHIN_MS = 30_000
const UNCACHED = { 'cache-control': 'no-cache' }

const textOf = (value: unknown) => (typeof value === 'string' && value ? value : null)

/** A version as it may stand in a file name: the manifest comes from outside. */
const cleanVersion = (version: string) => version.replace(/[^\d.]/g, '').replace(/^\.+|\.+$/g, '')

export async function fetchManifest(address: string, platform: string): Promise<UpdateManifest> {
  const response = await fetch(address, { headers: UNCACHED, signal: AbortSignal.timeout(ANSWER_WITHIN_MS) })
  if (!response.ok) throw new Error(`manifest ${response.status}`)
  const manifest = (await response.json()) as {
    version?: unknown
    downloads?: Record<string, unknown>
    notes?: unknown
  }
  const version = textOf(manifest?.version)
  if (!version) throw new Error('the manifest names no version')
  const downloadUrl = textOf(manifest.downloads?.[PLATFORM_KEYS[platform] ?? 'linux'])
  return { version, downloadUrl, notes: textOf(manifest.notes) }
}

/** The signature that an installer for Linux is checked by stands beside it, there and here. */
async function downloadSignature(address: string, installer: string): Promise<void> {
  const url = new URL(address)
  url.pathname += '.sig'
  const response = await fetch(url, { headers: UNCACHED, signal: AbortSignal.timeout(ANSWER_WITHIN_MS) })
  if (response.ok) await writeFile(`${installer}.sig`, Buffer.from(await response.arrayBuffer()))
  else await rm(`${installer}.sig`, { force: true })
}

/** Each is as large as the program. One may be the program itself, started where it was downloaded. */
async function removeOlderInstallers(folder: string, newest: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const path = join(folder, name)
    if (!path.startsWith(newest) && path !== process.env.APPIMAGE) await rm(path, { recursive: true, force: true })
  }
}

/** Saves an installer; returns its path. Percent is null while the size is not known. */
export async function downloadInstaller(
  address: string,
  version: string,
  platform: string,
  onProgress: (percent: number | null) => void,
): Promise<string> {
  const response = await fetch(address, { headers: UNCACHED })
  if (!response.ok) throw new Error(`Download failed (${response.status})`)
  if (!response.body) throw new Error('Download failed (empty response)')
  const length = Number(response.headers.get('content-length')) || 0
  let received = 0
  const count = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      received += chunk.length
      onProgress(length > 0 ? (received / length) * 100 : null)
      done(null, chunk)
    },
  })

  // Among the temporary files another account could have the folder first.
  const folder = privateFolder(join(appFolders().data, 'updates'))
  const linuxExtension = new URL(address).pathname.endsWith('.deb') ? '.deb' : '.AppImage'
  const installer = join(
    folder,
    `Vellumate-${cleanVersion(version) || 'update'}${EXTENSIONS[platform] ?? linuxExtension}`,
  )
  const { body } = response
  await makeWhole(installer, async (partial) => {
    await pipeline(Readable.fromWeb(body), count, createWriteStream(partial))
    if ((await stat(partial)).size === 0) throw new Error('Downloaded file is empty')
    if (platform === 'linux') await downloadSignature(address, installer)
  })
  await removeOlderInstallers(folder, installer)
  return installer
}
