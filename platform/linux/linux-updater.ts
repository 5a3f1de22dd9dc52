import { createPublicKey, verify } from 'node:crypto'
import { chmod, readFile } from 'node:fs/promises'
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

  /** The signature stands beside the installer, as `<name>.sig`. */
  async verifyInstaller(path: string): Promise<boolean> {
    if (!this.publicKey) return false
    try {
      const [installer, signature] = await Promise.all([readFile(path), readFile(`${path}.sig`)])
      if (!verify(null, installer, createPublicKey(this.publicKey), signature)) return false
      await chmod(path, 0o700)
      return true
    } catch {
      return false
    }
  }
}
