import { isSharedClipItem } from '../../../packages/shared/cloud-clips.ts'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { clipLinkUrl } from '../../../packages/shared/clip-media.ts'
import { clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import { resolveSourceIdentity } from '../../../packages/shared/source-identity.ts'
import { isUnproven } from '../../../packages/shared/unproven-clips.ts'
import { classNames } from '../../ui/class-names.ts'
import { getDeviceBadgeClass, getPlatformLabel, shortDeviceName } from '../../ui/device-labels.ts'
import { formatRelativeTime } from '../../ui/formats.ts'
import { shortPath } from './card-texts.ts'
import { ownPress } from './card-button.tsx'
import { SourceIcon } from '../../ui/source-icon.tsx'
import './card-meta.css'

export interface CardMetaProps {
  deviceName: string
  deviceId: string
  devicePlatform?: string
  sourceApp: string | null
  sourceBundleId?: string
  sourceAppPath?: string
  sourceUrl?: string
  sourceLocation?: string
  url?: string
  updatedAt: number
  onUrlClick: () => void
  /** One line, for file cards. */
  compact?: boolean
}

/** Names that people give a device when they mean its kind. */
const KIND_NAMES = ['mac', 'win', 'windows', 'linux', 'iphone', 'android', 'mobile', 'ipad']

export function deviceLabel(deviceName: string, devicePlatform?: string): string {
  const name = shortDeviceName(deviceName)
  const platform = getPlatformLabel(devicePlatform)
  const isSame = name.toLowerCase() === platform.toLowerCase()
  if (!platform || isSame) return name
  return KIND_NAMES.includes(name.toLowerCase()) ? platform : `${name} · ${platform}`
}

function hostOf(link: string, max: number): string {
  return (URL.canParse(link) && new URL(link).hostname) || shortPath(link, max)
}

const textOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined)

/** Where the clip lay, unless that only names the application again. */
function locationOf({ sourceApp, metadata }: ClipboardListItem): string | undefined {
  const location = textOf(metadata.sourceLocation)
  const isTheApp =
    location === metadata.sourceAppPath || (sourceApp && location?.replace(/\.app\/?$/, '').endsWith(sourceApp))
  return isTheApp ? undefined : location
}

/** What the foot of a card says of its clip. A secret's link stays out of it, also where it was copied from. */
export function cardMetaOf(item: ClipboardListItem): Omit<CardMetaProps, 'onUrlClick'> {
  const { metadata, sourceApp } = item
  const isSecret = metadata.sensitive === true
  const here = isSharedClipItem(item) ? 'Shared' : 'This device'
  const deviceName = textOf(metadata.deviceName) ?? textOf(metadata.syncedFrom) ?? here
  return {
    deviceName,
    deviceId: textOf(metadata.deviceId) ?? deviceName,
    devicePlatform: textOf(metadata.devicePlatform),
    sourceApp,
    sourceBundleId: textOf(metadata.sourceBundleId),
    sourceAppPath: textOf(metadata.sourceAppPath),
    sourceUrl: isSecret || isUnproven(item.hash) ? undefined : textOf(metadata.sourceUrl),
    sourceLocation: isSecret ? undefined : locationOf(item),
    url: isSecret ? undefined : clipLinkUrl(item) || undefined,
    updatedAt: clipShelfRecency(item),
  }
}

export const metaHasPlace = ({ url, sourceLocation }: Pick<CardMetaProps, 'url' | 'sourceLocation'>) =>
  Boolean(url || sourceLocation)

function Source({ sourceApp, sourceBundleId, sourceAppPath, sourceUrl }: CardMetaProps) {
  const source = { appName: sourceApp, bundleId: sourceBundleId, appPath: sourceAppPath }
  const { browser, siteName, siteDomain } = resolveSourceIdentity({ ...source, url: sourceUrl })
  const isSite = browser && siteName !== null
  const tooltip = isSite ? `${siteDomain} · ${sourceApp}` : (sourceApp ?? '')
  return (
    <span className="card-source" data-tooltip={tooltip}>
      <SourceIcon {...source} url={isSite ? sourceUrl : undefined} size={14} title={tooltip} />
      <span>{isSite ? siteName : sourceApp}</span>
    </span>
  )
}

function Place({ url, sourceLocation = '', onUrlClick }: CardMetaProps) {
  if (!url) {
    return (
      <div className="card-place" data-tooltip={sourceLocation}>
        {shortPath(sourceLocation, 18)}
      </div>
    )
  }
  return (
    <div className="card-place">
      <button type="button" role="link" data-tooltip={url} {...ownPress(onUrlClick)}>
        {hostOf(url, 12)}
      </button>
    </div>
  )
}

function Age({ updatedAt }: Pick<CardMetaProps, 'updatedAt'>) {
  return <time dateTime={new Date(updatedAt).toISOString()}>{formatRelativeTime(updatedAt)}</time>
}

/** The foot of a card: from where, from which device and application, and when. */
export function CardMeta(props: CardMetaProps) {
  const { deviceName, deviceId, devicePlatform, sourceApp, url, updatedAt, compact = false } = props
  const device = deviceLabel(deviceName, devicePlatform)
  if (compact) {
    return (
      <div className="card-meta">
        <div className="card-meta-line">
          <span className="card-origin" data-tooltip={sourceApp ?? url ?? deviceName}>
            {sourceApp ?? (url ? hostOf(url, 14) : device)}
          </span>
          <Age updatedAt={updatedAt} />
        </div>
      </div>
    )
  }
  return (
    <div className="card-meta">
      {metaHasPlace(props) && <Place {...props} />}
      <div className="card-meta-line">
        <span className={classNames('card-device', getDeviceBadgeClass(deviceId))} data-tooltip={deviceName}>
          <span>{device}</span>
        </span>
        {sourceApp && <Source {...props} />}
        <Age updatedAt={updatedAt} />
      </div>
    </div>
  )
}
