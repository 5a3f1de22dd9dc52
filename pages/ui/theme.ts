const DARK_QUERY = '(prefers-color-scheme: dark)'

const darkPreference = () => (typeof matchMedia === 'function' ? matchMedia(DARK_QUERY) : null)

export const systemPrefersDark = () => darkPreference()?.matches ?? false

export function resolveDark(theme: unknown): boolean {
  if (theme === 'light') return false
  if (theme === 'dark') return true
  return systemPrefersDark()
}

/** Gives the whole page its dark or light look; "system" and anything unknown follow the system as it is now. */
export function applyTheme(theme: unknown) {
  document.documentElement.dataset.theme = resolveDark(theme) ? 'dark' : 'light'
}

/** Calls back on each change of the system's preference. */
export function subscribeToSystemTheme(callback: () => void): () => void {
  const preference = darkPreference()
  if (!preference) return () => {}
  const listener = () => callback()
  preference.addEventListener('change', listener)
  return () => preference.removeEventListener('change', listener)
}
