import { knownTime } from '../../packages/shared/cloud-clip-document.ts'
import { getDeviceId } from '../core/device-identity.ts'
import { type CloudDocuments, SERVER_TIME } from './cloud.ts'

/**
 * How far this computer's clock is behind the server's, in ms: some are wrong by hours. 0 where the server does not say.
 */
export async function clockBehind({
  documents,
  userId,
}: {
  documents: CloudDocuments
  userId: string
}): Promise<number> {
  const path = `users/${userId}/devices/${getDeviceId()}`
  try {
    const askedAt = Date.now()
    await documents.merge(path, { clockAskedAt: SERVER_TIME })
    const writtenAt = (askedAt + Date.now()) / 2
    const now = knownTime((await documents.read(path))?.fields.clockAskedAt)
    return now && Math.round(now - writtenAt)
  } catch (error) {
    console.warn('[sync] the server’s time is not known:', (error as Error).message)
    return 0
  }
}
