import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { aiComplete, isSecretFromAi } from './ai-complete.ts'
import { aiFailure, AiQueue, type AiQueueWork } from './ai-queue.ts'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import { joinTexts, textOf } from '../../../packages/shared/metadata-values.ts'
import { parseEnrichResponse } from '../clips/search-context.ts'

const WAIT_MS = 400
const MOST_TEXT = 4000

interface EnricherDeps {
  database: Pick<ClipboardDatabase, 'getItem' | 'isTrashed' | 'mergeItemMetadata'>
  onUpdated(item: ClipboardItem): void
  canRun(): boolean
}

/** What the model reads of a clip. */
export function clipTextForEnrich({ type, content, title, preview, metadata }: ClipboardItem): string {
  if (type === 'file') {
    const infos = Array.isArray(metadata.fileInfos) ? metadata.fileInfos : []
    const names = joinTexts(
      infos.map((info) => textOf(info?.name)),
      ', ',
    )
    return joinTexts([title, preview, names], '\n')
  }
  if (type === 'html' || type === 'richtext') return textOf(metadata.plainText) || content
  return content || preview || title
}

/** Without the window's title, which may be the subject of a mail. */
function hintsOf({ type, sourceApp, metadata }: ClipboardItem): string {
  const hint = (name: string, value: unknown) => textOf(value) && `${name}: ${textOf(value)}`
  return joinTexts(
    [
      hint('source app', sourceApp),
      hint('url', metadata.sourceUrl),
      type !== 'text' && type !== 'code' && hint('clip type', type),
    ].map((line) => line || ''),
    '\n',
  )
}

/** Lets the cloud's model describe clips, so that searches find them by what they are about. */
export class SearchContextEnricher {
  private queue: AiQueue | null = null
  private start: NodeJS.Immediate | undefined

  init(deps: EnricherDeps): void {
    this.dispose()
    const queue = new AiQueue({
      handle: (id) => this.enrich(id, deps, queue),
      canRun: deps.canRun,
      waitMs: WAIT_MS,
    })
    this.queue = queue
  }

  dispose(): void {
    this.queue?.stop()
    this.queue = null
  }

  enqueue(itemId: string): void {
    this.queue?.add(itemId)
    // Thousands come at once after an update, and whether the queue may run is read from the settings.
    if (this.start) return
    this.start = setImmediate(() => {
      this.start = undefined
      void this.queue?.run()
    })
  }

  /** Goes on at once, also in a pause: the settings or the account have changed. */
  nudge(isOn = true): void {
    if (!isOn) this.queue?.clear()
    this.queue?.resume()
  }

  private async enrich(
    id: string,
    { database, onUpdated }: EnricherDeps,
    queue: AiQueue,
  ): ReturnType<AiQueueWork['handle']> {
    const clip = database.getItem(id)
    if (!clip || database.isTrashed(id)) return 'nothing'
    if (clip.metadata.searchContext?.source === 'cloud-ai') return 'nothing'
    const text = clipTextForEnrich(clip)
    if (!text.trim() || isSecretFromAi(clip, text)) return 'nothing'
    try {
      const instruction = hintsOf(clip)
      const reply = await aiComplete({
        action: 'enrich',
        text: text.slice(0, MOST_TEXT),
        ...(instruction && { instruction }),
      })
      const searchContext = queue.isStopped ? null : parseEnrichResponse(reply)
      if (!searchContext) return 'done'
      database.mergeItemMetadata(id, { searchContext })
      const updated = database.getItem(id)
      if (updated && !database.isTrashed(id)) onUpdated(updated)
    } catch (error) {
      if (queue.isStopped) return 'done'
      const { message, isQuota } = aiFailure(error)
      if (isQuota) {
        queue.pause()
        return 'again'
      }
      const searchContextAttempts = (Number(clip.metadata.searchContextAttempts) || 0) + 1
      database.mergeItemMetadata(id, { searchContextError: message, searchContextAttempts })
    }
    return 'done'
  }
}

export const searchContextEnricher = new SearchContextEnricher()
