import http, { type IncomingMessage, type OutgoingHttpHeaders } from 'node:http'
import https from 'node:https'

/** A connection that carries nothing for this long is given up, also while a body is being sent. */
export const STALL_MS = 60_000
const SLICE_BYTES = 512 * 1024

export const clientFor = (url: URL) => (url.protocol === 'http:' ? http : https)

export interface WebRequest {
  method?: 'GET' | 'POST' | 'PUT'
  headers: OutgoingHttpHeaders
  body?: Buffer
  stallMs?: number
  /** Hears how many bytes of the body have gone out. */
  onSent?: (bytes: number) => void
}

/** Resolves with the answer's head. Its body must be read or destroyed; it fails as well when the connection stalls. */
export function sendRequest(url: URL, request: WebRequest): Promise<IncomingMessage> {
  const { method = 'GET', headers, body, stallMs = STALL_MS, onSent } = request
  return new Promise((resolve, reject) => {
    let answer: IncomingMessage | undefined
    const sent = clientFor(url).request(url, { method, headers, timeout: stallMs })
    sent.on('error', reject)
    sent.on('timeout', () =>
      (answer ?? sent).destroy(new Error(`download stalled (no data for ${Math.round(stallMs / 1000)}s)`)),
    )
    sent.on('response', (response) => resolve((answer = response)))
    const sendFrom = (at: number): void => {
      if (!body || at >= body.length) return void sent.end()
      const slice = body.subarray(at, at + SLICE_BYTES)
      sent.write(slice, (error) => {
        if (error) return // Told by the "error" event.
        onSent?.(at + slice.length)
        sendFrom(at + slice.length)
      })
    }
    sendFrom(0)
  })
}
