import { useMemo, useState, type ReactNode } from 'react'
import { isVectorPicture } from '../../../packages/shared/clip-media.ts'
import {
  DESKTOP_ICON_ORIGIN,
  resolveSourceIdentity,
  sourceIconCandidates,
  type RecordedSource,
  type SourceBadge,
} from '../../../packages/shared/source-identity.ts'
import { classNames } from '../../ui/class-names.ts'
import './source-icon.css'

export interface IconSource extends RecordedSource {
  /** A picture kept inside older clips. */
  legacyIcon?: unknown
}

/** Who a source is, the addresses that may have its icon, best first, and the letter that stands in for it. */
export function sourceIconView({ legacyIcon, ...source }: IconSource) {
  const identity = resolveSourceIdentity(source)
  const inline = isVectorPicture(String(legacyIcon)) ? null : legacyIcon
  return { identity, candidates: sourceIconCandidates(identity, 'desktop', inline), badge: identity.badge }
}

/** Sites draw their icons for white pages: on a dark card some would be black on black. */
export const isSiteIcon = (url: string) => url.startsWith(`${DESKTOP_ICON_ORIGIN}/site`)

export function SourceBadgeGlyph({ badge }: { badge: SourceBadge }) {
  return (
    <svg viewBox="0 0 20 20" aria-hidden="true">
      <rect width="20" height="20" rx="4.5" fill={badge.bg} />
      <text x="10" y="14.2" textAnchor="middle" fontSize="11.5" fontWeight="700" fill={badge.fg}>
        {badge.letter}
      </text>
    </svg>
  )
}

/** Icons that have been seen: their cards show them at once instead of a letter first. */
const seen = new Set<string>()

interface SourceIconProps extends IconSource {
  size: number
  title?: string
  /** Drawn when there is neither an icon nor a letter. */
  fallback?: ReactNode
}

/** The icon of an application or site; until it has come, and when there is none, a coloured letter. */
export function SourceIcon({ size, title, fallback = null, ...source }: SourceIconProps) {
  const { appName, bundleId, appPath, url, legacyIcon } = source
  const { identity, candidates, badge } = useMemo(
    () => sourceIconView({ appName, bundleId, appPath, url, legacyIcon }),
    [appName, bundleId, appPath, url, legacyIcon],
  )
  const list = candidates.join('\n')
  const [tried, setTried] = useState({ list, place: 0, loaded: false })
  const current = tried.list === list ? tried : { list, place: 0, loaded: false }
  const address = candidates[current.place]
  if (!address && !badge) return fallback

  const isLoaded = address !== undefined && (current.loaded || seen.has(address))
  return (
    <span
      className="source-icon"
      style={{ width: size, height: size }}
      data-tooltip={title ?? identity.label ?? undefined}
    >
      {!isLoaded && badge && <SourceBadgeGlyph badge={badge} />}
      {address && (
        <img
          key={address}
          src={address}
          alt=""
          draggable={false}
          className={classNames(isSiteIcon(address) && 'source-icon-site', isLoaded && 'source-icon-loaded')}
          onLoad={() => {
            seen.add(address)
            setTried({ ...current, loaded: true })
          }}
          onError={() => {
            seen.delete(address)
            setTried({ list, place: current.place + 1, loaded: false })
          }}
        />
      )}
    </span>
  )
}
