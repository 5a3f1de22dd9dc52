/** Sealing with a key that the system keeps for the logged-in user. */
export interface Secrets {
  /** Awaited once at start, before anything is sealed; waits for the user to unlock the system's storage. */
  open(): Promise<void>
  /** False also where the system would keep the key in plain text. */
  readonly available: boolean
  /** Throws while unavailable. Sealed bytes never read as text. */
  seal(text: string): Uint8Array
  /** Throws when the bytes were not sealed here or storage is unavailable. */
  unseal(sealed: Uint8Array): string
  /** Tries `open` again. */
  refresh(): Promise<void>
}
