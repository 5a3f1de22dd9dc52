import { createRoot } from 'react-dom/client'
import { getVellumateAPI, reportRendererError } from './bridge/vellumate.ts'
import { MAX_STACK_LENGTH } from './error-boundary.tsx'
import { Root } from './root.tsx'
import { followKeys } from './ui/own-keys.ts'
import { answerKeys } from './ui/repeat-key.ts'
import { applyTheme } from './ui/theme.ts'
import './ui/base.css'

function reportReason(reason: unknown, source: 'error' | 'unhandledrejection') {
  const isError = reason instanceof Error
  reportRendererError({
    message: isError ? reason.message : typeof reason === 'string' ? reason : 'Unknown renderer error',
    stack: isError ? reason.stack : undefined,
    source,
  })
}

const reportDrawing = (source: string, fatal: boolean) => (error: unknown, info: { componentStack?: string }) =>
  reportRendererError({
    message: error instanceof Error ? error.message : String(error),
    stack: `${error instanceof Error ? error.stack : ''}\n${info.componentStack ?? ''}`.slice(0, MAX_STACK_LENGTH),
    fatal,
    source,
  })

/** Starts the page of either window. */
export function pageStartup(root: HTMLElement) {
  window.addEventListener('error', (event) => reportReason(event.error ?? event.message, 'error'))
  window.addEventListener('unhandledrejection', (event) => reportReason(event.reason, 'unhandledrejection'))

  answerKeys()
  followKeys()

  const app = getVellumateAPI()?.app
  const page = document.documentElement.dataset
  page.window = app?.windowKind ?? 'overlay'
  if (app?.windowKind === 'settings') page.material = app.windowMaterial

  applyTheme('system')

  createRoot(root, {
    onUncaughtError: reportDrawing('drawing-uncaught', true),
    onRecoverableError: reportDrawing('drawing-recovered', false),
  }).render(<Root />)
}

const root = document.getElementById('root')
if (root) pageStartup(root)
