import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { until } from '../../test/until.ts'
import { startCloud } from '../../test/cloud/start-cloud.ts'
import { libraryFolder, PIXEL, textClip } from '../../test/library-fixture.ts'
import { SIGNED_OUT_STATE } from '../../packages/shared/sync-records.ts'
import type { Cloud } from '../cloud/cloud.ts'
import { createShareSync } from './share-sync.ts'
import { createTeamSync, type BoardItem, type WorkspaceClip } from './team-sync.ts'

const folder = libraryFolder()
const library = folder.open()
let server: Awaited<ReturnType<typeof startCloud>>
let ann: Cloud
let ben: Cloud

beforeAll(async () => {
  server = await startCloud()
  server.rule = () => null
  ann = await server.client('ann@example.com')
  ben = await server.client('ben@example.com')
})
afterAll(async () => {
  await server.close()
  folder.remove()
})

const engineOf = (cloud: Cloud, isAdmin = true) => ({
  getState: () => ({ ...SIGNED_OUT_STATE, isAdmin }),
  getFirestoreContext: () => cloud.identity.user && { cloud, user: cloud.identity.user },
})

it('shows what others share, whatever they wrote, and takes each clip out where it came from', async () => {
  const { uid } = ann.identity.user!
  const own = `users/${uid}`
  const write = (path: string, fields: Record<string, unknown>) => ben.documents.set(path, fields)
  await write(`${own}/inbox/a`, {
    content: 'Dinner at Eight',
    type: 'image',
    sharedByEmail: 'ben@example.com',
    sharedAt: 3,
  })
  await write(`${own}/inbox/b`, { content: 'javascript:alert(1)', type: 'url', sharedAt: 2, collectionId: 'sc-1' })
  await write(`${own}/inbox/c`, {
    content: '<p onclick="x()">Hi<script>x()</script></p>',
    type: 'html',
    sharedAt: 9e15,
  })
  await write(`${own}/inbox/picture`, { content: PIXEL, type: 'image', sharedAt: 1 })
  await write(`${own}/inbox/blank`, { content: '  ', title: ['no', 'text'] })
  const { id } = library.upsertItem(textClip('mine'))
  await write(`${own}/inbox/same-id`, { id, content: 'Not yours', sharedAt: 4 })
  await write(`${own}/share_people/p`, { uid: 'u', email: 'ben@example.com', lastSharedAt: 'yesterday' })
  await write(`${own}/shared_memberships/sc-1`, { name: '', memberCount: 0 })
  await write('shared_collections/sc-1/items/d', { id: '', content: 'Menu', sharedAt: 9 })
  await write('shared_collections/sc-1/members/u', { uid: 'u', email: 'ben@example.com', role: 'owner' })

  const sharing = createShareSync({ syncEngine: engineOf(ann), library })
  const changed = vi.fn()
  sharing.setOnChange(changed)
  expect(sharing.startIfNeeded()).toBe(true)
  const inbox = (query = '') => sharing.search({ collectionId: 'shared-with-me', query })
  await until(() =>
    expect(inbox().map(({ id, type }) => [id, type])).toEqual([
      ['a', 'text'],
      ['b', 'text'],
      ['picture', 'image'],
      ['c', 'html'],
    ]),
  )
  await until(() => expect(inbox()[2]!.metadata.thumbnail).toMatch(/^data:image\/jpeg/))
  expect(inbox()[3]!.metadata.plainText).toBe('Hi')
  expect(inbox()[3]!.content).not.toMatch(/script|onclick/)
  expect(inbox('EIGHT').map(({ id }) => id)).toEqual(['a'])
  await until(() => expect(sharing.search({ collectionId: 'sc-1', query: '' }).map(({ id }) => id)).toEqual(['d']))
  await until(() => expect(sharing.members('sc-1')).toHaveLength(1))
  expect(sharing.albumCollections()).toMatchObject([{ id: 'sc-1', name: 'Shared', memberCount: 1, itemCount: 1 }])
  expect(sharing.listPeople()).toMatchObject([{ email: 'ben@example.com', lastSharedAt: 0 }])
  expect(changed).toHaveBeenCalled()

  const deleted: unknown[] = []
  server.functions.deleteInboxItem = (data: unknown) => deleted.push(data)
  server.functions.deleteSharedCollectionItem = (data: unknown) => deleted.push(data)
  await sharing.deleteItem('b')
  await sharing.deleteItem('d')
  expect(deleted).toEqual([{ itemId: 'b' }, { collectionId: 'sc-1', itemId: 'd' }])
  delete server.functions.deleteInboxItem
  await expect(sharing.deleteItem('a')).rejects.toThrow()

  await ben.documents.delete(`${own}/shared_memberships/sc-1`)
  await until(() => expect(sharing.getItem('d')).toBeNull())
  sharing.stop()
  expect(inbox()).toEqual([])
})

it('shares a collection with those who belong to it, while they do', async () => {
  const cloud = await startCloud()
  const shelfOf = async (email: string) => {
    const client = await cloud.client(email)
    const shelf = createShareSync({ syncEngine: engineOf(client), library })
    shelf.startIfNeeded()
    return { ...shelf, uid: client.identity.user!.uid }
  }
  const [owner, guest] = [await shelfOf('ann@example.com'), await shelfOf('ben@example.com')]
  const { id } = (await owner.createCollection('Trip')).collection
  const seen = () => guest.search({ collectionId: id, query: '' }).map(({ content }) => content)
  await owner.shareToCollection(id, library.upsertItem(textClip('Tickets')))
  for (let time = 0; time < 2; time++) {
    await owner.addMember(id, 'ben@example.com')
    await until(() => expect(seen()).toEqual(['Tickets']))
    await until(() => expect(guest.albumCollections()).toMatchObject([{ name: 'Trip', memberCount: 2 }]))
    await expect(guest.deleteItem(guest.search({ collectionId: id, query: '' })[0]!.id)).rejects.toThrow(
      'Only the owner',
    )
    await owner.removeMember(id, guest.uid)
    await until(() => expect(guest.albumCollections()).toEqual([]))
    expect(seen()).toEqual([])
    await expect(guest.shareToCollection(id, library.upsertItem(textClip('Late')))).rejects.toThrow('Only the owner')
  }

  await owner.sendToInbox(guest.uid, library.upsertItem(textClip('Hello')))
  const inbox = () => guest.search({ collectionId: 'shared-with-me', query: '' })
  await until(() => expect(inbox()).toHaveLength(1))
  const afterRestart = await shelfOf('ben@example.com')
  afterRestart.deleteOnceSeen([inbox()[0]!.id])
  await until(() => expect(inbox()).toEqual([]))
  for (const shelf of [owner, guest, afterRestart]) shelf.stop()
  await cloud.close()
})

it('shows nothing that was shared with one account to the next', async () => {
  await ben.documents.set(`users/${ann.identity.user!.uid}/inbox/for-ann`, { content: 'For Ann alone', sharedAt: 1 })
  let signedIn = ann
  const syncEngine = { ...engineOf(ann), getFirestoreContext: () => engineOf(signedIn).getFirestoreContext() }
  const sharing = createShareSync({ syncEngine, library })
  sharing.startIfNeeded()
  await until(() => expect(sharing.getItem('for-ann')).not.toBeNull())
  signedIn = ben
  sharing.startIfNeeded()
  expect(sharing.getItem('for-ann')).toBeNull()
  sharing.stop()
})

it('sends no secret, no paths and nothing that is too large to a person', async () => {
  const sent = vi.fn()
  server.functions.sendToInbox = (data: unknown) => void sent(data)
  const sharing = createShareSync({ syncEngine: engineOf(ann), library })
  const add = (...clip: Parameters<typeof textClip>) => library.upsertItem(textClip(...clip))
  const refused: [clip: ReturnType<typeof add>, why: RegExp][] = [
    [add('hunter2', { metadata: { sensitive: true } }), /Sensitive clips can't be shared/],
    [add('["/home/ann/a.pdf"]', { type: 'file' }), /share link/],
    [add('x'.repeat(1_000_000)), /too large/],
  ]
  for (const [clip, why] of refused) await expect(sharing.sendToInbox('ben', clip)).rejects.toThrow(why)
  await sharing.sendToInbox(
    'ben',
    add('hello', { metadata: { sourceLocation: '/home/ann', sourceWindowTitle: 'Re: your salary' } }),
  )
  expect(sent.mock.calls).toMatchObject([[{ recipientUid: 'ben', item: { content: 'hello', type: 'text' } }]])
  expect(JSON.stringify(sent.mock.calls)).not.toMatch(/home|salary/)
})

it('keeps a team up to date, and brings nothing back that was deleted', async () => {
  const [team, others] = [createTeamSync(engineOf(ann)), createTeamSync(engineOf(ben))]
  const workspace = await team.createWorkspace('  ')
  expect(workspace).toMatchObject({
    name: 'New board',
    ownerEmail: 'ann@example.com',
    inviteCode: expect.stringMatching(/^[\da-f]{10}$/),
  })
  server.functions.joinWorkspace = () => ({ workspace })
  await expect(others.joinWorkspace('  ')).rejects.toThrow('Enter an invite code or share link.')
  await others.joinWorkspace(workspace.inviteCode)
  expect((await others.listMyWorkspaces()).map(({ id }) => id)).toEqual([workspace.id])

  const seen: { clips: WorkspaceClip[]; first: number } = { clips: [], first: 0 }
  others.listenWorkspace(workspace.id, { onClips: () => seen.first++, onSnippets: () => {} })
  others.listenWorkspace(workspace.id, { onClips: (clips) => (seen.clips = clips), onSnippets: () => {} })
  const clip = library.upsertItem(textClip('For the team'))
  await team.shareClip(workspace.id, clip)
  await until(() => expect(seen.clips.map(({ content }) => content)).toEqual(['For the team']))
  expect(seen.clips[0]).not.toHaveProperty('sharedAtTs')
  expect(seen.first).toBe(0)
  const secret = library.upsertItem(textClip('pin 1234', { metadata: { sensitive: true } }))
  await expect(team.shareClip(workspace.id, secret)).rejects.toThrow("Sensitive clips can't be shared with a team.")

  const board = await team.createBoard(workspace.id, '')
  const link = await team.addBoardText(workspace.id, board.id, 'HTTPS://example.com\nmore', 1, 2)
  expect(link).toMatchObject({ type: 'link', title: 'HTTPS://example.com' })
  let items: BoardItem[] = []
  others.listenBoardItems(workspace.id, board.id, (list) => (items = list))
  await until(() => expect(items).toHaveLength(1))
  await others.moveBoardItem(workspace.id, board.id, link.id, 5, 6)
  await until(() => expect(items[0]).toMatchObject({ x: 5, y: 6, title: 'HTTPS://example.com' }))
  await team.removeBoardItem(workspace.id, board.id, link.id)
  await others.moveBoardItem(workspace.id, board.id, link.id, 7, 8)
  await team.deleteBoard(workspace.id, board.id)
  await others.addBoardText(workspace.id, board.id, 'late', 0, 0)
  await until(() => expect(items.map(({ content }) => content)).toEqual(['late']))
  expect(server.fields(`workspaces/${workspace.id}/boards/${board.id}`)).toBeUndefined()

  server.rule = (_operation, path) => (path.startsWith('workspaces/') ? 'PERMISSION_DENIED' : null)
  expect(await others.listMyWorkspaces()).toEqual([])
  server.rule = () => null
  others.stopAll()
  await expect(createTeamSync({ getFirestoreContext: () => null }).listMyWorkspaces()).rejects.toThrow('Sign in')
})
