/** What drives the program's own windows, keys and updates. */
import type { PreviewRequest } from '../../packages/shared/vellumate-api.ts'
import { getSettings } from '../core/settings-store.ts'
import type { CoreServices } from '../services/core-services.ts'
import type { MessageHandlers, RequestHandlers } from './bridge-transport.ts'

/** One of the two forms of a preview request, with nothing else in it; null for any other. */
function readPreview(payload: unknown): PreviewRequest | null {
  const { kind, track, stepId, mode } = (payload ?? {}) as Record<string, unknown>
  if (kind === 'onboarding' && (track === 'first' || track === 'sync'))
    return { kind, track, ...(typeof stepId === 'string' && { stepId: stepId.slice(0, 64) }) }
  return kind === 'update' && typeof mode === 'string' ? { kind, mode: mode.slice(0, 32) } : null
}

export function windowHandlers(services: CoreServices) {
  const { overlay, settingsWindow, shortcuts, updates, pasteQueue, foregroundPaste, events } = services

  function tellQueue(): void {
    events.toOverlay('queue:updated', pasteQueue.getPasteQueueState())
  }

  /** Returns the queue as the change left it. */
  function changedQueue(change: () => void) {
    change()
    const state = pasteQueue.getPasteQueueState()
    tellQueue()
    return state
  }

  const requests = {
    'settings:openWindow': (asking, target) => {
      if (asking === overlay.getOverlayWindow()) overlay.hideOverlay()
      settingsWindow.openSettingsWindow(target)
      return true
    },

    'overlay:hide': () => {
      overlay.hideOverlay()
      return true
    },
    'overlay:getVisible': () => overlay.isOverlayVisible(),
    'overlay:show': async () => {
      await overlay.showOverlay(getSettings())
      return true as const
    },
    'overlay:showSettings': async () => {
      await overlay.applyShelfBounds(getSettings())
      return true as const
    },
    'overlay:showOnboarding': async () => {
      await overlay.showOnboardingPanel(getSettings())
      return true as const
    },
    'overlay:showAiPanel': async () => {
      await overlay.showAiResultPanel(getSettings())
      return true as const
    },
    'overlay:restoreBounds': async () => {
      await overlay.restoreShelfBounds(getSettings())
      return true as const
    },
    'overlay:runPreview': async (_asking, payload) => {
      const request = readPreview(payload)
      if (!request) return false
      await overlay.showOverlay(getSettings())
      events.toOverlay('app:runPreview', request)
      return true
    },

    'queue:get': () => pasteQueue.getPasteQueueState(),
    'queue:add': (_asking, ids: unknown) =>
      Array.isArray(ids)
        ? changedQueue(() => pasteQueue.addToPasteQueue(ids as string[]))
        : pasteQueue.getPasteQueueState(),
    'queue:remove': (_asking, id) =>
      id ? changedQueue(() => pasteQueue.removeFromPasteQueue(id)) : pasteQueue.getPasteQueueState(),
    'queue:clear': () => changedQueue(() => pasteQueue.clearPasteQueue()),
    'queue:reorder': (_asking, ids: unknown) =>
      Array.isArray(ids)
        ? changedQueue(() => pasteQueue.setPasteQueue(ids as string[]))
        : pasteQueue.getPasteQueueState(),
    'queue:pasteNext': async () => {
      const state = await pasteQueue.performPasteQueueNext()
      tellQueue()
      return state
    },
    'queue:undo': () => {
      const state = pasteQueue.performPasteQueueUndo()
      tellQueue()
      return state
    },

    'shortcuts:areLent': () => services.desktop.shortcuts.areLent(),
    'shortcuts:try': (_asking, accelerator: unknown) =>
      typeof accelerator === 'string' && accelerator !== '' && shortcuts.tryRegisterShortcut(accelerator),
    'shortcuts:tryQuickPastePrefix': (_asking, prefix: unknown) =>
      typeof prefix === 'string' && prefix !== ''
        ? shortcuts.tryRegisterQuickPastePrefix(prefix)
        : { ok: 0, failed: [] },
    'shortcuts:pause': async () => {
      await shortcuts.pauseAllShortcuts()
      return true as const
    },
    'shortcuts:resume': async () => {
      await shortcuts.resumeAllShortcuts(getSettings())
      return true as const
    },

    'updates:state': () => updates.getUpdateState(),
    'updates:check': () => updates.checkForUpdates(true),
    'updates:download': async () => {
      await updates.applyUpdate()
      return updates.getUpdateState()
    },
  } satisfies Partial<RequestHandlers>

  const messages = {
    'quickPaste:syncVisibleOrder': (_asking, ids) => foregroundPaste.setQuickPasteVisibleOrder(ids),
  } satisfies Partial<MessageHandlers>
  return { requests, messages }
}
