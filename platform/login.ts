export interface LoginItem {
  /** Starts the program, by its name, when the user logs in, or no longer. Rejects when that cannot be arranged. */
  setLoginItem(on: boolean, name: string): Promise<void>
  /** False also while the user has turned it off in the system's own list. */
  getLoginItem(): Promise<boolean>
}
