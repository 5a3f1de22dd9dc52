import { useCallback, useEffect, useRef, useState } from 'react'
import { core } from '../../bridge/vellumate.ts'
import { useAppStore, type AiResult } from '../../store/app-store.ts'
import { selectedIdOf } from '../../store/selection.ts'
import { Button, IconButton } from '../../ui/button.tsx'
import { classNames } from '../../ui/class-names.ts'
import { SparklesIcon, type Icon } from '../../ui/icons.tsx'
import { Menu, MenuItem, MenuLabel } from '../../ui/menu.tsx'
import { Popover } from '../../ui/popover.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import { askAi, runAiAction } from './ai-answers.ts'
import { ACTIONS, ASK_AI_EVENT } from './ask-ai.ts'
import { openSettings } from '../../ui/open-settings.ts'
import './ai-button.css'

const BusyIcon: Icon = ({ size }) => <Spinner size={size} />

/** One request at a time; what comes meanwhile is dropped. */
function useAiRequests() {
  const [busy, setBusy] = useState(false)
  const isRunning = useRef(false)
  const setAiResult = useAppStore((state) => state.setAiResult)
  const run = useCallback(
    async (request: (show: (result: AiResult) => void) => Promise<void>) => {
      if (isRunning.current || !useAppStore.getState().settings?.aiEnabled) return
      isRunning.current = true
      setBusy(true)
      await request(setAiResult)
      isRunning.current = false
      setBusy(false)
    },
    [setAiResult],
  )
  return { busy, run }
}

/** Sits at the end of the search field and gets what the field shows, committed or not. */
export function SearchBarAi({ query }: { query: string }) {
  const enabled = useAppStore((state) => state.settings?.aiEnabled ?? false)
  const selectedId = useAppStore(selectedIdOf)
  const setSettings = useAppStore((state) => state.setSettings)
  const { busy, run } = useAiRequests()
  const [open, setOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  const question = query.trim()
  const ask = useCallback((prompt: string) => void run((show) => askAi(prompt, show)), [run])

  useEffect(() => {
    const onAsk = (event: Event) => {
      if (event instanceof CustomEvent && typeof event.detail === 'string' && event.detail) ask(event.detail)
    }
    window.addEventListener(ASK_AI_EVENT, onAsk)
    return () => window.removeEventListener(ASK_AI_EVENT, onAsk)
  }, [ask])

  const menu = { open, onClose: () => setOpen(false), opener: button, align: 'end' } as const
  return (
    <>
      <IconButton
        ref={button}
        icon={busy ? BusyIcon : SparklesIcon}
        size="sm"
        label={!enabled ? 'Enable AI' : question ? 'Ask AI on your query' : 'AI actions (selected clip)'}
        className={classNames('ai-button', enabled && 'ai-button-on')}
        aria-haspopup={enabled && question ? undefined : 'menu'}
        aria-expanded={open}
        disabled={busy}
        onClick={() => (enabled && question ? ask(question) : setOpen(!open))}
      />
      {enabled ? (
        <Menu {...menu} label="AI actions" className="ai-menu">
          {selectedId ? (
            <>
              <MenuLabel>AI · selected clip</MenuLabel>
              {ACTIONS.map(({ id, label, hint }) => (
                <MenuItem
                  key={id}
                  hint={hint}
                  onClick={() => {
                    setOpen(false)
                    void run((show) => runAiAction(id, selectedId, show))
                  }}
                >
                  {label}
                </MenuItem>
              ))}
            </>
          ) : (
            <p className="ai-menu-note">Select a clip (arrow keys / click) to run AI on it.</p>
          )}
        </Menu>
      ) : (
        <Popover {...menu} role="dialog" aria-label="AI" className="ai-menu ai-offer">
          <p>
            Summarize, shorten, fix grammar, explain, translate, extract, OCR, rewrite — and search your images by
            description (“red hair”). Runs on Vellumate&apos;s cloud AI. No keys, no setup.
          </p>
          <Button size="sm" icon={SparklesIcon} onClick={() => void core().ai.turnOn('aiEnabled').then(setSettings)}>
            Enable AI
          </Button>
          <Button
            size="sm"
            variant="ghost"
            onClick={() => {
              setOpen(false)
              openSettings()
            }}
          >
            AI options in Settings
          </Button>
        </Popover>
      )}
    </>
  )
}
