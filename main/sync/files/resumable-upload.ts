import { openAsBlob } from 'node:fs'
import { open } from 'node:fs/promises'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { CloudError, type Cloud } from '../../cloud/cloud.ts'
import type { TransferJob, TransferStore } from './transfer-store.ts'
import { sendRequest, type WebRequest } from './web-requests.ts'
import { readFully } from './whole-pieces.ts'

/** Larger files go up in pieces, and go on after a restart. */
export const FILE_STREAM_THRESHOLD = 200 * 1024 * 1024
const PIECE_BYTES = 8 * 1024 * 1024
const TRIES = 5
const RETRY_HINT_MS = 5000
const CONTENT_TYPE = 'application/octet-stream'

const retryDelay = (failures: number): number => Math.min(30_000, 500 * 2 ** failures)

export interface UploadRoad {
  cloud: Pick<Cloud, 'objects' | 'identity'>
  transfers: TransferStore
  /** Throws once nobody wants the upload any more. */
  check?: () => void
  /** For tests: what passes between two tries. */
  pause?: (ms: number) => Promise<unknown>
  stallMs?: number
}

export interface UploadedFile {
  localPath: string
  storagePath: string
  /** Bytes of the file that is sent, sealed or not. */
  storedSize: number
  metadata?: Record<string, string>
  identity?: { clipId: string; assetId: string }
  onProgress?: (loaded: number, total: number) => void
}

export async function uploadFileToStorage(road: UploadRoad, file: UploadedFile): Promise<void> {
  const { localPath, storagePath, storedSize, metadata = {}, onProgress } = file
  if (storedSize > FILE_STREAM_THRESHOLD) return resumableUploadFile(road, file)
  const bytes = await openAsBlob(localPath)
  if (bytes.size !== storedSize) throw new Error('the file changed before it was sent')
  onProgress?.(0, storedSize)
  await road.cloud.objects.upload(storagePath, bytes, { contentType: CONTENT_TYPE, metadata }, onProgress)
  onProgress?.(storedSize, storedSize)
}

/** Codes by which the rest of sync knows whether another try makes sense. */
function refusal(status: number, message: string): CloudError {
  const codes: Record<number, string> = { 401: 'unauthenticated', 402: 'quota-exceeded', 403: 'unauthorized' }
  // An address that is gone is another one at the next try.
  const mayPass = status >= 500 || [404, 408, 410, 429].includes(status)
  return new CloudError(codes[status] ?? (mayPass ? 'internal-error' : 'refused'), message)
}

/** What the cloud has of an upload: all, so many bytes from the start, or a refusal; null where no answer came. */
type Received = 'all' | number | { status: number | null }

/** Sends one piece; one without bytes only asks. */
async function putPiece(
  session: URL,
  piece: Buffer,
  offset: number,
  total: number,
  request: Pick<WebRequest, 'stallMs' | 'onSent'>,
): Promise<Received> {
  const range = piece.length > 0 ? `${offset}-${offset + piece.length - 1}` : '*'
  const headers = { 'content-length': piece.length, 'content-range': `bytes ${range}/${total}` }
  const answer = await sendRequest(session, { ...request, method: 'PUT', headers, body: piece }).catch(() => null)
  if (!answer) return { status: null }
  answer.resume()
  const { statusCode: status = 0 } = answer
  if (status >= 200 && status < 300) return 'all'
  if (status !== 308) return { status }
  const [, last] = /^bytes=0-(\d+)$/.exec(answer.headers.range ?? '') ?? []
  return last === undefined ? 0 : Number(last) + 1
}

/** Proves who sends; good for an hour. */
const getIdToken = ({ identity }: UploadRoad['cloud']): Promise<string> =>
  identity.idToken().catch((error: Error) => {
    if (error instanceof CloudError && error.code === 'unavailable') throw error
    throw new CloudError('unauthenticated', 'not authenticated for storage upload', { cause: error })
  })

async function startSession({ cloud, stallMs }: UploadRoad, file: UploadedFile): Promise<URL> {
  const address = new URL(cloud.objects.uploadUrl)
  address.search = `uploadType=resumable&name=${encodeURIComponent(file.storagePath)}`
  const answer = await sendRequest(address, {
    method: 'POST',
    headers: {
      authorization: `Firebase ${await getIdToken(cloud)}`,
      'content-type': 'application/json; charset=utf-8',
      'x-goog-resumable': 'start',
      'x-upload-content-length': file.storedSize,
      'x-upload-content-type': CONTENT_TYPE,
    },
    body: Buffer.from(JSON.stringify({ metadata: file.metadata ?? {} })),
    stallMs,
  }).catch((error: Error) => {
    throw new CloudError('unavailable', `resumable upload network failure: ${error.message}`, { cause: error })
  })
  const { statusCode: status = 0, headers } = answer
  const session = headers.location ?? headers['x-goog-upload-url']
  const body = (await text(answer).catch(() => '')).trim().slice(0, 240)
  if (status >= 200 && status < 300 && typeof session === 'string' && URL.canParse(session, address.href))
    return new URL(session, address)
  throw refusal(status, `resumable upload init failed: ${status}${body && `: ${body}`}`)
}

/** The job of an earlier run where it was about the same file at the same place, else a new one. */
async function takeUpJob(transfers: TransferStore, file: UploadedFile): Promise<TransferJob> {
  const { localPath, storagePath, storedSize: totalBytes, identity, metadata } = file
  const { clipId, assetId } = identity ?? { clipId: storagePath, assetId: storagePath }
  const id = identity ? `${clipId}:${assetId}:upload` : `${storagePath}:upload`
  const known = await transfers.get(id)
  const target = { id, clipId, assetId, direction: 'upload', localPath, storagePath, totalBytes } as const
  const sha256 = metadata?.sha256
  const isSame =
    known?.localPath === localPath &&
    known.totalBytes === totalBytes &&
    known.storagePath === storagePath &&
    known.sha256 === sha256
  const now = Date.now()
  const job = isSame ? known : { ...target, sha256, offset: 0, attempts: 0, createdAt: now, updatedAt: now }
  return transfers.put({ ...job, state: 'running', error: undefined, retryAt: undefined })
}

/**
 * Sends a file in pieces and goes on where an earlier run stopped. Only what the cloud says that it has counts as sent.
 */
export async function resumableUploadFile(road: UploadRoad, file: UploadedFile): Promise<void> {
  const { transfers, check, pause = wait, stallMs } = road
  const { storedSize: total, onProgress } = file
  await getIdToken(road.cloud)
  const job = await takeUpJob(transfers, file)
  const note = (changes: Partial<TransferJob>) => transfers.patch(job.id, changes)
  const noteFailure = (failures: number, delay: number, error: string) =>
    note({ state: 'retrying', attempts: job.attempts + failures, retryAt: Date.now() + delay, error })

  const begin = async () => {
    const session = await startSession(road, file)
    await note({ sessionUrl: session.href, offset: 0, state: 'running' })
    return session
  }
  const source = await open(file.localPath)
  try {
    let session = job.sessionUrl && URL.canParse(job.sessionUrl) ? new URL(job.sessionUrl) : null
    // A session of an earlier run is first asked what it has.
    let isAsked = session === null
    session ??= await begin()
    const room = Buffer.allocUnsafe(Math.min(PIECE_BYTES, total))
    let offset = 0
    let furthest = 0
    for (let failures = 0; ;) {
      check?.()
      const piece = room.subarray(0, isAsked ? Math.min(PIECE_BYTES, total - offset) : 0)
      if ((await readFully(source, piece, offset)) < piece.length) throw new Error('the file ended before all was sent')
      const received = await putPiece(session, piece, offset, total, {
        stallMs,
        // The end of a piece is told once the cloud has it.
        onSent: (bytes) => bytes < piece.length && onProgress?.(offset + bytes, total),
      })
      if (received === 'all') break
      if (typeof received === 'number') {
        offset = Math.min(received, total)
        if (offset > furthest || !isAsked) {
          isAsked = true
          failures = 0
          furthest = offset
          await note({ offset, state: 'running', error: undefined, retryAt: undefined })
          onProgress?.(offset, total)
          continue
        }
      } else if (!isAsked && received.status !== null && received.status < 500) {
        // The cloud no longer knows the session.
        session = await begin()
        isAsked = true
        continue
      }
      const status = typeof received === 'number' ? 308 : received.status
      const delay = retryDelay(++failures)
      await noteFailure(failures, delay, status === null ? 'network error' : `HTTP ${status}`)
      await pause(delay)
      if (failures < TRIES) continue
      if (!isAsked) {
        // Its server may be gone for good. Where the network is down, this fails too, and the session stays for later.
        session = await begin()
        isAsked = true
        failures = 0
        continue
      }
      if (status === null) throw new CloudError('unavailable', `resumable upload network failure at ${offset}`)
      throw refusal(status, `resumable upload chunk failed: ${status} at ${offset}`)
    }
    await note({ offset: total, state: 'complete', sessionUrl: undefined, error: undefined, retryAt: undefined })
    onProgress?.(total, total)
  } catch (error) {
    // The job is gone when its clip was deleted meanwhile.
    await noteFailure(1, RETRY_HINT_MS, (error as Error).message).catch(() => {})
    throw error
  } finally {
    await source.close()
  }
}
