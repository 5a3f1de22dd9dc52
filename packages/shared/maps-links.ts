import type { MapsProvider } from './app-settings.ts'

/** A street address on the map of the user's choice. */
export function mapsSearchUrl(provider: MapsProvider, address: string): string {
  const query = encodeURIComponent(address)
  return provider === 'google'
    ? `https://www.google.com/maps/search/?api=1&query=${query}`
    : `https://maps.apple.com/?q=${query}`
}
