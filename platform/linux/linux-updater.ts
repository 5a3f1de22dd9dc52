import { createPublicKey, verify } from 'node:crypto'
import { chmod, readFile } from 'node:fs/promises'
import { compareVersions } from '../../packages/shared/compare-versions.ts'
import { Emitter } from '../events.ts'
import type { Updater, UpdaterEvents } from '../updater.ts'

/** Linux has no updater of its own: the program downloads an AppImage itself and asks here whether it is ours. */
export class LinuxUpdater extends Emitter<UpdaterEvents> implements Updater {
  /** `publicKey` is an Ed25519 key in PEM; without one nothing can be verified. */
  constructor(readonly publicKey?: string) {
    super()
  }

  async configure(): Promise<boolean> {
    return false
  }
  async check(): Promise<void> {}
  async download(): Promise<void> {}
  async quitAndInstall(): Promise<void> {}

  /**
   * `<name>.sig` stands beside the installer: its version, and a signature of version and installer together. An old
   * installer, whose faults are known, cannot pass for a new one.
   */
  async verifyInstaller(path: string, currentVersion: string): Promise<boolean> {
    if (!this.publicKey) return false
    try {
      const [installer, release] = await Promise.all([readFile(path), readFile(`${path}.sig`, 'utf8')])
      const [version = '', signature = ''] = release.split('\n')
      const signed = Buffer.concat([Buffer.from(`${version}\n`), installer])
      if (!verify(null, signed, createPublicKey(this.publicKey), Buffer.from(signature, 'base64'))) return false
      if (compareVersions(version, currentVersion) <= 0) return false
      await chmod(path, 0o700)
      return true
    } catch {
      return false
    }
  }
}
