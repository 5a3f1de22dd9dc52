import type { AppSettings } from '../../packages/shared/app-settings.ts'
import { addCrashBreadcrumb, isCrashSafeMode } from '../core/crash-reporting.ts'
import type { CoreServices } from './core-services.ts'

/** Indexes clips by their meaning while the user wants to find them by it, and only then. */
export function startSearchByMeaning(
  { embeddingService }: Pick<CoreServices, 'embeddingService'>,
  { smartSearchEnabled }: Pick<AppSettings, 'smartSearchEnabled'>,
): void {
  if (!smartSearchEnabled) return embeddingService.dispose()
  if (isCrashSafeMode()) return addCrashBreadcrumb('ai', 'embedding_disabled_safe_mode')
  addCrashBreadcrumb('ai', 'embedding_init')
  embeddingService.init().then(
    () => addCrashBreadcrumb('ai', 'embedding_ready'),
    (error: Error) => {
      addCrashBreadcrumb('ai', 'embedding_unavailable')
      console.warn('[semantic-search] local model unavailable:', error.message)
    },
  )
}
