export interface SchemeRequest {
  url: string
  method: string
}

export interface SchemeAnswer {
  status: number
  headers?: Readonly<Record<string, string>>
  /** Bytes, or a file that is streamed with the type of its extension. */
  body?: { bytes: Uint8Array } | { file: string }
}

export type SchemeHandler = (request: SchemeRequest) => Promise<SchemeAnswer>

/**
 * What pages load and save beyond the web. A page's download asks the user where to, from the Downloads folder on; the
 * file is for the user alone to read.
 */
export interface Media {
  /** Before `ready()`: pages may use the scheme in images, media and fetch, as a secure origin of its own. */
  registerScheme(scheme: string): void
  /** After `ready()`, before the first window. */
  handleScheme(handler: SchemeHandler): void
}
