import { subscribe, unsubscribe } from 'node:diagnostics_channel'
import type { Socket } from 'node:net'
import { BackendError, callFunction } from '../core/backend-functions.ts'
import { functionsUrl, storageUploadUrl, type BackendConfiguration } from '../core/configuration.ts'
import { connectDocuments } from './cloud-documents.ts'
import { connectIdentity, keepInMemory, type KeptValues } from './cloud-identity.ts'
import { connectObjects } from './cloud-objects.ts'
import { CloudError, type Cloud } from './cloud.ts'

export interface CloudOptions {
  configuration: Readonly<BackendConfiguration>
  /** "host:port" that answers in place of all services. */
  standIn?: string | null
  /** Where the signed-in user is kept across restarts; in memory unless given. */
  kept?: KeptValues
}

/** Where the client library finds the documents. */
const DOCUMENT_SERVICE = 'firestore.googleapis.com:443'

/** So much the service may send before it hears that it has arrived: the library's own choice. */
const WINDOW_BYTES = 256 * 1024

let clouds = 0
let clients = 0

/**
 * A connection can die without a word, as when a router forgets it, and then nothing arrives any more. After so long without
 * a byte the operating system asks the other end for a sign of life. The client library offers no setting for that.
 */
const SILENCE_MS = 60_000
const keepAsking = (message: unknown) => (message as { socket: Socket }).socket.setKeepAlive(true, SILENCE_MS)

/** Loads the client library and connects; resolves when the kept sign-in has been read, also without a network. */
export async function createCloud({
  configuration,
  standIn = null,
  kept = keepInMemory(),
}: CloudOptions): Promise<Cloud> {
  const library = await import('./client-library.ts')
  // Reaches only the parts that are loaded. Every failure comes to its caller anyway.
  library.setLogLevel('silent')
  const app = library.initializeApp({ ...configuration }, `cloud-${++clouds}`)
  const [host = '', port = ''] = (standIn ?? DOCUMENT_SERVICE).split(':')

  const { identity, ready } = connectIdentity(
    library,
    (persistence) => {
      const auth = library.initializeAuth(app, { persistence })
      if (standIn) library.connectAuthEmulator(auth, `http://${standIn}`, { disableWarnings: true })
      return auth
    },
    kept,
  )
  subscribe('net.client.socket', keepAsking)
  const openDocuments = () => {
    // Below the client library, clients with the same options share one connection: a new one would go on with the dead one.
    const grpcFlowControlWindow = WINDOW_BYTES + ++clients
    // Documents that nobody listens to are let go of at once: the history would fill the memory.
    const localCache = library.memoryLocalCache({ garbageCollector: library.memoryEagerGarbageCollector() })
    const documents = library.initializeFirestore(app, {
      localCache,
      ignoreUndefinedProperties: true,
      grpcFlowControlWindow,
    })
    if (standIn) library.connectFirestoreEmulator(documents, host, Number(port))
    return documents
  }
  const connection = connectDocuments(library, openDocuments, { host, port: Number(port) })
  const storage = library.getStorage(app)
  if (standIn) library.connectStorageEmulator(storage, host, Number(port))
  await ready

  return {
    documents: connection.documents,
    identity,
    objects: connectObjects(library, storage, storageUploadUrl(configuration.storageBucket, standIn)),
    async call<Answer>(functionName: string, data: unknown = null) {
      const url = `${functionsUrl(configuration.projectId, standIn)}/${functionName}`
      try {
        return await callFunction<Answer>(url, identity.user && (await identity.idToken()), data)
      } catch (error) {
        throw error instanceof BackendError ? new CloudError(error.code, error.message, { cause: error }) : error
      }
    },
    reconnect: connection.reconnect,
    async close() {
      connection.close()
      unsubscribe('net.client.socket', keepAsking)
      await library.deleteApp(app)
    },
  }
}
