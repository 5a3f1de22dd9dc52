/** The account is encrypted and this device has no key (yet): nothing may go up, since it would be readable. */
export class E2eeLockedWriteError extends Error {
  override name = 'E2eeLockedWriteError'
  readonly code = 'locked'
  constructor() {
    super('Encryption is locked on this computer. Your clips are saved here and will sync once it unlocks.')
  }
}

const codeOf = (error: unknown) => (error as { code?: unknown } | null)?.code

/** The cloud's access rules refused. */
export const isPermissionDeniedError = (error: unknown): boolean =>
  codeOf(error) === 'permission-denied' ||
  /permission[_-]denied|missing or insufficient permissions/i.test(error instanceof Error ? error.message : '')

/** A write that will be refused again until the key, the sign-in or the account's state has changed. */
export const isBlockedWriteError = (error: unknown): boolean =>
  error instanceof E2eeLockedWriteError || isPermissionDeniedError(error) || codeOf(error) === 'unauthenticated'
