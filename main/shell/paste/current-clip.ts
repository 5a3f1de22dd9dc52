import { rememberClipId } from '../../capture/clipboard/last-clipboard.ts'

/** Which clip the system clipboard holds now, as far as the program knows. */
export class CurrentClip {
  #id: string | null = null
  #listeners = new Set<(id: string | null) => void>()

  getCurrentClipboardId = (): string | null => this.#id

  setCurrentClipboardId = (id: string | null): void => {
    if (id === this.#id) return
    this.#id = id
    rememberClipId(id)
    for (const listener of this.#listeners) listener(id)
  }

  /** Calls the listener at once with the current id, then on every change; returns how to stop it. */
  onCurrentClipboardIdChange(listener: (id: string | null) => void): () => void {
    const own = (id: string | null) => listener(id)
    this.#listeners.add(own)
    own(this.#id)
    return () => void this.#listeners.delete(own)
  }
}
