import { useEffect, useSyncExternalStore } from 'react'
import { core } from '../bridge/vellumate.ts'

export interface Route {
  /** Begins with "/". */
  path: string
  /** With its "?", or empty. */
  query: string
  /** With its "#", or empty. */
  fragment: string
}

/** The route in the fragment of the page's address: a path that may have a query and a fragment of its own. */
export function parseRoute(hash: string): Route {
  const [, route = '', fragment = ''] = /^#?([^#]*)(#.*)?$/.exec(hash) ?? []
  const mark = route.indexOf('?')
  const path = mark < 0 ? route : route.slice(0, mark)
  return { path: path.startsWith('/') ? path : `/${path}`, query: mark < 0 ? '' : route.slice(mark), fragment }
}

const follow = (listener: () => void) => {
  window.addEventListener('hashchange', listener)
  return () => window.removeEventListener('hashchange', listener)
}

export const useRoute = (): Route => parseRoute(useSyncExternalStore(follow, () => location.hash))

export type Navigate = (route: string, options?: { replace?: boolean }) => void

export const navigate: Navigate = (route, { replace = false } = {}) => {
  const hash = `#${route.startsWith('/') ? route : `/${route}`}`
  if (!replace && hash !== location.hash) {
    location.hash = hash
    return
  }
  history.replaceState(null, '', hash)
  // The browser says nothing here, also when a link leads to the present address once more.
  window.dispatchEvent(new HashChangeEvent('hashchange'))
}

/** Goes where the core sends the page. */
export function NavigateListener() {
  useEffect(() => core().app.onNavigate((route) => navigate(route)), [])
  return null
}

/** Global shortcuts rest while one is being recorded in the settings: any other screen gives them back. */
export function ShortcutResumeOnLeaveSettings() {
  const { path } = useRoute()
  useEffect(() => {
    if (path !== '/settings') void core().shortcuts.resume()
  }, [path])
  return null
}
