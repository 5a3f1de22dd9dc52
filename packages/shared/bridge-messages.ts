import type { AppConstants } from './vellumate-api.ts'

/** What a page's bridge script is told when it is put in place. */
export interface BridgeLaunch extends AppConstants {
  /** The one origin that the bridge works on. */
  origin: string
  /** Where the core listens; carries the window's secret. */
  address: string
  /** Where the core serves media that the window's web view cannot play from its own address. */
  mediaAddress: string | null
}

/** A page to the core: the number 0 asks for no answer. `absent` names arguments that JSON would turn into null. */
export interface PageMessage {
  id: number
  channel: string
  args: unknown[]
  absent?: number[]
}

/** The core to a page: an answer, a refusal or an event. */
export type CoreMessage =
  { id: number; value?: unknown } | { id: number; error: string } | { channel: string; payload?: unknown }

/** The page asks for the window to follow the pointer. */
export const MOVE_WINDOW = 'window:beginMove'

/** The page asks for a message to be read out, if a screen reader runs. */
export const SAY = 'window:say'
