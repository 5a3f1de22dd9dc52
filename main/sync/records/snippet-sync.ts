import { knownTime } from '../../../packages/shared/cloud-clip-document.ts'
import type { Snippet } from '../../../packages/shared/search-filters.ts'
import { openSnippetTexts, wrapSnippetDocForE2ee } from '../../crypto/cloud-documents.ts'
import { isSealed } from '../../crypto/readable-documents.ts'
import { recordOf, textOf } from '../../../packages/shared/metadata-values.ts'
import { keyFor, needsKey } from '../documents/clip-documents.ts'
import type { CloudDocument, CloudFields } from '../../cloud/cloud.ts'
import { createSharedRecords } from './shared-records.ts'
import type { SnippetSync, SyncContext } from '../sync-context.ts'

export function createSnippetSync(context: SyncContext): SnippetSync {
  const { library } = context

  function toFields(userId: string, { name = '', ...snippet }: Snippet): CloudFields | null {
    if (needsKey(context, userId)) return null
    const key = keyFor(context, userId)
    if (key) return wrapSnippetDocForE2ee({ ...snippet, name }, key, context.held.keyId)
    return { ...snippet, name, enc: null, e2eeKeyId: null }
  }

  function read({ id, fields }: CloudDocument): Snippet | null {
    const { trigger, body, name } = fields.enc ? recordOf(fields.enc) : fields
    if (context.held.key && !isSealed(recordOf(fields.enc), 'trigger')) return null
    const texts = { trigger: textOf(trigger), body: textOf(body), name: textOf(name) }
    const opened = fields.enc ? openSnippetTexts(texts, context.held.key) : texts
    if (!opened?.trigger.trim()) return null
    const updatedAt = knownTime(fields.updatedAt) || Date.now()
    return {
      id,
      trigger: opened.trigger,
      body: opened.body,
      ...(opened.name && { name: opened.name }),
      createdAt: knownTime(fields.createdAt) || updatedAt,
      updatedAt,
    }
  }

  function freeTrigger(trigger: string): string {
    const taken = new Set(library.listSnippets().map((snippet) => snippet.trigger))
    let number = 2
    while (taken.has(`${trigger}${number}`)) number++
    return `${trigger}${number}`
  }

  /** Two devices have given two snippets one trigger: all of them agree that the younger one gets another. */
  function separate(there: Snippet): boolean {
    const here = library.listSnippets().find(({ trigger, id }) => trigger === there.trigger && id !== there.id)
    if (!here) return false
    const isHereYounger = here.createdAt - there.createdAt || (here.id < there.id ? -1 : 1)
    const younger = isHereYounger > 0 ? here : there
    library.upsertSnippet({ ...younger, trigger: freeTrigger(younger.trigger), updatedAt: Date.now() })
    if (younger === here) library.upsertSnippet(there)
    // After what is being taken over just now.
    queueMicrotask(() => void records.changed(younger.id))
    return true
  }

  const records = createSharedRecords<Snippet>(context, {
    name: 'snippets',
    serverTime: 'updatedAtTs',
    all: () => new Map(library.listSnippets().map((snippet) => [snippet.id, snippet])),
    ownSince: ({ id, updatedAt }, userId) => (library.staysHere(id, userId) ? null : updatedAt),
    toFields,
    read,
    isSame: (here, there) =>
      here.trigger === there.trigger && here.body === there.body && (here.name ?? '') === (there.name ?? ''),
    store: (there) => library.upsertSnippet(there) !== null || separate(there),
    remove: (id) => void library.deleteSnippet(id),
    tell: () => context.callbacks().remoteSnippets(),
    failure: 'Snippet sync failed',
  })

  return {
    startListening: records.startListening,
    pushSnippet: ({ id, updatedAt }) => records.changed(id, updatedAt),
    deleteCloudSnippet: records.removed,
  }
}
