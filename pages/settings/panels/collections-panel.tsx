import { useCallback, useEffect, useState } from 'react'
import { create } from 'zustand'
import type { ClipType } from '../../../packages/shared/clip.ts'
import type { Collection, SmartCollectionRule } from '../../../packages/shared/search-filters.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { Button, IconButton } from '../../ui/button.tsx'
import { collectionIcon } from '../../ui/collection-icon.ts'
import { EditIcon, PlusIcon, TrashIcon } from '../../ui/icons.tsx'
import { Switch } from '../../ui/switch.tsx'
import { useConfirm } from '../dialogs/confirm.tsx'
import { CollectionEditor, type CollectionDraft } from './collection-editor.tsx'
import './panels.css'

/** What a smart collection gathers, in one line. */
export function rulesLabel(rules: SmartCollectionRule | null | undefined): string {
  const { types = [], sourceApps = [], entityKinds = [], videoFiles } = rules ?? {}
  const what = videoFiles ? ['video'] : [...types, ...entityKinds]
  const parts = [what.join(', '), sourceApps.length > 0 && `apps: ${sourceApps.join(', ')}`]
  return parts.filter(Boolean).join(' · ') || 'Any'
}

const draftOf = ({ id, name, rules }: Collection): CollectionDraft => ({
  id,
  name,
  types: rules?.types ?? [],
  sourceApps: rules?.sourceApps ?? [],
})

/**
 * Only what was given: an empty list would be a condition of its own to older versions. Conditions that the editor does
 * not show stay.
 */
const rulesOf = (
  { types: _types, sourceApps: _apps, ...others }: SmartCollectionRule,
  types: ClipType[],
  sourceApps: string[],
): SmartCollectionRule => ({
  ...others,
  ...(types.length > 0 && { types }),
  ...(sourceApps.length > 0 && { sourceApps }),
})

/** As long as the window lives: what is half-written is still there after a look at another page. */
const useDraft = create<{ draft: CollectionDraft | null }>(() => ({ draft: null }))
const setDraft = (draft: CollectionDraft | null) => useDraft.setState({ draft })

export function CollectionsPanel() {
  const confirm = useConfirm()
  const [collections, setCollections] = useState<Collection[]>([])
  const { draft } = useDraft()
  const [error, setError] = useState<string | null>(null)

  const fail = useCallback((reason: unknown) => setError(errorText(reason, 'That did not work. Try again.')), [])
  const load = useCallback(
    () =>
      core()
        .collections.list()
        .then((all) => setCollections(all.filter(({ kind }) => kind === 'smart')))
        .catch(fail),
    [fail],
  )
  useEffect(() => void load(), [load])

  /** Makes a change and shows the collections as they are then; returns whether it worked. */
  async function apply(change: Promise<unknown>): Promise<boolean> {
    setError(null)
    const isDone = await change.then(() => true).catch((reason: unknown) => void fail(reason))
    await load()
    return isDone ?? false
  }

  async function save({ id, name, types, sourceApps }: CollectionDraft) {
    const { createSmart, updateSmart } = core().collections
    const rules = rulesOf(collections.find((one) => one.id === id)?.rules ?? {}, types, sourceApps)
    if (await apply(id ? updateSmart(id, name.trim(), rules) : createSmart(name.trim(), rules))) setDraft(null)
  }

  async function remove({ id, name }: Collection) {
    const copy = {
      title: `Delete “${name}”?`,
      body: 'The collection is removed. The clips in it stay in your history.',
      confirmLabel: 'Delete collection',
    }
    if (await confirm({ copy, destructive: true })) await apply(core().collections.delete(id))
  }

  const row = (collection: Collection) => {
    const { id, name, rules, isSystem, enabled } = collection
    const Glyph = collectionIcon(collection)
    return (
      <li key={id} className="panel-row">
        <span className="panel-icon">
          <Glyph size={16} />
        </span>
        <div className="panel-words">
          <strong>{name}</strong>
          <span>{rulesLabel(rules)}</span>
        </div>
        {!isSystem && (
          <>
            <IconButton
              icon={EditIcon}
              label={`Edit ${name}`}
              data-tooltip="Edit"
              onClick={() => setDraft(draftOf(collection))}
            />
            <IconButton
              icon={TrashIcon}
              label={`Delete ${name}`}
              data-tooltip="Delete"
              className="icon-button-danger"
              onClick={() => void remove(collection)}
            />
          </>
        )}
        <Switch
          label={`Show ${name}`}
          checked={enabled !== false}
          onChange={(on) => void apply(core().collections.setEnabled(id, on))}
        />
      </li>
    )
  }

  const own = collections.filter(({ isSystem }) => !isSystem)
  return (
    <section className="settings-card">
      <header className="panel-head">
        <h2>Smart Collections</h2>
        {!draft && (
          <Button
            size="sm"
            variant="outline"
            icon={PlusIcon}
            onClick={() => setDraft({ id: null, name: '', types: [], sourceApps: [] })}
          >
            New
          </Button>
        )}
      </header>
      {error && !draft && (
        <p className="panel-note text-danger" role="alert">
          {error}
        </p>
      )}
      {draft ? (
        <CollectionEditor
          draft={draft}
          error={error}
          onChange={setDraft}
          onSave={(done) => void save(done)}
          onCancel={() => setDraft(null)}
        />
      ) : (
        <>
          <p className="panel-note">
            Auto-categorize clips by type or source app. Toggle built-ins or create your own.
          </p>
          <ul className="panel-list">{collections.filter(({ isSystem }) => isSystem).map(row)}</ul>
          {own.length > 0 && (
            <>
              <h3 className="panel-subhead">Custom</h3>
              <ul className="panel-list">{own.map(row)}</ul>
            </>
          )}
        </>
      )}
    </section>
  )
}
