import { expandSnippetVariables } from '../../packages/shared/snippet-variables.ts'
import { writeToClipboard } from '../capture/clipboard/write-clipboard.ts'
import { track } from '../core/analytics.ts'
import { getSettings } from '../core/settings-store.ts'
import type { CoreServices } from '../services/core-services.ts'
import { PASTE_AFTER_HIDE_MS } from '../services/shell-services.ts'
import type { RequestHandlers } from './bridge-transport.ts'

type SnippetServices = Pick<
  CoreServices,
  'library' | 'syncEngine' | 'expansion' | 'events' | 'clipboard' | 'currentClip' | 'overlay' | 'pasteAutomation'
>

export function snippetHandlers(services: SnippetServices) {
  const { library, syncEngine, expansion, events, clipboard, currentClip, overlay, pasteAutomation } = services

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
      if (getSettings().cloudSyncEnabled) void syncEngine.pushSnippet(snippet)
      tellChanged()
      return snippet
    },
    'snippets:update': (_asking, id, patch) => {
      const snippet = library.updateSnippet(id, patch)
      if (snippet && getSettings().cloudSyncEnabled) void syncEngine.pushSnippet(snippet)
      tellChanged()
      return snippet
    },
    'snippets:delete': (_asking, id) => {
      const isGone = library.deleteSnippet(id)
      if (isGone && getSettings().cloudSyncEnabled) void syncEngine.deleteCloudSnippet(id)
      tellChanged()
      return isGone
    },
    'snippets:expand': async (_asking, trigger, paste) => {
      const snippet = library.findSnippet(trigger)
      if (!snippet) return { ok: false, error: 'No snippet for that trigger' }
      const body = expandSnippetVariables(snippet.body, { clipboardText: await clipboardText() })
      const { pasteWithoutFormatting, closeOverlayOnPaste } = getSettings()
      await writeToClipboard(clipboard, { type: 'text', content: body }, { plainTextOnly: pasteWithoutFormatting })
      // What the next paste brings is no clip of the shelf any more.
      currentClip.setCurrentClipboardId(null)
      void track({ type: 'snippet_inserted', platform: process.platform, action: snippet.trigger.slice(0, 48) })
      if (paste && closeOverlayOnPaste) {
        overlay.hideOverlay()
        setTimeout(pasteAutomation.simulatePaste, PASTE_AFTER_HIDE_MS)
      }
      return { ok: true, body, id: snippet.id }
    },
  } satisfies Partial<RequestHandlers>
}
