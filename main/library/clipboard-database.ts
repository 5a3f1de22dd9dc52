import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { appFolders } from '../../platform/folders.ts'
import { createAtRestCipher, type KeySealer } from './at-rest-cipher.ts'
import { seedSystemCollections } from './collection-seeds.ts'
import { migrate } from './schema.ts'
import { Store } from './store.ts'

export interface LibraryOptions {
  /** The system's secret storage, open already; without one the key lies in a file that only the user can read. */
  secrets?: KeySealer
}

/** Everything that the user copied: one method an operation, each told in the file of its subject. */
export class ClipboardDatabase {
  /** What the operations work on, for the functions of this folder. */
  readonly store: Store

  constructor(dbPath?: string, { secrets }: LibraryOptions = {}) {
    const folder = appFolders().data
    const path = dbPath || join(folder, 'vellumate.db')
    mkdirSync(dirname(path), { recursive: true })
    this.store = new Store(path, folder, createAtRestCipher(folder, secrets))
    migrate(this.store)
    seedSystemCollections(this.store)
  }

  close() {
    this.store.db.close()
  }
}
