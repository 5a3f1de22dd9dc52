import { fileURLToPath } from 'node:url'
import {
  loadPackageDefinition,
  Server,
  ServerCredentials,
  status,
  type GrpcObject,
  type Metadata,
  type sendUnaryData,
  type ServerDuplexStream,
  type ServerUnaryCall,
  type ServerWritableStream,
  type ServiceClientConstructor,
} from '@grpc/grpc-js'
import { loadSync } from '@grpc/proto-loader'
import { matches, Refusal, type Documents } from './documents.ts'
import type { ListenRequest, Target, Write, WriteRequest } from './firestore-messages.ts'

/** Refuses by throwing a `Refusal`. */
export type Gate = (operation: 'read' | 'write', name: string, metadata: Metadata) => void

const definition = loadSync(fileURLToPath(new URL('firestore.proto', import.meta.url)), {
  longs: String,
  enums: String,
  arrays: true,
  objects: true,
})
const { service } = (
  loadPackageDefinition(definition) as unknown as {
    google: { firestore: { v1: GrpcObject & { Firestore: ServiceClientConstructor } } }
  }
).google.firestore.v1.Firestore

/** A batch of the client may hold 10 MiB. */
const MAX_MESSAGE_BYTES = 16 * 1024 * 1024
const TOKEN = Buffer.from('1')

const asStatus = (error: unknown) =>
  error instanceof Refusal
    ? { code: status[error.code as keyof typeof status], details: error.message }
    : { code: status.INTERNAL, details: String(error) }

/** Serves the documents as the client library expects it; returns the port. */
export async function serveDocuments(documents: Documents, gate: Gate): Promise<{ port: number; close: () => void }> {
  const server = new Server({
    'grpc.max_receive_message_length': MAX_MESSAGE_BYTES,
    'grpc.max_send_message_length': MAX_MESSAGE_BYTES,
  })

  const commit = (writes: readonly Write[], metadata: Metadata) => {
    for (const { update, delete: deleted, verify } of writes)
      gate(verify ? 'read' : 'write', update?.name ?? deleted ?? verify ?? '', metadata)
    return documents.commit(writes)
  }

  server.addService(service, {
    Listen: (call: ServerDuplexStream<ListenRequest, unknown>) => listen(call, documents, gate),

    Write(call: ServerDuplexStream<WriteRequest, unknown>) {
      let isOpen = false
      let isRefused = false
      call.on('data', ({ writes }: WriteRequest) => {
        if (isRefused) return
        if (!isOpen) {
          isOpen = true
          call.write({ streamId: '1', streamToken: TOKEN })
          return
        }
        try {
          const result = writes.length > 0 ? commit(writes, call.metadata) : { commitTime: documents.now() }
          // Later than the news to the listeners, as the real service tends to do it.
          setImmediate(() => call.write({ streamToken: TOKEN, ...result }))
        } catch (error) {
          isRefused = true
          setImmediate(() => call.emit('error', asStatus(error)))
        }
      })
      call.on('end', () => setImmediate(() => call.end()))
    },

    BatchGetDocuments(call: ServerWritableStream<{ documents: string[] }, unknown>) {
      try {
        for (const name of call.request.documents) gate('read', name, call.metadata)
        for (const name of call.request.documents) {
          const found = documents.get(name)
          call.write({ ...(found ? { found } : { missing: name }), readTime: documents.now() })
        }
        call.end()
      } catch (error) {
        call.emit('error', asStatus(error))
      }
    },

    Commit(call: ServerUnaryCall<{ writes: Write[] }, unknown>, answer: sendUnaryData<unknown>) {
      try {
        const result = commit(call.request.writes, call.metadata)
        setImmediate(() => answer(null, result))
      } catch (error) {
        answer(asStatus(error))
      }
    },
  })

  const port = await new Promise<number>((resolve, reject) =>
    server.bindAsync('127.0.0.1:0', ServerCredentials.createInsecure(), (error, bound) =>
      error ? reject(error) : resolve(bound),
    ),
  )
  return { port, close: () => server.forceShutdown() }
}

/** One stream carries everything that a client listens to or reads. */
function listen(call: ServerDuplexStream<ListenRequest, unknown>, documents: Documents, gate: Gate): void {
  const targets = new Map<number, { target: Target; known: Set<string> }>()
  /** Only this makes the client show what came before it. */
  const settle = () => call.write({ targetChange: { resumeToken: TOKEN, readTime: documents.now() } })
  const change = (targetChangeType: string, id: number, more?: object) =>
    call.write({ targetChange: { targetChangeType, targetIds: [id], ...more } })

  const belongs = ({ documents: named, query }: Target, name: string) => {
    const document = documents.get(name)
    if (!document) return false
    // Without this, a client that writes to what it reads would wait for the end of the answer.
    if (query?.structuredQuery.limit)
      return documents.query(query.parent, query.structuredQuery).some((found) => found.name === name)
    return query ? matches(document, query.parent, query.structuredQuery) : !!named?.documents.includes(name)
  }

  function add(target: Target): void {
    const { targetId: id, documents: named, query, resumeToken } = target
    try {
      const place = query ? `${query.parent}/${query.structuredQuery.from[0]!.collectionId}/*` : named!.documents[0]!
      gate('read', place, call.metadata)
      const found = query
        ? documents.query(query.parent, query.structuredQuery)
        : named!.documents.flatMap((name) => documents.get(name) ?? [])
      change('ADD', id)
      // What was deleted while the client was away would stay with it otherwise.
      if (resumeToken?.length) change('RESET', id)
      for (const document of found) call.write({ documentChange: { document, targetIds: [id] } })
      change('CURRENT', id)
      settle()
      targets.set(id, { target, known: new Set(found.map(({ name }) => name)) })
    } catch (error) {
      const { code, details: message } = asStatus(error)
      // Not one listener is refused then, but all of them: the client comes back with a new token.
      if (code === status.UNAUTHENTICATED) return void call.emit('error', { code, details: message })
      change('REMOVE', id, { cause: { code, message } })
    }
  }

  const stop = documents.onCommit((changed) => {
    let isNews = false
    for (const name of changed) {
      const targetIds: number[] = []
      const removedTargetIds: number[] = []
      for (const [id, { target, known }] of targets) {
        if (belongs(target, name)) {
          known.add(name)
          targetIds.push(id)
        } else if (known.delete(name)) removedTargetIds.push(id)
      }
      if (targetIds.length + removedTargetIds.length === 0) continue
      isNews = true
      const document = documents.get(name)
      if (document) call.write({ documentChange: { document, targetIds, removedTargetIds } })
      else call.write({ documentDelete: { document: name, removedTargetIds, readTime: documents.now() } })
    }
    if (isNews) settle()
  })

  call.on('data', ({ addTarget, removeTarget }: ListenRequest) => {
    if (addTarget) add(addTarget)
    else if (removeTarget !== undefined && targets.delete(removeTarget)) change('REMOVE', removeTarget)
  })
  call.on('end', () => {
    stop()
    call.end()
  })
  for (const event of ['cancelled', 'close', 'error']) call.on(event, stop)
}
