import { useId, useState, type FormEvent } from 'react'
import { webSitePage } from '../../../packages/shared/app-constants.ts'
import { getSettingItem } from '../../../packages/shared/settings-catalogue/settings-catalogue.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { Button } from '../../ui/button.tsx'
import { OpenOutsideIcon, SparklesIcon } from '../../ui/icons.tsx'
import { Input, TextArea } from '../../ui/text-field.tsx'
import './panels.css'

const FEEDBACK_TAGS = 'sync search ui ai keyboard mobile desktop snippets files privacy performance bug'.split(' ')
const MAX_TAGS = 4
const MIN_LENGTH = 3

/** The public board; null while there is no web site. */
const boardAddress = () => getSettingItem('help.featureRequests')?.link?.url ?? webSitePage('/feedback')

export function FeatureRequestsPanel() {
  const id = useId()
  const [title, setTitle] = useState('')
  const [body, setBody] = useState('')
  const [tags, setTags] = useState<string[]>([])
  const [isBusy, setBusy] = useState(false)
  const [result, setResult] = useState<{ ok: boolean; text: string } | null>(null)
  const board = boardAddress()
  const isReady = !isBusy && [title, body].every((text) => text.trim().length >= MIN_LENGTH)

  async function post(event: FormEvent) {
    event.preventDefault()
    if (!isReady) return
    setBusy(true)
    setResult(null)
    try {
      const answer = await core().feedback.create({ title: title.trim(), body: body.trim(), tags })
      if (!answer.ok) return setResult({ ok: false, text: answer.error || 'Could not post. Are you signed in?' })
      setTitle('')
      setBody('')
      setTags([])
      setResult({
        ok: true,
        text: `Posted. Thanks!${board ? ' The board opens in your browser so you can see it.' : ''}`,
      })
      if (board) void core().shell.openExternal(board)
    } catch (reason) {
      setResult({ ok: false, text: errorText(reason, 'Could not post. Try again.') })
    } finally {
      setBusy(false)
    }
  }

  return (
    <>
      {board && (
        <div className="panel-bar">
          <Button
            size="sm"
            variant="outline"
            icon={OpenOutsideIcon}
            onClick={() => void core().shell.openExternal(board)}
          >
            Open the board
          </Button>
        </div>
      )}
      <form className="settings-card panel-form" onSubmit={(event) => void post(event)}>
        <div className="field">
          <label htmlFor={`${id}-title`}>Request a feature</label>
          <Input
            id={`${id}-title`}
            placeholder="Short title"
            maxLength={120}
            value={title}
            onChange={(event) => setTitle(event.target.value)}
          />
        </div>
        <TextArea
          className="request-details"
          aria-label="Details"
          placeholder="What do you want, and why does it matter?"
          rows={4}
          maxLength={2000}
          value={body}
          onChange={(event) => setBody(event.target.value)}
        />
        <div className="toggle-chips" role="group" aria-label={`Tags (up to ${MAX_TAGS})`}>
          {FEEDBACK_TAGS.map((tag) => {
            const isChosen = tags.includes(tag)
            return (
              <button
                key={tag}
                type="button"
                aria-pressed={isChosen}
                disabled={!isChosen && tags.length >= MAX_TAGS}
                onClick={() => setTags(isChosen ? tags.filter((one) => one !== tag) : [...tags, tag])}
              >
                {tag}
              </button>
            )
          })}
        </div>
        {result && (
          <p className={result.ok ? 'text-good' : 'text-danger'} role={result.ok ? 'status' : 'alert'}>
            {result.text}
          </p>
        )}
        <div className="panel-form-line panel-form-end">
          <Button type="submit" size="sm" icon={SparklesIcon} disabled={!isReady}>
            {isBusy ? 'Posting…' : 'Post request'}
          </Button>
        </div>
      </form>
    </>
  )
}
