import { RecoveryGate } from '../../packages/shared/recovery-gate.ts'

/** How often this page may mount its screen afresh after a drawing failure. */
export const REMOUNT_GATE = new RecoveryGate(3, 60_000)

const RELOAD_STAMP = 'vellumate.autoReloadAt'
const RELOAD_QUIET_MS = 5 * 60_000

/** Reloads the page, unless it did so by itself a short while ago: then it would only fail again. */
export function tryAutoReload(now = Date.now()): boolean {
  try {
    const last = Number(sessionStorage.getItem(RELOAD_STAMP) ?? Number.NaN)
    if (now - last < RELOAD_QUIET_MS) return false
    sessionStorage.setItem(RELOAD_STAMP, String(now))
  } catch {
    // Without storage nothing would stop a loop of reloads.
    return false
  }
  location.reload()
  return true
}
