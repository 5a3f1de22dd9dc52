import { useEffect, useState } from 'react'
import { core } from '../../bridge/vellumate.ts'
import { useCopiedSign } from '../../ui/copied-sign.ts'
import { Button } from '../../ui/button.tsx'
import { Dialog } from '../../ui/dialog.tsx'
import { CheckIcon, CopyIcon, SparklesIcon } from '../../ui/icons.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import { TextArea } from '../../ui/text-field.tsx'
import type { AiResult } from '../../store/app-store.ts'
import './ai-panel.css'

const COPIED_MS = 1500

/** Rows that the text fills in the panel at its full width, one of them free. */
const rowsFor = (text: string) =>
  text.split('\n').reduce((rows, line) => rows + Math.max(1, Math.ceil(line.length / 95)), 1)

function Answer({ text }: { text: string }) {
  const [edited, setEdited] = useState(text)
  const [copied, showCopied] = useCopiedSign(COPIED_MS)

  return (
    <>
      <TextArea
        aria-label="AI result (editable)"
        rows={Math.max(8, rowsFor(edited))}
        value={edited}
        onChange={(event) => setEdited(event.target.value)}
      />
      <footer className="ai-panel-footer">
        <span>Edit the response, then copy it when ready.</span>
        <Button
          size="sm"
          data-autofocus=""
          icon={copied ? CheckIcon : CopyIcon}
          onClick={() =>
            void navigator.clipboard.writeText(edited).then(
              () => showCopied(),
              (error: unknown) => console.warn('[ai] the answer could not be copied', error),
            )
          }
        >
          {copied ? 'Copied' : 'Copy result'}
        </Button>
      </footer>
    </>
  )
}

/** An answer of the AI, while it is awaited too. The overlay's window takes the panel's shape for as long as it is open. */
export function AiResultModal({ result, onClose }: { result: AiResult; onClose: () => void }) {
  const { title, text, busy, error } = result
  useEffect(() => {
    const { overlay } = core()
    void overlay.showAiPanel()
    return () => void overlay.restoreBounds()
  }, [])

  return (
    <Dialog
      open
      onClose={onClose}
      closeButton
      className="ai-panel"
      title={
        <>
          <span className="ai-panel-mark">
            <SparklesIcon size={17} />
          </span>
          <small>Vellumate AI</small>
          {title}
        </>
      }
    >
      {busy ? (
        <div className="ai-panel-wait" role="status">
          <Spinner size={24} />
          <strong>Working on your request…</strong>
          <span>You can close this panel at any time.</span>
        </div>
      ) : error ? (
        <p className="ai-panel-error" role="alert" data-selectable="">
          {text}
        </p>
      ) : (
        <Answer key={text} text={text} />
      )}
    </Dialog>
  )
}
