import { expandSnippetVariables } from '../../packages/shared/snippet-variables.ts'
import type { CoreServices } from '../services/core-services.ts'
import type { RequestHandlers } from './bridge-transport.ts'

type SnippetServices = Pick<
  CoreServices,
  'library' | 'syncEngine' | 'expansion' | 'events' | 'clipboard' | 'pasteHandlers'
>

export function snippetHandlers(services: SnippetServices) {
  const { library, syncEngine, expansion, events, clipboard, pasteHandlers } = services

  function tellChanged(): void {
    expansion.syncTextExpansion()
    events.toEveryWindow('snippets:updated')
  }

  async function clipboardText(): Promise<string> {
    const { port } = clipboard
    const snapshot = await port.snapshot()
    await port.load(snapshot, ['text/plain'])
    return snapshot.text()
  }

  return {
    'snippets:list': () => library.listSnippets(),
    'snippets:create': (_asking, trigger, body, name) => {
      const snippet = library.createSnippet({ trigger, body, name })
      void syncEngine.pushSnippet(snippet)
      tellChanged()
      return snippet
    },
    'snippets:update': (_asking, id, patch) => {
      const snippet = library.updateSnippet(id, patch)
      if (snippet) void syncEngine.pushSnippet(snippet)
      tellChanged()
      return snippet
    },
    'snippets:delete': (_asking, id) => {
      const isGone = library.deleteSnippet(id)
      if (isGone) void syncEngine.deleteCloudSnippet(id)
      tellChanged()
      return isGone
    },
    'snippets:expand': async (_asking, trigger, paste) => {
      const snippet = library.findSnippet(trigger)
      if (!snippet) return { ok: false, error: 'No snippet for that trigger' }
      const body = expandSnippetVariables(snippet.body, { clipboardText: await clipboardText() })
      await pasteHandlers.handleTextPaste(body, paste)
      return { ok: true, body, id: snippet.id }
    },
  } satisfies Partial<RequestHandlers>
}
