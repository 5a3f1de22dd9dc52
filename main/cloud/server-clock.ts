import { knownTime } from '../../packages/shared/cloud-clip-document.ts'
import { getDeviceId } from '../core/device-identity.ts'
import { type CloudDocuments, SERVER_TIME } from './cloud.ts'
import { unreachable } from './cloud-failures.ts'

interface Account {
  documents: CloudDocuments
  userId: string
}

export interface ServerClock {
  /** How far this computer's clock is behind the server's, in ms: some are wrong by hours. 0 where the server does not say. */
  behind: number
  /** Whether that still holds: the server has said so, and nobody has set this computer's clock since. */
  isRight(): boolean
}

const SET_MS = 1000
/** Jumps when the clock is set, and while the computer sleeps. */
const clockSetting = () => Date.now() - performance.now()

export async function readServerClock({ documents, userId }: Account): Promise<ServerClock> {
  const path = `users/${userId}/devices/${getDeviceId()}`
  const setting = clockSetting()
  const isRight = () => Math.abs(clockSetting() - setting) < SET_MS
  try {
    const askedAt = Date.now()
    await documents.merge(path, { clockAskedAt: SERVER_TIME })
    const writtenAt = (askedAt + Date.now()) / 2
    const now = knownTime((await documents.read(path))?.fields.clockAskedAt)
    if (now && isRight()) return { behind: Math.round(now - writtenAt), isRight }
    if (now) return await readServerClock({ documents, userId })
  } catch (error) {
    console.warn('[sync] the server’s time is not known:', (error as Error).message)
  }
  return { behind: 0, isRight: () => false }
}

export const clockBehind = async (account: Account): Promise<number> => (await readServerClock(account)).behind

/**
 * The same, but it rejects where the server does not say: by a clock that goes ahead, a deletion would take what another
 * device has copied since.
 */
export async function certainClockBehind(account: Account): Promise<number> {
  const { behind, isRight } = await readServerClock(account)
  if (!isRight()) throw unreachable()
  return behind
}
