import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { SIGNED_OUT_STATE } from '../../packages/shared/sync-records.ts'
import { startCore, type TestCore } from '../../test/handler-fixture.ts'
import { textClip } from '../../test/library-fixture.ts'
import { MemoryCloud, MemoryConnection, quiet } from '../../test/memory-cloud.ts'
import { createAccountlessSync } from '../sync/accountless-sync.ts'

let core: TestCore
let connection: MemoryConnection
beforeEach(() => {
  connection = new MemoryConnection(new MemoryCloud(), 'ann')
  core = startCore({
    createSync: (deps) => ({
      ...createAccountlessSync(deps),
      getState: () => ({ ...SIGNED_OUT_STATE, userId: 'ann', isAdmin: true }),
      getFirestoreContext: () => ({ cloud: connection, user: connection.identity.user! }),
    }),
  })
})
afterEach(async () => {
  await connection.close()
  core.stop()
})

it('tells the shelf when people share something', async () => {
  await quiet()
  core.told.length = 0
  connection.cloud.apply([{ kind: 'set', path: 'users/ann/inbox/a', fields: { content: 'Dinner at eight' } }])
  await quiet()
  expect(core.told).toEqual([
    ['overlay', 'clipboard:refresh'],
    ['overlay', 'collections:updated'],
  ])
})

it('shares no clip whose key is lost', async () => {
  const { id } = core.library.upsertItem(textClip('sealed'))
  const damaged = new Database(core.library.path)
  const envelope = `enc:v1:${Buffer.alloc(40).toString('base64')}`
  damaged.prepare('UPDATE clipboard_items SET content = ? WHERE id = ?').run(envelope, id)
  damaged.close()
  const answers = [
    await core.ask('share:sendToInbox', 'ben', id),
    await core.ask('share:toCollection', 'trip', id),
    await core.ask('team:shareClip', 'team', id),
    await core.ask('shareLinks:create', id),
  ]
  for (const answer of answers)
    expect(answer).toMatchObject({ ok: false, error: expect.stringContaining('cannot be read any more') })
})
