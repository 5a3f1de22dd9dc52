import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { holdsKey } from '../../../packages/shared/key-texts.ts'
import { looksSensitive } from '../../../packages/shared/sensitive-content.ts'
import { callBackend, isSignedIn } from '../../core/backend-functions.ts'
import { isBackendConfigured } from '../../core/configuration.ts'

export interface AiRequest {
  action: string
  text?: string
  /** A "data:image/..." URL. */
  image?: string
  prompt?: string
  instruction?: string
}

/** Asks the cloud's model and gives its answer. Fails with the cloud's own words. Without an account nothing is sent. */
export async function aiComplete(request: AiRequest): Promise<string> {
  if (!isBackendConfigured) throw new Error('Firebase not initialized — sign in to use cloud AI.')
  if (!(await isSignedIn())) throw new Error('Sign in to use cloud AI.')
  if ([request.text, request.prompt, request.instruction].some((text) => text && holdsKey(text)))
    throw new Error('This text holds a recovery code or the key of a share link, which the cloud must not read.')
  const reply = await callBackend<{ text?: unknown } | null>('aiComplete', request)
  return typeof reply?.text === 'string' ? reply.text : ''
}

/**
 * Whether the cloud must not get a clip that the user did not pick for it. A clip that looks secret is one also where the
 * shelf shows it openly.
 */
export function isSecretFromAi({ type, content, metadata }: ClipboardItem, text: string): boolean {
  if (metadata.sensitive || holdsKey(text)) return true
  return (
    type !== 'file' && type !== 'image' && looksSensitive(text, { html: type === 'html' ? content : metadata.html })
  )
}

/** Whether a failure says that too much was asked for now, and that asking later will do. */
export const isAiQuotaError = (message: string): boolean =>
  /resource[-_]exhausted|\b429\b|quota.?exceeded|rate.?limit|daily ai limit|ai limit reached/i.test(message)

const IMAGE_CLIP_AI_ACTIONS: readonly string[] = ['summarize', 'ocr']

/** Whether an action can be asked of a picture. */
export const isImageClipAiAction = (action: string): boolean => IMAGE_CLIP_AI_ACTIONS.includes(action)
