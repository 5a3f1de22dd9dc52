import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { useAppStore, type AiResult } from '../../store/app-store.ts'
import { ACTIONS } from './ask-ai.ts'

type Show = (result: AiResult) => void

/** Shows a request from its start to its answer. One that is answered with nothing has failed. */
async function showRequest(title: string, failure: string, request: Promise<IpcResult<{ text: string }>>, show: Show) {
  show({ title, text: '', busy: true })
  const answer = await request.catch((error: unknown) => ({ ok: false as const, error: errorText(error, failure) }))
  if (answer.ok && answer.text) show({ title, text: answer.text, busy: false })
  else show({ title, text: (!answer.ok && answer.error) || failure, busy: false, error: true })
}

const isAction = (id: string) => (action: { id: string }) => action.id === id

function titleOf(actionId: string): string {
  if (actionId === 'reply') return 'Draft reply'
  return ACTIONS.find(isAction(actionId))?.label ?? 'AI'
}

function instructionFor(actionId: string): string | undefined {
  if (actionId === 'translate') return `to ${useAppStore.getState().settings?.aiTranslateLanguage || 'English'}`
  const action = ACTIONS.find(isAction(actionId))
  return action && 'instruction' in action ? action.instruction : undefined
}

export const runAiAction = (actionId: string, clipId: string, show: Show) =>
  showRequest(titleOf(actionId), 'AI action failed', core().ai.action(actionId, clipId, instructionFor(actionId)), show)

export const askAi = (question: string, show: Show) =>
  showRequest('Ask AI', 'AI request failed', core().ai.ask(question), show)
