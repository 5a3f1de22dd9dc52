/** "locked": only the user can open the storage, and was not asked or declined. "missing": this session offers none. */
export type SecretsState = 'open' | 'locked' | 'missing'

/** Sealing with a key that the system keeps for the logged-in user. */
export interface Secrets {
  /**
   * Tries to read the key. With `ask` the system may ask the user to unlock its storage, and this waits for the answer;
   * without, nothing appears on the screen.
   */
  open(wish?: { ask: boolean }): Promise<SecretsState>
  /** False also where the system would keep the key in plain text. */
  readonly available: boolean
  /** Throws while unavailable. Sealed bytes never read as text. */
  seal(text: string): Uint8Array
  /** Throws when the bytes were not sealed here or storage is unavailable. */
  unseal(sealed: Uint8Array): string
}
