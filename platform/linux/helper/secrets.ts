import Gio from 'gi://Gio?version=2.0'
import GLib from 'gi://GLib?version=2.0'
import Secret, { type Lockable, type Service } from 'gi://Secret?version=1'
import type { HelperOperations } from '../protocol.ts'
import type { Served } from '../wire.ts'

Gio._promisify(Secret.Service, 'get', 'get_finish')
Gio._promisify(Secret.Service.prototype, 'search', 'search_finish')
Gio._promisify(Secret.Service.prototype, 'unlock', 'unlock_finish')
Gio._promisify(Secret.Collection, 'for_alias', 'for_alias_finish')
Gio._promisify(Secret.Item.prototype, 'load_secret', 'load_secret_finish')
Gio._promisify(Secret, 'password_store', 'password_store_finish')

const SILENT_MS = 10_000
const KEY_BYTES = 32

const schema = new Secret.Schema('com.brennavik.vellumate', Secret.SchemaFlags.NONE, {
  purpose: Secret.SchemaAttributeType.STRING,
})
const ATTRIBUTES = { purpose: 'sealing-key' }

/** For everything but the user's own unlocking: a service that hangs counts as none. */
async function soon<Answer>(ask: (cancellable: Gio.Cancellable) => Promise<Answer>): Promise<Answer> {
  const cancellable = new Gio.Cancellable()
  const timer = setTimeout(() => cancellable.cancel(), SILENT_MS)
  try {
    return await ask(cancellable)
  } finally {
    clearTimeout(timer)
  }
}

const findKey = async (service: Service) =>
  (await soon((stop) => service.search(schema, ATTRIBUTES, Secret.SearchFlags.ALL, stop)))[0]

class LockedError extends Error {}

async function unlock(service: Service, thing: Lockable, ask: boolean): Promise<void> {
  if (thing.get_locked() && ask) await service.unlock([thing], null)
  if (thing.get_locked()) throw new LockedError()
}

/**
 * A second key would make everything sealed so far unreadable. So one is made only when the service says that there is
 * none, never when it is locked, broken or silent.
 */
async function sealingKey(ask: boolean): Promise<Uint8Array | 'locked' | 'missing'> {
  try {
    const service = await soon((stop) => Secret.Service.get(Secret.ServiceFlags.OPEN_SESSION, stop))
    let item = await findKey(service)
    if (!item) {
      // Some services find nothing at all while they are locked.
      const { COLLECTION_DEFAULT, CollectionFlags } = Secret
      const usual = await soon((stop) =>
        Secret.Collection.for_alias(service, COLLECTION_DEFAULT, CollectionFlags.NONE, stop),
      )
      if (usual) await unlock(service, usual, ask)
      // The service would ask for the password of a new storage.
      else if (!ask) return 'locked'
      item = await findKey(service)
    }
    if (!item) return (await makeKey().catch(() => null)) ?? 'locked'
    await unlock(service, item, ask)
    await soon((stop) => item.load_secret(stop))
    const key = GLib.base64_decode(item.get_secret()?.get_text() ?? '')
    return key.length === KEY_BYTES ? key : 'missing'
  } catch (error) {
    return error instanceof LockedError ? 'locked' : 'missing'
  }
}

async function makeKey(): Promise<Uint8Array | null> {
  const random = Gio.File.new_for_path('/dev/urandom').read(null)
  const key = random.read_bytes(KEY_BYTES, null).toArray()
  random.close(null)
  const label = 'Vellumate'
  const { COLLECTION_DEFAULT } = Secret
  const kept = await Secret.password_store(schema, ATTRIBUTES, COLLECTION_DEFAULT, label, GLib.base64_encode(key), null)
  return kept ? key : null
}

export const secretOperations = { 'secrets.key': sealingKey } satisfies Served<HelperOperations>
