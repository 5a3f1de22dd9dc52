import type { LibraryFiles } from '../store/database-thread.ts'
import type { Store } from '../store/store.ts'

/** Pictures of clips, copies of copied files, and pictures that other programs were given the paths of. */
const FOLDERS = ['vellumate-images', 'vellumate-assets', 'vellumate-multi']

/** What clips have beside the library's own file, or what a folder elsewhere holds of it. */
export const filesOf = ({ cipher, folder }: Store, elsewhere = folder): LibraryFiles => ({
  folder: elsewhere,
  names: FOLDERS,
  key: cipher.loadOrCreateKey(),
})
