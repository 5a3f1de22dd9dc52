import { APP_VERSION } from '../packages/shared/app-constants.ts'
import { DEFAULT_SETTINGS, type AppSettings } from '../packages/shared/app-settings.ts'
import { BRIDGE_MEMBERS, type EventPayloads, type RequestChannels } from '../packages/shared/bridge-members.ts'
import type { ClipboardListItem } from '../packages/shared/clip.ts'
import type { Collection } from '../packages/shared/search-filters.ts'
import { SIGNED_OUT_STATE } from '../packages/shared/sync-records.ts'
import type { AppConstants, UpdateState } from '../packages/shared/vellumate-api.ts'
import { SAMPLE_COLLECTIONS, sampleClips } from './sample-library.ts'

export type Answers = {
  [Channel in keyof RequestChannels]: (
    ...args: Parameters<RequestChannels[Channel]>
  ) => Awaited<ReturnType<RequestChannels[Channel]>> | ReturnType<RequestChannels[Channel]>
}

export interface CoreOptions {
  clips?: ClipboardListItem[]
  collections?: Collection[]
  settings?: Partial<AppSettings>
  answers?: Partial<Answers>
}

export const UP_TO_DATE: UpdateState = {
  latestVersion: null,
  currentVersion: APP_VERSION,
  updateAvailable: false,
  downloadUrl: null,
  notes: null,
  checkedAt: null,
  checkFailed: false,
  downloaded: false,
  downloading: false,
  downloadFailed: false,
  downloadProgress: null,
  refusedVersion: null,
  canBackgroundUpdate: false,
  platformLabel: 'Linux PC',
}

/** A core of plain data behind the bridge of a page: change `clips`, `settings` or `answers` and the page sees it. */
export class PageCore {
  clips: ClipboardListItem[]
  settings: AppSettings
  collections: Collection[]
  private beforeDeletion: Collection[] = []
  /** Every request and message of the page, in order. */
  readonly calls: { channel: string; args: unknown[] }[] = []
  answers: Partial<Answers>

  constructor(options: CoreOptions = {}) {
    this.clips = options.clips ?? sampleClips()
    this.settings = { ...DEFAULT_SETTINGS, hasOnboarded: true, postSubscribeGuideShown: true, ...options.settings }
    this.collections = options.collections ?? SAMPLE_COLLECTIONS
    this.answers = options.answers ?? {}
  }

  private clip = (id: string) => this.clips.find((clip) => clip.id === id) ?? null

  private bump = (id: string) => {
    const clip = this.clip(id)
    if (!clip) return null
    const now = Date.now()
    const bumped = { ...clip, updatedAt: now, metadata: { ...clip.metadata, contentEventAt: now } }
    this.clips = [bumped, ...this.clips.filter((one) => one !== clip)]
    return bumped
  }

  private change = (id: string, patch: (clip: ClipboardListItem) => Partial<ClipboardListItem>) => {
    this.clips = this.clips.map((clip) => (clip.id === id ? { ...clip, ...patch(clip) } : clip))
    return this.clip(id)
  }

  private changeCollection = (id: string, patch: Partial<Collection>): true => {
    this.collections = this.collections.map((one) => (one.id === id ? { ...one, ...patch } : one))
    return true
  }

  private readonly defaults: Partial<Answers> = {
    'settings:get': () => this.settings,
    'settings:update': (patch) => (this.settings = { ...this.settings, ...patch }),
    'ai:turnOn': (what) => (this.settings = { ...this.settings, aiEnabled: true, [what]: true }),
    'settings:openWindow': () => true,
    'shortcuts:try': () => true,
    'shortcuts:areLent': () => true,
    'clipboard:search': ({ query, kind, collectionId }, limit = 50, offset = 0) => {
      const words = query.toLowerCase().split(/\s+/).filter(Boolean)
      const found = this.clips.filter((clip) => {
        const text = `${clip.title} ${clip.preview} ${clip.sourceApp}`.toLowerCase()
        if (collectionId === 'pinned' && !clip.isPinned) return false
        if (collectionId === 'favorites' && !clip.isFavorite) return false
        if (collectionId && !['all', 'pinned', 'favorites'].includes(collectionId)) {
          if (!clip.collectionIds.includes(collectionId)) return false
        }
        return (!kind || clip.metadata.provenance?.kind === kind) && words.every((word) => text.includes(word))
      })
      return found.slice(offset, offset + limit)
    },
    'clipboard:get': (id) => this.clip(id),
    'clipboard:getCurrent': () => this.clips[0]?.id ?? null,
    'clipboard:paste': this.bump,
    'clipboard:pastePlain': this.bump,
    'clipboard:copy': this.bump,
    'clipboard:copyPlain': this.bump,
    'clipboard:pasteMany': (ids) => ({ ok: true, text: '', count: ids.length }),
    'clipboard:togglePin': (id) => this.change(id, ({ isPinned }) => ({ isPinned: !isPinned })),
    'clipboard:toggleFavorite': (id) => this.change(id, ({ isFavorite }) => ({ isFavorite: !isFavorite })),
    'clipboard:deleteMany': (ids) => {
      this.clips = this.clips.filter((clip) => !ids.includes(clip.id))
      return true
    },
    'clipboard:quickLook': () => ({ ok: true }),
    'clipboard:countActive': () => this.clips.length,
    'clipboard:devices': () => [],
    'collections:list': () => this.collections,
    'collections:create': (name) => {
      const last = this.collections.at(-1)!
      const created: Collection = { ...last, id: `own-${name}`, name, sortOrder: last.sortOrder + 1, itemCount: 0 }
      this.collections = [...this.collections, { ...created, isSystem: false, kind: 'manual', rules: null }]
      return this.collections.at(-1)!
    },
    'collections:rename': (id, name) => this.changeCollection(id, { name }),
    'collections:setEnabled': (id, enabled) => this.changeCollection(id, { enabled }),
    'collections:deleteWithUndo': (id) => {
      this.beforeDeletion = this.collections
      this.collections = this.collections.filter((one) => one.id !== id)
      return true
    },
    'collections:undoDelete': () => {
      this.collections = this.beforeDeletion
      return true
    },
    'collections:reorder': (ids) => {
      this.collections = ids.flatMap((id) => this.collections.find((one) => one.id === id) ?? [])
      return true
    },
    'collections:addItem': () => true,
    'data:stats': () => ({ totalItems: this.clips.length, totalCollections: 1 }),
    'updates:state': () => UP_TO_DATE,
    'snippets:expand': () => ({ ok: false, error: 'No snippet' }),
    'snippets:list': () => [],
    'overlay:getVisible': () => true,
    'sync:getState': () => SIGNED_OUT_STATE,
    'queue:get': () => ({ ids: [], position: 0, total: 0, canUndo: false }),
    'launch:getConfig': () => ({ waitlistMode: false, mobileWaitlistMode: true, affiliatesEnabled: false }),
    'ai:lastError': () => null,
    'ai:searchModel': () => 'ready',
  }

  private async answer(channel: string, args: unknown[]): Promise<unknown> {
    this.calls.push({ channel, args })
    const handler = { ...this.defaults, ...this.answers }[channel as keyof Answers] as
      ((...args: unknown[]) => unknown) | undefined
    return handler?.(...args)
  }

  /** An answer or a failure as the bridge carries them. */
  reply = async (channel: string, args: unknown[]): Promise<{ value?: unknown; error?: string }> => {
    try {
      return { value: await this.answer(channel, args) }
    } catch (error) {
      return { error: error instanceof Error ? error.message : String(error) }
    }
  }

  /** The arguments of each call on a channel so far. */
  callsOf = (channel: string) => this.calls.filter((call) => call.channel === channel).map((call) => call.args)
}

export const APP_CONSTANTS: AppConstants = {
  platform: 'linux',
  windowKind: 'overlay',
  windowMaterial: 'none',
  hasAccounts: true,
  hasGoogleSignIn: true,
}

interface BridgeSetup {
  members: typeof BRIDGE_MEMBERS
  app: AppConstants
}

interface PageGlobals {
  askCore: (channel: string, args: unknown[]) => Promise<{ value?: unknown; error?: string }>
  pushEvent: (channel: string, payload: unknown) => void
  vellumate: Record<string, unknown>
}

/** Publishes the bridge object to a page; it runs there, before the page's own scripts, so it stands on its own. */
export function installBridge({ members, app }: BridgeSetup) {
  const page = globalThis as unknown as PageGlobals
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  page.pushEvent = (channel, payload) => listeners.get(channel)?.forEach((listener) => listener(payload))
  const make = ({ kind, channel }: { kind: string; channel: string }) => {
    if (kind === 'hear') {
      return (listener: (payload: unknown) => void) => {
        const own = (payload: unknown) => listener(payload)
        listeners.set(channel, (listeners.get(channel) ?? new Set()).add(own))
        return () => listeners.get(channel)?.delete(own)
      }
    }
    return async (...args: unknown[]) => {
      const { value, error } = await page.askCore(channel, args)
      if (error !== undefined) throw new Error(`Error invoking remote method '${channel}': Error: ${error}`)
      return value
    }
  }
  const spaces = Object.entries(members).map(([space, all]) => [
    space,
    Object.fromEntries(Object.entries(all).map(([name, member]) => [name, make(member)])),
  ])
  const { 'team.board': board, 'team.boards': boards, ...bridge } = Object.fromEntries(spaces)
  page.vellumate = { ...bridge, app: { ...bridge.app, ...app }, team: { ...bridge.team, board, boards } }
}

/** Puts the bridge into this very process, for page logic that needs no page; answers a way to push events. */
export function installBridgeHere(core: PageCore, platform = 'linux') {
  const here = globalThis as unknown as PageGlobals & { window: unknown }
  here.window ??= globalThis
  here.askCore = core.reply
  installBridge({ members: BRIDGE_MEMBERS, app: { ...APP_CONSTANTS, platform } })
  return <Channel extends keyof EventPayloads>(channel: Channel, payload?: EventPayloads[Channel]) =>
    here.pushEvent(channel, payload)
}
