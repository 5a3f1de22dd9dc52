/** Share links, people and teams, as the pages ask for them. */
import type { ClipboardItem } from '../../packages/shared/clip.ts'
import { shownText } from '../core/shown-text.ts'
import type { DesktopWindow } from '../../platform/windows.ts'
import { writeToClipboard } from '../capture/clipboard/write-clipboard.ts'
import type { CoreServices } from '../services/core-services.ts'
import { keepSharedClip } from '../sharing/keep-shared-clip.ts'
import {
  createShareLinkForClip,
  listShareLinks,
  revokeShareLink,
  toShareLinkIpcResult,
  type ShareLinkDeps,
} from '../sharing/share-link-service.ts'
import { createTeamSync } from '../sharing/team-sync.ts'
import { attempt } from './attempt.ts'
import type { RequestHandlers } from './bridge-transport.ts'

type SharingServices = Pick<
  CoreServices,
  'desktop' | 'events' | 'library' | 'clipboard' | 'syncEngine' | 'sharing' | 'overlay' | 'currentClip'
>

const UNAVAILABLE = { ok: false, error: 'Sharing is not available yet.' } as const

export function sharingHandlers(services: SharingServices) {
  const { desktop, events, library, clipboard, syncEngine, sharing, overlay, currentClip } = services
  const { app, dialogs } = desktop
  const team = createTeamSync(syncEngine)

  async function confirmSensitive(): Promise<boolean> {
    const button = await dialogs.messageBox(
      {
        type: 'warning',
        title: 'Vellumate',
        message: 'Share a sensitive clip?',
        detail:
          'This clip is marked sensitive — it may contain a password, code, or card number. Anyone with the link can open it until it expires or you revoke it.',
        buttons: ['Cancel', 'Create link'],
        default: 0,
        cancel: 0,
      },
      overlay.getOverlayWindow() ?? undefined,
    )
    return button === 1
  }

  const links: ShareLinkDeps = {
    library,
    syncEngine,
    platform: app.info.platform,
    confirmSensitive,
    async writeUrlToClipboard(url) {
      const isWritten = await writeToClipboard(clipboard, { type: 'text', content: url }, { plainTextOnly: true })
      // The link is no clip of the shelf.
      if (isWritten) currentClip.setCurrentClipboardId(null)
      return isWritten
    },
  }

  /** Starts listening with the first request; `work` runs only where people share. */
  const withPeople =
    <Args extends unknown[]>(otherwise: string, work: (...args: Args) => Promise<object | void>) =>
    async (_asking: DesktopWindow, ...args: Args) => {
      if (!sharing.isEnabled()) return UNAVAILABLE
      sharing.startIfNeeded()
      return attempt(otherwise, () => work(...args))
    }

  function findClip(id: string): ClipboardItem {
    const clip = library.getItem(id) ?? sharing.getItem(id)
    if (!clip) throw new Error('Item not found')
    library.refuseUnreadable(clip)
    return clip
  }

  function ownClip(id: string): ClipboardItem {
    const clip = library.getItem(id)
    if (!clip) throw new Error('Item not found')
    library.refuseUnreadable(clip)
    return clip
  }

  return {
    'shareLinks:create': async (asking, id, options) => {
      const onEncrypting = () => events.toWindow(asking, 'shareLinks:progress', { id, phase: 'encrypting' })
      return toShareLinkIpcResult(await createShareLinkForClip({ ...links, onEncrypting }, id, options))
    },
    'shareLinks:list': () => listShareLinks(links),
    'shareLinks:revoke': (_asking, linkId) => revokeShareLink(links, linkId),

    'share:lookup': async (_asking, email) => {
      if (!sharing.isEnabled()) return { ...UNAVAILABLE, user: null }
      sharing.startIfNeeded()
      try {
        return { ok: true, user: (await sharing.lookup(email)).user ?? null }
      } catch (error) {
        return { ok: false, error: shownText(error, 'Lookup failed'), user: null }
      }
    },
    'share:people': () => (sharing.isEnabled() && sharing.startIfNeeded() ? sharing.listPeople() : []),
    'share:members': (_asking, id) => (sharing.isEnabled() && sharing.startIfNeeded() ? sharing.members(id) : []),
    'share:sendToInbox': withPeople('Share failed', async (recipient: string, id: string) => {
      await sharing.sendToInbox(recipient, findClip(id))
    }),
    'share:toCollection': withPeople('Share failed', async (collectionId: string, id: string) => {
      await sharing.shareToCollection(collectionId, findClip(id))
    }),
    'share:createCollection': async (_asking, name) => {
      if (!sharing.isEnabled()) return UNAVAILABLE
      sharing.startIfNeeded()
      return attempt('Could not create collection', async () => ({
        collection: (await sharing.createCollection(name)).collection,
      }))
    },
    'share:addMember': withPeople('Could not add person', async (collectionId: string, email: string) => {
      await sharing.addMember(collectionId, email)
    }),
    'share:removeMember': withPeople('Could not remove person', async (collectionId: string, uid: string) => {
      await sharing.removeMember(collectionId, uid)
    }),
    'share:keep': (_asking, id) => keepSharedClip(services, id),

    'team:create': (_asking, name) => team.createWorkspace(name),
    'team:join': (_asking, code) => team.joinWorkspace(code),
    'team:list': () => team.listMyWorkspaces(),
    'team:members': (_asking, id) => team.listMembers(id),
    'team:leave': (_asking, id) => team.leaveWorkspace(id),
    'team:shareClip': (_asking, workspaceId, id) =>
      attempt('Share failed', async () => void (await team.shareClip(workspaceId, ownClip(id)))),
    'team:shareSnippet': (_asking, workspaceId, id) =>
      attempt('Share failed', async () => {
        const snippet = library.listSnippets().find((one) => one.id === id)
        if (!snippet) throw new Error('Snippet not found')
        await team.shareSnippet(workspaceId, snippet)
      }),
    'team:deleteClip': (_asking, workspaceId, clipId) => team.deleteSharedClip(workspaceId, clipId),
    'team:listen': (asking, workspaceId) => {
      team.listenWorkspace(workspaceId, {
        onClips: (clips) => events.toWindow(asking, 'team:clips', { workspaceId, clips }),
        onSnippets: (snippets) => events.toWindow(asking, 'team:snippets', { workspaceId, snippets }),
      })
      return true
    },
    'team:stopListen': (_asking, workspaceId) => {
      team.stopListening(workspaceId)
      return true
    },

    'team:board:create': (_asking, workspaceId, name) => team.createBoard(workspaceId, name),
    'team:board:delete': (_asking, workspaceId, boardId) => team.deleteBoard(workspaceId, boardId),
    'team:board:addItem': (_asking, workspaceId, boardId, id, x, y) =>
      attempt('Add failed', async () => void (await team.addBoardItem(workspaceId, boardId, ownClip(id), x, y))),
    'team:board:addText': (_asking, workspaceId, boardId, text, x, y) =>
      attempt('Add failed', async () => void (await team.addBoardText(workspaceId, boardId, text, x, y))),
    'team:board:move': (_asking, workspaceId, boardId, itemId, x, y) =>
      team.moveBoardItem(workspaceId, boardId, itemId, x, y),
    'team:board:removeItem': (_asking, workspaceId, boardId, itemId) =>
      team.removeBoardItem(workspaceId, boardId, itemId),
    'team:board:listen': (asking, workspaceId, boardId) => {
      team.listenBoardItems(workspaceId, boardId, (items) =>
        events.toWindow(asking, 'team:board:items', { boardId, items }),
      )
      return true
    },
    'team:board:stopListen': (_asking, boardId) => {
      team.stopBoardItems(boardId)
      return true
    },
    'team:board:setCursor': (_asking, workspaceId, boardId, x, y) => team.setCursor(workspaceId, boardId, x, y),
    'team:board:removeCursor': (_asking, workspaceId, boardId) => team.removeCursor(workspaceId, boardId),
    'team:board:cursors:listen': (asking, workspaceId, boardId) => {
      team.listenCursors(workspaceId, boardId, (cursors) =>
        events.toWindow(asking, 'team:board:cursors', { boardId, cursors }),
      )
      return true
    },
    'team:board:cursors:stop': (_asking, boardId) => {
      team.stopCursors(boardId)
      return true
    },
    'team:boards:listen': (asking, workspaceId) => {
      team.listenBoards(workspaceId, (boards) => events.toWindow(asking, 'team:boards', { workspaceId, boards }))
      return true
    },
    'team:boards:stopListen': (_asking, workspaceId) => {
      team.stopBoardsList(workspaceId)
      return true
    },
  } satisfies Partial<RequestHandlers>
}
