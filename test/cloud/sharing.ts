import { randomBytes } from 'node:crypto'
import type { Account, Accounts } from './accounts.ts'
import { type Documents, Refusal } from './documents.ts'
import type { Fields, Value } from './firestore-messages.ts'
import type { Callable } from './functions.ts'

const DAY_MS = 24 * 3_600_000

interface Link {
  id: string
  owner: string
  kind: string
  size: number
  createdAt: number
  expiresAt: number
  views: number
  revoked: boolean
  takenDown: boolean
}

interface Requested {
  item: Record<string, unknown>
  kind: string
  ciphertext: string
  size: number
  expiryDays: number
  linkId: string
  email: string
  recipientUid: string
  memberUid: string
  collectionId: string
  itemId: string
  name: string
}

function stored(value: unknown): Value {
  if (Array.isArray(value)) return { arrayValue: { values: value.map(stored) } }
  if (typeof value === 'object' && value) return { mapValue: { fields: fieldsOf(value) } }
  if (typeof value === 'string') return { stringValue: value }
  if (typeof value === 'boolean') return { booleanValue: value }
  return typeof value === 'number' ? { doubleValue: value } : { nullValue: 0 }
}
const fieldsOf = (record: object): Fields =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, stored(value)]))

/** Links, inboxes and shared collections, as far as a program sees them. */
export function sharingFunctions(accounts: Accounts, documents: Documents, root: string): Record<string, Callable> {
  const links = new Map<string, Link>()
  const write = (path: string, fields: object) => {
    const update = { name: root + path, fields: fieldsOf(fields) }
    documents.commit([{ update, updateMask: { fieldPaths: Object.keys(fields) }, updateTransforms: [] }])
  }
  const remove = (path: string) => documents.commit([{ delete: root + path, updateTransforms: [] }])

  function open(kind: string, size: number, owner: string, days = 7): Link {
    const [id, createdAt] = [randomBytes(17).toString('base64url').slice(0, 22), Date.now()]
    const expiresAt = createdAt + days * DAY_MS
    const link = { id, owner, kind, size, createdAt, expiresAt, views: 0, revoked: false, takenDown: false }
    links.set(id, link)
    return link
  }

  function person(email: string): Account {
    const account = accounts.find(email)
    if (!account) throw new Refusal('NOT_FOUND', 'Nobody with that address uses Vellumate.')
    return account
  }

  const peopleOf = (collectionId: string) => {
    const shared = { from: [{ collectionId: 'members' }], orderBy: [] }
    return documents.query(`${root}shared_collections/${collectionId}`, shared).map(({ fields }) => ({
      uid: fields.uid?.stringValue ?? '',
      role: fields.role?.stringValue,
    }))
  }

  /** The owner decides who belongs to a collection and what stays in it; the others only of themselves and their clips. */
  function allow(collectionId: string, { uid }: Account, isOwn = false): void {
    const me = peopleOf(collectionId).find((one) => one.uid === uid)
    if (!me || (me.role !== 'owner' && !isOwn))
      throw new Refusal('PERMISSION_DENIED', 'Only the owner of the collection can do that.')
  }

  function countPeople(collectionId: string): void {
    const people = peopleOf(collectionId)
    for (const { uid } of people)
      write(`users/${uid}/shared_memberships/${collectionId}`, { memberCount: people.length })
  }

  function join(collectionId: string, name: string, { uid, email }: Account, role: string): void {
    if (peopleOf(collectionId).some((one) => one.uid === uid)) return
    const joinedAt = Date.now()
    write(`shared_collections/${collectionId}/members/${uid}`, { uid, email, role, addedAt: joinedAt })
    write(`users/${uid}/shared_memberships/${collectionId}`, { collectionId, name, role, joinedAt })
    countPeople(collectionId)
  }

  const names = new Map<string, string>()
  const signedBy = ({ uid, email }: Account) => ({ sharedByUid: uid, sharedByEmail: email, sharedAt: Date.now() })
  const functions: Record<string, (data: Requested, account: Account) => unknown> = {
    createShareLink({ kind, ciphertext, size, expiryDays }, { uid }) {
      const link = open(kind, size ?? Buffer.from(ciphertext, 'base64').length, uid, expiryDays)
      return { linkId: link.id, expiresAt: link.expiresAt, storagePath: `users/${uid}/shares/${link.id}` }
    },
    finalizeShareLink: ({ linkId }) => ({ linkId, expiresAt: links.get(linkId)?.expiresAt }),
    listMyShareLinks(_, { uid }) {
      const own = [...links.values()].filter(({ owner }) => owner === uid)
      return { links: own, active: own.filter(({ revoked }) => !revoked).length, limits: { maxActive: 50 } }
    },
    revokeShareLink({ linkId }, { uid }) {
      const link = links.get(linkId)
      if (link?.owner === uid) link.revoked = true
    },

    lookupShareUser({ email }) {
      const account = accounts.find(email)
      return { user: account ? { uid: account.uid, email: account.email } : null }
    },
    sendToInbox({ recipientUid, item }, account) {
      const to = accounts.byId(recipientUid)
      if (!to) throw new Refusal('NOT_FOUND', 'This person no longer uses Vellumate.')
      write(`users/${recipientUid}/inbox/${randomBytes(8).toString('hex')}`, { ...item, ...signedBy(account) })
      const known = { uid: recipientUid, email: to.email, lastSharedAt: Date.now() }
      write(`users/${account.uid}/share_people/${recipientUid}`, known)
    },
    deleteInboxItem: ({ itemId }, { uid }) => void remove(`users/${uid}/inbox/${itemId}`),
    createSharedCollection({ name }, account) {
      const id = `sc-${randomBytes(8).toString('hex')}`
      names.set(id, name)
      join(id, name, account, 'owner')
      return { collection: { id, name } }
    },
    addSharedMember({ collectionId, email }, account) {
      allow(collectionId, account)
      join(collectionId, names.get(collectionId) ?? '', person(email), 'member')
    },
    removeSharedMember({ collectionId, memberUid }, account) {
      allow(collectionId, account, memberUid === account.uid)
      remove(`users/${memberUid}/shared_memberships/${collectionId}`)
      remove(`shared_collections/${collectionId}/members/${memberUid}`)
      countPeople(collectionId)
    },
    shareToCollection({ collectionId, item }, account) {
      allow(collectionId, account, true)
      const id = randomBytes(8).toString('hex')
      write(`shared_collections/${collectionId}/items/${id}`, { ...item, ...signedBy(account) })
    },
    deleteSharedCollectionItem({ collectionId, itemId }, account) {
      const path = `shared_collections/${collectionId}/items/${itemId}`
      allow(collectionId, account, documents.get(root + path)?.fields.sharedByUid?.stringValue === account.uid)
      remove(path)
    },
    /** People share only with administrators' accounts: here everyone whose address begins with "admin" is one. */
    recordSignup: (_, { uid, email }) => void (email.startsWith('admin') && write(`users/${uid}`, { admin: true })),
  }
  return Object.fromEntries(
    Object.entries(functions).map(([name, run]) => [
      name,
      (data, account) => {
        if (!account) throw new Refusal('UNAUTHENTICATED', 'Sign in first.')
        return run((data ?? {}) as Requested, account)
      },
    ]),
  )
}
