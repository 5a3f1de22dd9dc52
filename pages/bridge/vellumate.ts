import type { BreadcrumbPayload, RendererErrorPayload, VellumateAPI } from '../../packages/shared/vellumate-api.ts'

declare global {
  interface Window {
    vellumate?: VellumateAPI
  }
}

/** The bridge to the core; nothing when the page was opened outside the program's windows. */
export const getVellumateAPI = (): VellumateAPI | undefined => globalThis.window?.vellumate

/**
 * The bridge for everything below the page root, which draws nothing else without one.
 * Asked for at each use, never kept, so that a page can be tried with a bridge of its own.
 */
export function core(): VellumateAPI {
  const bridge = getVellumateAPI()
  if (!bridge) throw new Error('This page runs outside Vellumate.')
  return bridge
}

/** Tells the core of a page's error; never fails, since its callers are already dealing with one. */
export function reportRendererError(payload: RendererErrorPayload) {
  try {
    getVellumateAPI()?.diagnostics.reportRendererError(payload)
  } catch (error) {
    console.warn('[page] an error could not be reported', error)
  }
}

export function reportRendererBreadcrumb(payload: BreadcrumbPayload) {
  try {
    getVellumateAPI()?.diagnostics.breadcrumb(payload)
  } catch (error) {
    console.warn('[page] a breadcrumb could not be reported', error)
  }
}

const REFUSAL = /^Error invoking remote method '[^']*':\s*/

/** Whether an error is the core's answer to a request, and no fault of the page. */
export const isRefusal = (error: unknown): boolean => error instanceof Error && REFUSAL.test(error.message)

/** What a failed request says to the user: the core's own words, without the transport's prefix and the error's class. */
export function errorText(error: unknown, otherwise: string): string {
  const message = error instanceof Error ? error.message : typeof error === 'string' ? error : ''
  const said = message
    .replace(REFUSAL, '')
    .replace(/^[A-Za-z]*Error:\s*/, '')
    .trim()
  return said || otherwise
}
