import { useCallback, useEffect, useRef, useState, type DragEvent, type FormEvent } from 'react'
import { create } from 'zustand'
import { resolveLearnMore } from '../../../packages/shared/settings-catalogue/resolve-settings.ts'
import { getSettingItem } from '../../../packages/shared/settings-catalogue/settings-catalogue.ts'
import type { Snippet } from '../../../packages/shared/search-filters.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { Button, IconButton } from '../../ui/button.tsx'
import { CheckIcon, CloseIcon, EditIcon, EnterKeyIcon, TrashIcon } from '../../ui/icons.tsx'
import { FormError } from '../../ui/form-error.tsx'
import { Input, TextArea } from '../../ui/text-field.tsx'
import { useConfirm } from '../dialogs/confirm.tsx'
import './panels.css'

interface Draft {
  /** Null for a new snippet. */
  id: string | null
  trigger: string
  body: string
  name: string
}

const EMPTY: Draft = { id: null, trigger: '', body: '', name: '' }
/** As long as the window lives: what is half-written is still there after a look at another page. */
const useDraft = create(() => EMPTY)

export function SnippetsPanel() {
  const confirm = useConfirm()
  const [snippets, setSnippets] = useState<Snippet[]>([])
  const draft = useDraft()
  const [error, setError] = useState<string | null>(null)
  const [faulty, setFaulty] = useState<string>()
  const triggerField = useRef<HTMLInputElement>(null)

  const load = useCallback(
    () =>
      core()
        .snippets.list()
        .then(setSnippets, (reason: unknown) => setError(errorText(reason, 'Your snippets could not be loaded.'))),
    [],
  )
  useEffect(() => {
    void load()
    return core().snippets.onUpdated(() => void load())
  }, [load])

  function edit(next: Draft) {
    useDraft.setState(next)
    setError(null)
  }

  function refuse(field: 'Trigger' | 'Body' | null, reason: string) {
    setFaulty(field ? `[aria-label="${field}"]` : undefined)
    setError(reason)
  }

  async function save(event: FormEvent) {
    event.preventDefault()
    setError(null)
    const { id, trigger, body, name } = draft
    if (!trigger.trim()) return refuse('Trigger', 'Trigger is required')
    if (!body.trim()) return refuse('Body', 'Body is required')
    const { create, update } = core().snippets
    try {
      // Deleted elsewhere meanwhile, it is made anew: what was written must not be lost.
      if (!id || !(await update(id, { trigger, body, name }))) await create(trigger, body, name)
      edit(EMPTY)
      await load()
    } catch (reason) {
      const said = errorText(reason, 'Failed to save snippet (trigger must be unique)')
      if (/unique/i.test(said)) refuse('Trigger', `Another snippet has the trigger ${trigger.trim()} already.`)
      else refuse(null, said)
    }
  }

  async function remove({ id, trigger }: Snippet) {
    const copy = {
      title: `Delete ${trigger}?`,
      body: 'This snippet is removed. Clips you already pasted with it are not affected.',
      confirmLabel: 'Delete snippet',
    }
    if (!(await confirm({ copy, destructive: true }))) return
    try {
      await core().snippets.delete(id)
      if (draft.id === id) edit(EMPTY)
      await load()
    } catch (reason) {
      setError(errorText(reason, 'The snippet could not be deleted.'))
    }
  }

  function takeDrop(event: DragEvent) {
    const text = event.dataTransfer.getData('text/plain')
    event.preventDefault()
    if (text) useDraft.setState(({ body }) => ({ body: body ? `${body}\n${text}` : text }))
  }

  const item = getSettingItem('library.snippets')
  const introduction = item && resolveLearnMore(item, 'desktop', undefined)
  return (
    <>
      {introduction && <p className="panel-introduction">{introduction}</p>}
      <section className="settings-card">
        <form className="panel-form" onSubmit={(event) => void save(event)}>
          <div className="panel-form-line">
            <Input
              ref={triggerField}
              className="snippet-trigger"
              aria-label="Trigger"
              placeholder="trigger  e.g. ;sig"
              value={draft.trigger}
              onChange={(event) => useDraft.setState({ trigger: event.target.value })}
            />
            <Input
              aria-label="Label"
              placeholder="label (optional)"
              value={draft.name}
              onChange={(event) => useDraft.setState({ name: event.target.value })}
            />
          </div>
          <TextArea
            rows={3}
            aria-label="Body"
            placeholder="Body — what the trigger expands to (drag a clip here)"
            value={draft.body}
            onChange={(event) => useDraft.setState({ body: event.target.value })}
            onDragOver={(event) => {
              event.preventDefault()
              event.dataTransfer.dropEffect = 'copy'
            }}
            onDrop={takeDrop}
          />
          <div className="panel-form-line">
            <Button type="submit" size="sm" icon={CheckIcon}>
              {draft.id ? 'Save' : 'Add snippet'}
            </Button>
            {draft.id && (
              <Button size="sm" variant="outline" icon={CloseIcon} onClick={() => edit(EMPTY)}>
                Cancel
              </Button>
            )}
            <FormError text={error} field={faulty} />
          </div>
          <p className="field-hint">
            Type a trigger in the overlay search and press <kbd>Enter</kbd> to expand.
          </p>
        </form>
        {snippets.length === 0 ? (
          <p className="panel-empty">No snippets yet. Add one above.</p>
        ) : (
          <ul className="panel-list" aria-label="Snippets">
            {snippets.map((snippet) => {
              const { id, trigger, name = '', body } = snippet
              return (
                <li key={id} className="panel-row" data-chosen={id === draft.id || undefined}>
                  <div className="panel-words">
                    <strong>
                      <code>{trigger}</code> {name}
                    </strong>
                    <span className="snippet-body">{body}</span>
                  </div>
                  <IconButton
                    icon={EditIcon}
                    label={`Edit ${trigger}`}
                    data-tooltip="Edit"
                    onClick={() => {
                      edit({ id, trigger, body, name })
                      triggerField.current?.focus()
                    }}
                  />
                  <IconButton
                    icon={TrashIcon}
                    label={`Delete ${trigger}`}
                    data-tooltip="Delete"
                    className="icon-button-danger"
                    onClick={() => void remove(snippet)}
                  />
                </li>
              )
            })}
          </ul>
        )}
      </section>
      <p className="panel-tip">
        <EnterKeyIcon size={13} /> Tip: prefix triggers with a symbol (<code>;</code>, <code>/</code>, <code>!</code>)
        so they never collide with normal search.
      </p>
    </>
  )
}
