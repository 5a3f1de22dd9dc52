import { useMemo, useState, type ReactNode } from 'react'
import { isVectorPicture } from '../../packages/shared/clip-media.ts'
import {
  DESKTOP_ICON_ORIGIN,
  resolveSourceIdentity,
  sourceIconCandidates,
  type RecordedSource,
  type SourceBadge,
} from '../../packages/shared/source-identity.ts'
import { classNames } from './class-names.ts'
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

/** Plain text: as a drawing, the letters took half as long to lay out as all else on the shelf. */
export function SourceBadgeGlyph({ badge, size }: { badge: SourceBadge; size: number }) {
  const style = { background: badge.bg, color: badge.fg, fontSize: size * 0.575, lineHeight: `${size}px` }
  return (
    <span className="source-badge" style={style} aria-hidden="true">
      {badge.letter}
    </span>
  )
}

/** Icons that have been seen: their cards show them at once instead of a letter first. */
const seen = new Set<string>()

/** When an icon was last found missing: cards that come and go need not ask for it each time. */
const missing = new Map<string, number>()
const ASK_AGAIN_MS = 60_000

const mayBeThere = (address: string) => Date.now() - (missing.get(address) ?? 0) > ASK_AGAIN_MS

interface SourceIconProps extends IconSource {
  size: number
  title?: string
  /** Drawn when there is neither an icon nor a letter. */
  fallback?: ReactNode
}

/** The icon of an application or site; until it has come, and when there is none, a coloured letter. */
export function SourceIcon({ size, title, fallback = null, ...source }: SourceIconProps) {
  const { appName, bundleId, appPath, url, legacyIcon } = source
  const { identity, candidates, badge } = useMemo(() => {
    const view = sourceIconView({ appName, bundleId, appPath, url, legacyIcon })
    return { ...view, candidates: view.candidates.filter(mayBeThere) }
  }, [appName, bundleId, appPath, url, legacyIcon])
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
      {!isLoaded && badge && <SourceBadgeGlyph badge={badge} size={size} />}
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
            missing.set(address, Date.now())
            setTried({ list, place: current.place + 1, loaded: false })
          }}
        />
      )}
    </span>
  )
}
