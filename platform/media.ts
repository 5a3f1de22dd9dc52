import type { DesktopWindow } from './windows.ts'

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

export interface Media {
  /** Before `ready()`: pages may use the scheme in images, media and fetch, as a secure origin of its own. */
  registerScheme(scheme: string): void
  /** After `ready()`, before the first window. */
  handleScheme(handler: SchemeHandler): void
  /**
   * Answers where a page's download is saved, or undefined to write nothing. The file is readable by its user alone.
   * Without a handler all downloads are refused.
   */
  handleDownloads(choosePath: (name: string, window: DesktopWindow | undefined) => Promise<string | undefined>): void
}
