import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json, text } from 'node:stream/consumers'
import { STAND_IN_BACKEND } from '../../main/core/configuration.ts'
import type { Cloud } from '../../main/cloud/cloud.ts'
import { createCloud } from '../../main/cloud/create-cloud.ts'
import { Accounts, IdentityRefusal } from './accounts.ts'
import { serveDocuments } from './document-service.ts'
import { Documents, Refusal } from './documents.ts'
import type { Fields, Value } from './firestore-messages.ts'
import { backendFunctions, type Callable } from './functions.ts'
import { GooglePages } from './google.ts'
import { Objects } from './objects.ts'
import { sharingFunctions } from './sharing.ts'
import { openWire, type Wire } from './wire.ts'

const ROOT = `projects/${STAND_IN_BACKEND.projectId}/databases/(default)/documents/`

/** A refusal of a function, as its callers see it: "PERMISSION_DENIED" and a text. */
export { Refusal }
export { providerToken } from './accounts.ts'

type Operation = 'read' | 'write'
type Answer = { status: number; body: unknown } | 'never'

/** The whole cloud in this process; several engines can use it at once. */
export interface StandInCloud extends Wire {
  readonly accounts: Accounts
  readonly documents: Documents
  readonly objects: Objects
  /** Functions of the backend, by name. */
  readonly functions: Record<string, Callable>
  /** Codes such as "PERMISSION_DENIED" refuse, null allows. Unless set, accounts reach only their own and what they share. */
  rule: (operation: Operation, path: string, uid: string | null) => string | null
  /** Answers web requests in place of the services; null leaves them be. */
  answerInstead: (url: URL, method: string) => Answer | null
  /** What a document holds, as plain values; times as milliseconds. */
  fields(path: string): Record<string, unknown> | undefined
  /** Puts a document there as a client would, now or at the date in `syncedAt`. */
  put(path: string, fields: Record<string, unknown>): void
  /** A way to the same cloud with a network of its own, to cut off one engine. */
  openWire(): Promise<Wire>
  /** A client of its own, signed in to the account with this address; the account is made when there is none. */
  client(email: string, options?: { wire?: Wire; password?: string }): Promise<Cloud>
}

export const PASSWORD = 'correct horse'

function ownPlaceOnly(documents: Documents, operation: Operation, path: string, uid: string | null): string | null {
  const [top, owner] = path.split('/')
  if (top === 'users' && owner === uid) return null
  if (uid && top === 'workspaces') return null
  const isMember = top === 'shared_collections' && documents.get(`${ROOT}${top}/${owner}/members/${uid}`)
  if (operation === 'read' && isMember) return null
  return operation === 'read' && top === 'config' ? null : 'PERMISSION_DENIED'
}

interface CloudOptions {
  port?: number
  /** Another service that keeps the documents, to compare this one with. */
  documentPort?: number
}

export async function startCloud({ port = 0, documentPort }: CloudOptions = {}): Promise<StandInCloud> {
  const accounts = new Accounts()
  const documents = new Documents()
  const google = new GooglePages()
  const wires: Wire[] = []
  const clients: Cloud[] = []

  const check = (operation: Operation, path: string, authorization: string | undefined) => {
    const code = cloud.rule(operation, path, accounts.holder(authorization)?.uid ?? null)
    if (code) throw new Refusal(code, 'Missing or insufficient permissions.')
  }
  const objects = new Objects(({ method, headers }, name) => {
    const owned = name.split('/').slice(0, 2).join('/')
    return !cloud.rule(
      method === 'GET' ? 'read' : 'write',
      `${owned}/objects`,
      accounts.holder(headers.authorization)?.uid ?? null,
    )
  })

  const service = await serveDocuments(documents, (operation, name, metadata) => {
    const authorization = metadata.get('authorization')[0]?.toString()
    if (authorization && !accounts.holder(authorization)) throw new Refusal('UNAUTHENTICATED', 'The token has expired.')
    check(operation, name.replace(ROOT, ''), authorization)
  })
  // On a busy machine, a request would meet a connection that is just being closed.
  const web = createServer({ keepAliveTimeout: 0 }, (request, response) => {
    answer(request, response).catch((error: unknown) => response.writeHead(500).end(String(error)))
  }).listen(0, '127.0.0.1')
  await once(web, 'listening')
  const webPort = (web.address() as AddressInfo).port

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? '/', `http://${request.headers.host}`)
    const send = (body: unknown, status = 200) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
    const instead = cloud.answerInstead(url, request.method ?? 'GET')
    if (instead === 'never') return
    if (instead) return void send(instead.body, instead.status)

    const [, operation] = /accounts:(\w+)$/.exec(url.pathname) ?? []
    const isRefresh = url.pathname.endsWith('/v1/token')
    if (operation || isRefresh) {
      try {
        if (isRefresh) send(accounts.refresh(new URLSearchParams(await text(request)).get('refresh_token') ?? ''))
        else send(accounts.answer(operation!, (await json(request)) as Record<string, string>))
      } catch (error) {
        if (!(error instanceof IdentityRefusal)) throw error
        send({ error: { code: 400, message: error.message } }, 400)
      }
      return
    }
    if (url.pathname.startsWith('/google/')) return google.answer(request, response, url)
    if (/^\/(v0|links)\//.test(url.pathname)) return objects.answer(request, response, url)

    const { data } = (await json(request)) as { data: unknown }
    const run = cloud.functions[url.pathname.split('/').at(-1)!]
    try {
      if (!run) throw new Refusal('NOT_FOUND', 'There is no such function.')
      send({ result: (await run(data, accounts.holder(request.headers.authorization))) ?? null })
    } catch (error) {
      const { code, message } = error instanceof Refusal ? error : { code: 'INTERNAL', message: String(error) }
      send({ error: { status: code, message } }, code === 'INTERNAL' ? 500 : 400)
    }
  }

  const openOne = async (ownPort = 0) => {
    const wire = await openWire(documentPort ?? service.port, webPort, ownPort)
    wires.push(wire)
    return wire
  }
  const wire = await openOne(port)

  const cloud: StandInCloud = {
    ...wire,
    accounts,
    documents,
    objects,
    functions: {
      ...backendFunctions(objects, `http://${wire.address}`),
      ...sharingFunctions(accounts, documents, ROOT),
    },
    rule: (...request) => ownPlaceOnly(documents, ...request),
    answerInstead: () => null,
    fields: (path) => {
      const document = documents.get(ROOT + path)
      return document && plainFields(document.fields)
    },
    put(path, fields) {
      const { syncedAt = new Date(), ...others } = fields
      const update = { name: ROOT + path, fields: storedFields({ ...others, syncedAt }) }
      documents.commit([{ update, updateTransforms: [] }])
    },
    openWire: () => openOne(),
    async client(email, { wire: own = wire, password = PASSWORD } = {}) {
      const client = await createCloud({ configuration: STAND_IN_BACKEND, standIn: own.address })
      clients.push(client)
      if (accounts.find(email)) await client.identity.signIn(email, password)
      else await client.identity.signUp(email, password)
      return client
    },
    async close() {
      await Promise.all(clients.map((client) => client.close()))
      await Promise.all(wires.map((open) => open.close()))
      service.close()
      web.close()
      web.closeAllConnections()
    },
  }
  return cloud
}

const plainFields = (fields: Fields): Record<string, unknown> =>
  Object.fromEntries(Object.entries(fields).map(([key, value]) => [key, plain(value)]))

const storedFields = (fields: object): Fields =>
  Object.fromEntries(
    Object.entries(fields)
      .filter(([, value]) => value !== undefined)
      .map(([key, value]) => [key, stored(value)]),
  )

function stored(value: unknown): Value {
  if (value === null) return { nullValue: 0 }
  if (typeof value === 'boolean') return { booleanValue: value }
  if (typeof value === 'number') return Number.isInteger(value) ? { integerValue: `${value}` } : { doubleValue: value }
  if (value instanceof Date)
    return {
      timestampValue: { seconds: `${Math.floor(value.getTime() / 1000)}`, nanos: (value.getTime() % 1000) * 1e6 },
    }
  if (Array.isArray(value)) return { arrayValue: { values: value.map(stored) } }
  return typeof value === 'object'
    ? { mapValue: { fields: storedFields(value) } }
    : { stringValue: `${value as string}` }
}

function plain(value: Value): unknown {
  if (value.mapValue) return plainFields(value.mapValue.fields)
  if (value.arrayValue) return value.arrayValue.values.map(plain)
  if (value.integerValue !== undefined) return Number(value.integerValue)
  if (value.nullValue !== undefined) return null
  const { timestampValue: time } = value
  if (time) return Number(time.seconds) * 1000 + Math.floor(time.nanos / 1e6)
  return value.stringValue ?? value.doubleValue ?? value.booleanValue ?? value.bytesValue ?? value.referenceValue
}
