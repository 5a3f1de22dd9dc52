import { randomBytes } from 'node:crypto'
import { cutText } from '../../packages/shared/cut-text.ts'
import type { ClipboardItem } from '../../packages/shared/clip.ts'
import type { Snippet } from '../../packages/shared/search-filters.ts'
import { isRecoveryCodeClip } from '../../packages/shared/recovery-clip.ts'
import {
  type Cloud,
  type CloudDocument,
  CloudError,
  type CloudFields,
  type CloudUser,
  SERVER_TIME,
  type Unsubscribe,
} from '../cloud/cloud.ts'
import type { SyncEngine } from '../sync/sync-engine.ts'

export interface Workspace {
  id: string
  name: string
  ownerId: string
  ownerEmail: string
  inviteCode: string
  shareToken: string
  createdAt: number
}

export interface WorkspaceMember {
  uid: string
  email: string
  role: string
  addedAt: number
}

interface Contribution {
  id: string
  workspaceId: string
  sharedByUid: string
  sharedByEmail: string
  sharedAt: number
}

export interface WorkspaceClip
  extends Contribution, Pick<ClipboardItem, 'type' | 'content' | 'preview' | 'title' | 'hash'> {}

export interface WorkspaceSnippet extends Contribution {
  trigger: string
  body: string
  name: string
}

export interface Board {
  id: string
  workspaceId: string
  name: string
  ownerUid: string
  createdAt: number
  updatedAt: number
}

export interface BoardItem {
  id: string
  boardId: string
  type: string
  content: string
  preview: string
  title: string
  x: number
  y: number
  addedByUid: string
  addedByEmail: string
  addedAt: number
}

export interface BoardCursor {
  uid: string
  email: string
  x: number
  y: number
  updatedAt: number
}

const hex = (bytes: number) => randomBytes(bytes).toString('hex')

const timeOf = (value: unknown) => (typeof value === 'number' ? value : 0)
/** The records as they are stored; order is all that this program needs of them. */
const recordsOf = <Shape>(documents: readonly CloudDocument[]) =>
  documents.map(({ fields }) => fields as unknown as Shape)
const inOrder = <Shape>(documents: readonly CloudDocument[], field: keyof Shape & string, newestFirst = false) =>
  recordsOf<Shape>(documents).sort((a, b) => (timeOf(a[field]) - timeOf(b[field])) * (newestFirst ? -1 : 1))

/** What a team gets to see of a clip: words, never a secret. */
function sharedText(clip: ClipboardItem, where: string): { type: ClipboardItem['type']; content: string } {
  if (clip.metadata.sensitive || isRecoveryCodeClip(clip.metadata))
    throw new Error(`Sensitive clips can't be shared ${where}.`)
  const isBinary = clip.type === 'image' || clip.type === 'file'
  const content = isBinary ? clip.preview : clip.content
  if (!content.trim()) throw new Error('Nothing textual to share from that clip.')
  return { type: isBinary ? 'text' : clip.type, content }
}

/** One listener a key: the newer caller takes over from the earlier one. */
class Listeners {
  readonly #running = new Map<string, Unsubscribe[]>()

  start(key: string, begin: () => Unsubscribe[]): Unsubscribe {
    this.stop(key)
    const stops = begin()
    this.#running.set(key, stops)
    return () => {
      if (this.#running.get(key) === stops) this.stop(key)
    }
  }

  stop = (key: string): void => {
    for (const end of this.#running.get(key) ?? []) end()
    this.#running.delete(key)
  }

  stopAll(): void {
    for (const key of this.#running.keys()) this.stop(key)
  }
}

/** Workspaces that teams share: clips, snippets, and boards on which everyone sees the others' pointers. */
export function createTeamSync({ getFirestoreContext }: Pick<SyncEngine, 'getFirestoreContext'>) {
  const feeds = new Listeners()
  const boardLists = new Listeners()
  const boards = new Listeners()
  const cursors = new Listeners()

  function signedIn(): { cloud: Cloud; user: CloudUser } {
    const account = getFirestoreContext()
    if (!account) throw new Error('Sign in to use shared boards.')
    return account
  }

  const membership = (user: CloudUser, workspaceId: string) => `users/${user.uid}/workspace_memberships/${workspaceId}`
  const boardPath = (workspaceId: string, boardId: string) => `workspaces/${workspaceId}/boards/${boardId}`

  const watch = <Shape>(
    collection: string,
    told: (records: Shape[]) => void,
    read: (documents: CloudDocument[]) => Shape[],
  ): Unsubscribe =>
    signedIn().cloud.documents.watchQuery(
      { collection },
      ({ documents }) => told(read(documents)),
      () => {}, // The list stops changing; a page that asks again starts over.
    )

  /** Changes what is there: a document that another member has deleted does not come back as a stub. */
  async function updateExisting(path: string, fields: CloudFields): Promise<void> {
    await signedIn()
      .cloud.documents.update(path, fields)
      .catch((error: unknown) => {
        if (!(error instanceof CloudError && error.code === 'not-found')) throw error
      })
  }

  async function place(
    workspaceId: string,
    boardId: string,
    item: Omit<BoardItem, 'boardId' | 'addedByUid' | 'addedByEmail' | 'addedAt'>,
  ) {
    const { cloud, user } = signedIn()
    const addedAt = Date.now()
    const whole: BoardItem = { ...item, boardId, addedByUid: user.uid, addedByEmail: user.email, addedAt }
    const path = boardPath(workspaceId, boardId)
    await cloud.documents.set(`${path}/items/${item.id}`, { ...whole })
    await updateExisting(path, { updatedAt: addedAt })
    return whole
  }

  async function readWorkspace({ documents }: Cloud, id: string): Promise<Workspace | null> {
    try {
      const document = await documents.read(`workspaces/${id}`)
      return document && (document.fields as unknown as Workspace)
    } catch (error) {
      // This account was removed from the workspace; its other workspaces still load.
      if (error instanceof CloudError && error.code === 'permission-denied') return null
      throw error
    }
  }

  return {
    async createWorkspace(name: string): Promise<Workspace> {
      const { cloud, user } = signedIn()
      const now = Date.now()
      const workspace: Workspace = {
        id: hex(6),
        name: name.trim() || 'New board',
        ownerId: user.uid,
        ownerEmail: user.email,
        inviteCode: hex(5),
        shareToken: hex(6),
        createdAt: now,
      }
      const member: WorkspaceMember = { uid: user.uid, email: user.email, role: 'owner', addedAt: now }
      await cloud.documents.set(`workspaces/${workspace.id}`, { ...workspace })
      await cloud.documents.set(`workspaces/${workspace.id}/members/${user.uid}`, { ...member })
      await cloud.documents.set(membership(user, workspace.id), {
        workspaceId: workspace.id,
        role: 'owner',
        joinedAt: now,
      })
      return workspace
    },
    async joinWorkspace(code: string): Promise<Workspace> {
      const { cloud, user } = signedIn()
      const codeOrToken = code.trim()
      if (!codeOrToken) throw new Error('Enter an invite code or share link.')
      const { workspace } = await cloud.call<{ workspace: Workspace }>('joinWorkspace', { codeOrToken })
      await cloud.documents.set(membership(user, workspace.id), {
        workspaceId: workspace.id,
        role: 'member',
        joinedAt: Date.now(),
      })
      return workspace
    },
    async listMyWorkspaces(): Promise<Workspace[]> {
      const { cloud, user } = signedIn()
      const workspaces: Workspace[] = []
      for (const { id } of await cloud.documents.query({ collection: `users/${user.uid}/workspace_memberships` })) {
        const workspace = await readWorkspace(cloud, id)
        if (workspace) workspaces.push(workspace)
      }
      return workspaces.sort((a, b) => a.createdAt - b.createdAt)
    },
    async listMembers(workspaceId: string): Promise<WorkspaceMember[]> {
      const members = await signedIn().cloud.documents.query({ collection: `workspaces/${workspaceId}/members` })
      return inOrder<WorkspaceMember>(members, 'addedAt')
    },
    async leaveWorkspace(workspaceId: string): Promise<void> {
      const { cloud, user } = signedIn()
      await cloud.documents.delete(`workspaces/${workspaceId}/members/${user.uid}`)
      await cloud.documents.delete(membership(user, workspaceId))
      feeds.stop(workspaceId)
    },

    async shareClip(workspaceId: string, clip: ClipboardItem): Promise<WorkspaceClip> {
      const { cloud, user } = signedIn()
      const { id, preview, title, hash } = clip
      const shared: WorkspaceClip = {
        id,
        workspaceId,
        ...sharedText(clip, 'with a team'),
        preview,
        title,
        sharedByUid: user.uid,
        sharedByEmail: user.email,
        sharedAt: Date.now(),
        hash,
      }
      await cloud.documents.set(`workspaces/${workspaceId}/clips/${id}`, { ...shared, sharedAtTs: SERVER_TIME })
      return shared
    },
    async shareSnippet(workspaceId: string, { id, trigger, body, name }: Snippet): Promise<WorkspaceSnippet> {
      const { cloud, user } = signedIn()
      const shared: WorkspaceSnippet = {
        id,
        workspaceId,
        trigger,
        body,
        name: name ?? '',
        sharedByUid: user.uid,
        sharedByEmail: user.email,
        sharedAt: Date.now(),
      }
      await cloud.documents.set(`workspaces/${workspaceId}/snippets/${id}`, { ...shared })
      return shared
    },
    deleteSharedClip: async (workspaceId: string, clipId: string) =>
      signedIn().cloud.documents.delete(`workspaces/${workspaceId}/clips/${clipId}`),
    listenWorkspace(
      workspaceId: string,
      told: { onClips(clips: WorkspaceClip[]): void; onSnippets(snippets: WorkspaceSnippet[]): void },
    ): Unsubscribe {
      return feeds.start(workspaceId, () => [
        watch<WorkspaceClip>(`workspaces/${workspaceId}/clips`, told.onClips, (documents) =>
          inOrder<WorkspaceClip & { sharedAtTs?: unknown }>(documents, 'sharedAt', true).map(
            ({ sharedAtTs: _stored, ...clip }) => clip,
          ),
        ),
        watch<WorkspaceSnippet>(`workspaces/${workspaceId}/snippets`, told.onSnippets, (documents) =>
          recordsOf<WorkspaceSnippet>(documents).sort((a, b) => String(a.trigger).localeCompare(String(b.trigger))),
        ),
      ])
    },
    stopListening: feeds.stop,

    async createBoard(workspaceId: string, name: string): Promise<Board> {
      const { cloud, user } = signedIn()
      const now = Date.now()
      const board: Board = {
        id: hex(6),
        workspaceId,
        name: name.trim() || 'Untitled board',
        ownerUid: user.uid,
        createdAt: now,
        updatedAt: now,
      }
      await cloud.documents.set(boardPath(workspaceId, board.id), { ...board })
      return board
    },
    deleteBoard: async (workspaceId: string, boardId: string) =>
      signedIn().cloud.documents.delete(boardPath(workspaceId, boardId)),
    async addBoardItem(workspaceId: string, boardId: string, clip: ClipboardItem, x: number, y: number) {
      signedIn()
      const { id, preview, title } = clip
      return place(workspaceId, boardId, { id, ...sharedText(clip, 'on a board'), preview, title, x, y })
    },
    async addBoardText(workspaceId: string, boardId: string, text: string, x: number, y: number) {
      signedIn()
      const content = text.trim()
      if (!content) throw new Error('Nothing to add.')
      const type = /^https?:\/\//i.test(content) ? 'link' : 'text'
      const title = cutText(content.split('\n', 1)[0]!, 80)
      return place(workspaceId, boardId, { id: hex(6), type, content, preview: cutText(content, 160), title, x, y })
    },
    moveBoardItem: async (workspaceId: string, boardId: string, itemId: string, x: number, y: number) =>
      updateExisting(`${boardPath(workspaceId, boardId)}/items/${itemId}`, { x, y }),
    removeBoardItem: async (workspaceId: string, boardId: string, itemId: string) =>
      signedIn().cloud.documents.delete(`${boardPath(workspaceId, boardId)}/items/${itemId}`),
    listenBoards: (workspaceId: string, onBoards: (boards: Board[]) => void): Unsubscribe =>
      boardLists.start(workspaceId, () => [
        watch(`workspaces/${workspaceId}/boards`, onBoards, (documents) =>
          inOrder<Board>(documents, 'updatedAt', true),
        ),
      ]),
    stopBoardsList: boardLists.stop,
    listenBoardItems: (workspaceId: string, boardId: string, onItems: (items: BoardItem[]) => void): Unsubscribe =>
      boards.start(boardId, () => [
        watch(`${boardPath(workspaceId, boardId)}/items`, onItems, (documents) =>
          inOrder<BoardItem>(documents, 'addedAt'),
        ),
      ]),
    stopBoardItems: boards.stop,

    async setCursor(workspaceId: string, boardId: string, x: number, y: number): Promise<void> {
      const { cloud, user } = signedIn()
      const { uid, email } = user
      const cursor: BoardCursor = { uid, email, x, y, updatedAt: Date.now() }
      await cloud.documents.merge(`${boardPath(workspaceId, boardId)}/cursors/${uid}`, { ...cursor })
    },
    async removeCursor(workspaceId: string, boardId: string): Promise<void> {
      const { cloud, user } = signedIn()
      await cloud.documents.delete(`${boardPath(workspaceId, boardId)}/cursors/${user.uid}`).catch(() => {})
    },
    listenCursors: (workspaceId: string, boardId: string, onCursors: (cursors: BoardCursor[]) => void): Unsubscribe =>
      cursors.start(boardId, () => [
        watch(`${boardPath(workspaceId, boardId)}/cursors`, onCursors, recordsOf<BoardCursor>),
      ]),
    stopCursors: cursors.stop,
    stopAll(): void {
      for (const listeners of [feeds, boardLists, boards, cursors]) listeners.stopAll()
    },
  }
}
