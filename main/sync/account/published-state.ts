import { SIGNED_OUT_STATE, type SyncState } from '../../../packages/shared/sync-records.ts'
import { shownText } from '../../core/shown-text.ts'
import type { PublishedState } from '../../cloud/account.ts'
import { isConnectionLoss } from '../../cloud/sync-errors.ts'

export function createPublishedState(): PublishedState {
  let state: SyncState = SIGNED_OUT_STATE
  let listener: (state: SyncState) => void = () => {}
  return {
    get: () => state,
    emitState(changes) {
      state = { ...state, ...changes }
      listener(state)
    },
    setStateListener(next) {
      listener = next
      next(state)
    },
  }
}

/** Says that a step of sync failed: "offline" when the connection did, else what happened. */
export function publishFailure(
  { emitState }: Pick<PublishedState, 'emitState'>,
  error: unknown,
  otherwise: string,
): void {
  if (isConnectionLoss(error)) emitState({ status: 'offline', error: null })
  else emitState({ status: 'error', error: shownText(error, otherwise) })
}
