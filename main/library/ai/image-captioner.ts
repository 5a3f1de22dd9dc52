import type { ClipboardItem, ItemMetadata } from '../../../packages/shared/clip.ts'
import { clipVisualThumbnail, isCaptionableVisualClip } from '../../../packages/shared/clip-media.ts'
import type { CaptionProgress } from '../../../packages/shared/vellumate-api.ts'
import { dataUrlBytes, encodeJpeg, jpegDataUrl } from '../../core/pictures.ts'
import { aiComplete, isSecretFromAi } from './ai-complete.ts'
import { aiFailure, AiQueue } from './ai-queue.ts'
import type { ClipboardDatabase } from '../clipboard-database.ts'

const WAIT_MS = 350
const RETRY_AFTER_MS = 4000
const MOST_AT_ONCE = 2000
const MAX_SIDE = 768
const JPEG_QUALITY = 80
const MOST_TAGS = 12
const LONGEST_TAG = 39
const MOST_TEXT = 4000

interface CaptionerDeps {
  database: Pick<ClipboardDatabase, 'getItem' | 'isTrashed' | 'mergeItemMetadata' | 'getUncaptionedImageIds'>
  /** The full picture of an image clip, from wherever it is. */
  resolveImage(item: ClipboardItem): Promise<string>
  /** Downloads a picture as a "data:image/..." URL; null when there is none. */
  fetchImage(url: string): Promise<string | null>
  onUpdated(item: ClipboardItem): void
  canRun(): boolean
}

interface ParsedCaption {
  caption: string
  tags: string[]
  ocrText: string
}

function debugLog(...words: unknown[]): void {
  if (process.env.VELLUMATE_DEBUG) console.log('[captions]', ...words)
}

const isPicture = (url: string | null | undefined): url is string => !!url?.startsWith('data:image/')

/** The model answers "caption | tag, tag | text in the picture". */
export function parseCaptionResponse(raw: string): ParsedCaption {
  const [caption = '', tags = '', ocrText = ''] = raw.split('|').map((part) => part.trim())
  const kept = tags
    .split(',')
    .map((tag) => tag.trim())
    .filter((tag) => tag !== '' && tag.length <= LONGEST_TAG)
  return { caption, tags: kept.slice(0, MOST_TAGS), ocrText }
}

export const captionMetadata = ({ caption, tags, ocrText }: ParsedCaption): ItemMetadata => ({
  caption,
  captionTags: tags,
  captioned: true,
  captionError: null,
  captionAttempts: null,
  ...(ocrText && { ocrText: ocrText.slice(0, MOST_TEXT) }),
})

/** A picture small enough to send; one that cannot be decoded goes as it is. */
export async function safeDownscale(dataUrl: string): Promise<string> {
  const bytes = dataUrlBytes(dataUrl)
  const small = bytes && (await encodeJpeg(bytes, MAX_SIDE, JPEG_QUALITY))
  return small ? jpegDataUrl(small.bytes) : dataUrl
}

/** A refusal for asking too much is often over after some seconds: then it is asked once more. */
async function askForCaption(image: string): Promise<ParsedCaption> {
  const ask = async () => parseCaptionResponse(await aiComplete({ action: 'caption', image }))
  try {
    return await ask()
  } catch (error) {
    if (!aiFailure(error).isQuota) throw error
    await new Promise((resolve) => setTimeout(resolve, RETRY_AFTER_MS))
    return ask()
  }
}

/** Lets the cloud's model say what pictures show, so that words find them. */
export class ImageCaptioner {
  private deps: CaptionerDeps | null = null
  private queue: AiQueue | null = null
  /** Of the pass over all pictures that the user started; 0 when there is none. */
  private total = 0
  private finishedBefore = 0
  private lastError: string | null = null
  private readonly listeners = new Set<(progress: CaptionProgress) => void>()

  init(deps: CaptionerDeps): void {
    this.queue?.stop()
    this.deps = deps
    this.total = 0
    this.lastError = null
    const queue = new AiQueue({
      handle: async (id) => {
        await this.caption(id, deps, queue)
        return 'done'
      },
      canRun: deps.canRun,
      waitMs: WAIT_MS,
      onChange: () => this.sendProgress(),
    })
    this.queue = queue
    this.finishedBefore = 0
  }

  enqueue(itemId: string): void {
    this.queue?.add(itemId)
    debugLog('queued', itemId)
    void this.queue?.run()
  }

  /** Goes on at once, also in a pause: the settings or the account have changed. */
  nudge(isOn = true): void {
    if (!isOn) this.queue?.clear()
    this.queue?.resume()
  }

  /** Takes up every picture without a caption, also those that failed before; returns how many there are. */
  async captionAll(): Promise<number> {
    const { deps, queue } = this
    if (!deps || !queue) return 0
    queue.endPause()
    const ids = await deps.database.getUncaptionedImageIds(MOST_AT_ONCE, { retryPoison: true })
    if (queue.isStopped) return 0
    for (const id of ids) queue.add(id)
    this.total = queue.length
    this.finishedBefore = queue.finished
    this.sendProgress()
    void queue.run()
    return ids.length
  }

  /** Calls back now and at every step; returns how to end that. */
  onProgress(callback: (progress: CaptionProgress) => void): () => void {
    this.listeners.add(callback)
    callback(this.progress())
    return () => void this.listeners.delete(callback)
  }

  private progress(): CaptionProgress {
    const { queue } = this
    return {
      state: queue?.running ? 'running' : 'idle',
      remaining: queue?.length ?? 0,
      total: this.total,
      done: (queue?.finished ?? 0) - this.finishedBefore,
      pausedUntil: queue?.pausedUntil ?? 0,
      lastError: this.lastError,
    }
  }

  private sendProgress(): void {
    const progress = this.progress()
    for (const listener of this.listeners) listener(progress)
    if (progress.state === 'idle' && progress.remaining === 0 && this.total > 0) {
      this.total = 0
      this.finishedBefore = this.queue?.finished ?? 0
    }
  }

  private async pictureOf(clip: ClipboardItem, { resolveImage, fetchImage }: CaptionerDeps): Promise<string | null> {
    const own = clip.type === 'image' ? await resolveImage(clip).catch(() => clip.content) : null
    if (isPicture(own)) return own
    const thumbnail = clipVisualThumbnail(clip)
    if (!thumbnail || isPicture(thumbnail)) return thumbnail
    return fetchImage(thumbnail).catch(() => null)
  }

  private async caption(id: string, deps: CaptionerDeps, queue: AiQueue): Promise<void> {
    const { database } = deps
    const clip = database.getItem(id)
    if (!clip || database.isTrashed(id) || !isCaptionableVisualClip(clip)) return
    if (clip.metadata.captioned === true || (clip.type === 'url' && isSecretFromAi(clip, clip.content))) return
    const picture = await this.pictureOf(clip, deps)
    if (!isPicture(picture)) {
      database.mergeItemMetadata(id, { captionError: 'no-image' })
      return
    }
    const captionAttempts = (Number(clip.metadata.captionAttempts) || 0) + 1
    try {
      const parsed = await askForCaption(await safeDownscale(picture))
      if (queue.isStopped) return
      if (parsed.caption || parsed.tags.length > 0) this.keep(id, parsed, deps)
      else database.mergeItemMetadata(id, { captionError: 'empty', captionAttempts })
    } catch (error) {
      const { message: captionError, isQuota } = aiFailure(error)
      this.lastError = captionError
      debugLog(`attempt ${captionAttempts} failed: ${captionError}`)
      database.mergeItemMetadata(id, { captionError, ...(!isQuota && { captionAttempts }) })
      if (isQuota) queue.pause()
    }
  }

  private keep(id: string, parsed: ParsedCaption, { database, onUpdated }: CaptionerDeps): void {
    database.mergeItemMetadata(id, captionMetadata(parsed))
    this.lastError = null
    debugLog(parsed.caption.slice(0, 60), parsed.tags)
    const updated = database.getItem(id)
    if (updated && !database.isTrashed(id)) onUpdated(updated)
  }
}

export const imageCaptioner = new ImageCaptioner()
