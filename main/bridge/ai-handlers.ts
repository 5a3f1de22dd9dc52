import type { ClipboardItem } from '../../packages/shared/clip.ts'
import { isRecoveryCodeClip, RECOVERY_CODE_STAYS } from '../../packages/shared/recovery-clip.ts'
import type { IpcResult, LastAiError } from '../../packages/shared/vellumate-api.ts'
import { track } from '../core/analytics.ts'
import { getSettings } from '../core/settings-store.ts'
import { shownText } from '../core/shown-text.ts'
import { aiComplete, isImageClipAiAction, type AiRequest } from '../library/ai/ai-complete.ts'
import { imageCaptioner } from '../library/ai/image-captioner.ts'
import type { CoreServices } from '../services/core-services.ts'
import { attempt } from './attempt.ts'
import type { RequestHandlers } from './bridge-transport.ts'

const MOST_OCR_TEXT = 4000

const isPicture = (value: unknown): value is string => typeof value === 'string' && value.startsWith('data:image/')
const refused = (error: string) => ({ ok: false, error }) as const

type AiServices = Pick<
  CoreServices,
  'desktop' | 'library' | 'sharing' | 'syncEngine' | 'embeddingService' | 'events' | 'backfillCaptionMetadataToCloud'
>

export function aiHandlers(services: AiServices) {
  const { desktop, library, sharing, syncEngine, embeddingService, events, backfillCaptionMetadataToCloud } = services
  let lastError: LastAiError | null = null

  /** Asks the cloud; how it went is shown in every window. */
  async function complete(action: string, request: AiRequest, failure: string): Promise<IpcResult<{ text: string }>> {
    const answer = await attempt(failure, async () => ({ text: await aiComplete(request) }))
    lastError = answer.ok ? null : { action: action.slice(0, 48), message: answer.error.slice(0, 200), at: Date.now() }
    events.toEveryWindow('ai:lastError', lastError)
    return answer
  }

  async function pictureOf(clip: ClipboardItem): Promise<string | null> {
    const full = clip.metadata.storagePath ? await syncEngine.resolveFullResImage(clip) : clip.content
    return [full, clip.content, clip.metadata.thumbnail].find(isPicture) ?? null
  }

  async function actOnPicture(
    clip: ClipboardItem,
    action: string,
    instruction = '',
  ): Promise<IpcResult<{ text: string }>> {
    if (!isImageClipAiAction(action)) return refused('That action only works on text. Use Summarize or OCR for images.')
    const isOcr = action === 'ocr'
    const image = await pictureOf(clip)
    if (!image) return refused(`Could not load the image ${isOcr ? 'for OCR' : 'to summarize'}.`)
    const answer = await complete(action, { action, image, instruction }, isOcr ? 'OCR failed' : 'Summarize failed')
    const ocrText = isOcr && answer.ok ? answer.text.trim().slice(0, MOST_OCR_TEXT) : ''
    if (ocrText) {
      library.mergeItemMetadata(clip.id, { ocrText })
      embeddingService.scheduleIndex(undefined, clip.id)
    }
    return answer
  }

  return {
    'ai:test': async () => {
      if (!getSettings().aiEnabled) return { ok: false, message: 'AI is off. Enable it above first.' }
      const request = { action: 'ask', prompt: 'Reply with the single word: ok' }
      const answer = await complete('test', request, 'Cloud AI connection failed')
      if (!answer.ok) return { ok: false, message: answer.error }
      return { ok: true, message: `Connected to cloud AI — model replied: "${answer.text.slice(0, 40)}"` }
    },
    'ai:lastError': () => lastError,
    'ai:searchModel': () => {
      if (embeddingService.isOn()) return 'ready'
      if (embeddingService.hasModel()) return 'at-next-start'
      return desktop.app.info.isPackaged ? 'left-out' : 'to-fetch'
    },
    'ai:action': async (_asking, action, itemId, instruction) => {
      if (!getSettings().aiEnabled) return refused('AI is disabled in Settings')
      const clip = library.getItem(itemId) ?? sharing.getItem(itemId)
      if (!clip) return refused('Item not found')
      if (isRecoveryCodeClip(clip.metadata)) return refused(RECOVERY_CODE_STAYS)
      void track({ type: 'ai_action', action })
      if (clip.type === 'image') return actOnPicture(clip, action, instruction)
      if (action === 'ocr') return refused('OCR only works on image clips.')
      const request = { action, text: clip.content, ...(instruction !== undefined && { instruction }) }
      return complete(action, request, 'AI action failed')
    },
    'ai:ask': async (_asking, prompt) => {
      if (!getSettings().aiEnabled) return refused('AI is disabled in Settings')
      if (!prompt.trim()) return refused('Empty prompt')
      return complete('ask', { action: 'ask', prompt }, 'AI request failed')
    },
    'ai:captionAll': async () => {
      const { aiEnabled, aiImageCaptions } = getSettings()
      if (!aiEnabled || !aiImageCaptions) return refused('Enable AI image captions in Settings first.')
      return attempt('Captioning failed to start', async () => {
        const queued = await imageCaptioner.captionAll()
        backfillCaptionMetadataToCloud().catch((error: Error) =>
          console.warn('[captions] not brought to the cloud:', error.message),
        )
        return { queued }
      })
    },
    'ai:captionStats': async () => {
      try {
        return { ok: true, ...(await library.imageCaptionStats()) }
      } catch (error) {
        console.warn('[captions] not counted:', shownText(error, ''))
        return { ok: false, total: 0, captioned: 0, pending: 0 }
      }
    },
  } satisfies Partial<RequestHandlers>
}
