import { useCallback, useEffect, useRef, useState } from 'react'
import type { RecentlyDeletedItem } from '../../../packages/shared/search-filters.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { Button, IconButton } from '../../ui/button.tsx'
import { RefreshIcon, TrashIcon, UndoIcon } from '../../ui/icons.tsx'
import { useConfirm } from '../dialogs/confirm.tsx'
import { counted } from '../model/row-texts.ts'
import './panels.css'

const DAY_MS = 86_400_000
const KEPT_DAYS = 30
/** The account's bin lists no more: there can be others behind them. */
const LIST_LIMIT = 300
/** After a cleared history the bin is long: the rest comes when the user scrolls there. */
const PAGE = 300

export function deletedAgo(deletedAt: number, now = Date.now()): string {
  const minutes = Math.floor((now - deletedAt) / 60_000)
  if (minutes < 1) return 'just now'
  if (minutes < 60) return `${minutes} min ago`
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return `${hours} h ago`
  const days = Math.floor(hours / 24)
  return days === 1 ? 'yesterday' : `${days} days ago`
}

export const purgeDaysLeft = (deletedAt: number, now = Date.now()) =>
  Math.max(0, Math.ceil(KEPT_DAYS - (now - deletedAt) / DAY_MS))

const ALL = 'all'

export function RecentlyDeletedPanel() {
  const confirm = useConfirm()
  const [items, setItems] = useState<RecentlyDeletedItem[] | null>(null)
  /** All that the bin holds, of which `items` are the newest. */
  const [count, setCount] = useState(0)
  const [error, setError] = useState<string | null>(null)
  const [notice, setNotice] = useState<string | null>(null)
  /** What is being done to one clip, by its id, or to all. */
  const [busy, setBusy] = useState<{ what: 'restore' | 'erase'; id: string } | null>(null)

  const load = useCallback(
    (limit = PAGE) =>
      core()
        .trash.list(limit)
        .catch((reason: unknown) => ({ ok: false, items: [], count: 0, error: errorText(reason, '') }))
        .then((answer) => {
          setItems(answer.items)
          setCount(answer.count ?? answer.items.length)
          setError(answer.ok ? null : answer.error || 'Could not load Recently deleted.')
        }),
    [],
  )
  useEffect(() => void load(), [load])

  const end = useRef<HTMLDivElement>(null)
  const loaded = items?.length ?? 0
  useEffect(() => {
    if (!end.current || loaded >= count) return
    const observer = new IntersectionObserver((entries) => {
      if (entries.some((entry) => entry.isIntersecting)) void load(loaded + PAGE)
    })
    observer.observe(end.current)
    return () => observer.disconnect()
  }, [load, loaded, count])

  /** Returns the core's result, or null when it failed: the panel then says why. */
  async function act<Result>(
    what: 'restore' | 'erase',
    id: string,
    request: () => Promise<IpcResult<Result>>,
    fallback: string,
  ) {
    setBusy({ what, id })
    setError(null)
    setNotice(null)
    try {
      const answer = await request()
      if (answer.ok) return answer
      setError(answer.error || fallback)
    } catch (reason) {
      setError(errorText(reason, fallback))
    } finally {
      setBusy(null)
    }
    return null
  }

  function leave(id: string) {
    setItems((all) => all && all.filter((item) => item.id !== id))
    setCount((before) => before - 1)
  }

  async function restore({ id }: RecentlyDeletedItem) {
    if (!(await act('restore', id, () => core().trash.restore(id), 'Could not restore this clip.'))) return
    leave(id)
    setNotice('Restored to your history.')
  }

  async function erase({ id }: RecentlyDeletedItem) {
    const copy = {
      title: 'Delete this clip forever?',
      body: "It is erased from Recently deleted on all your devices. This can't be undone.",
      confirmLabel: 'Delete forever',
    }
    if (!(await confirm({ copy, destructive: true }))) return
    if (await act('erase', id, () => core().trash.purge(id), 'Could not delete this clip.')) leave(id)
  }

  async function restoreAll() {
    const answer = await act('restore', ALL, () => core().trash.restoreAll(), 'Could not restore your clips.')
    if (!answer) return
    const { restored = 0, failed = 0 } = answer
    await load()
    const refused = failed > 0 ? ` ${failed.toLocaleString()} couldn't be restored.` : ''
    setNotice(`Restored ${counted(restored, 'clip')} to your history.${refused}`)
  }

  async function eraseAll() {
    const isAll = count >= LIST_LIMIT
    const amount = isAll ? 'Every clip in Recently deleted' : counted(count, 'clip')
    const copy = {
      title: 'Empty Recently deleted?',
      body: `${amount} will be erased for good from all your devices. This can't be undone.`,
      confirmLabel: isAll ? 'Erase everything' : `Erase ${amount}`,
      typeToConfirm: 'ERASE',
    }
    if (!(await confirm({ copy, destructive: true }))) return
    if (await act('erase', ALL, () => core().trash.purgeAll(), 'Could not empty Recently deleted.')) {
      setItems([])
      setCount(0)
    }
  }

  const isOff = busy !== null || !items?.length
  let summary = 'Loading…'
  if (items) summary = count > 0 ? counted(count, 'clip') : 'Nothing here.'
  return (
    <>
      <div className="panel-bar">
        <span role="status">{summary}</span>
        <Button size="sm" variant="ghost" icon={RefreshIcon} onClick={() => void load()}>
          Refresh
        </Button>
        <Button size="sm" variant="outline" icon={UndoIcon} disabled={isOff} onClick={() => void restoreAll()}>
          {busy?.what === 'restore' && busy.id === ALL ? 'Restoring…' : 'Restore all'}
        </Button>
        <Button
          size="sm"
          variant="outline"
          className="row-button-destructive"
          icon={TrashIcon}
          disabled={isOff}
          onClick={() => void eraseAll()}
        >
          Empty…
        </Button>
      </div>
      {error && (
        <p className="panel-message text-danger" role="alert">
          {error}
        </p>
      )}
      {notice && (
        <p className="panel-message text-good" role="status">
          {notice}
        </p>
      )}
      {items?.length === 0 && (
        <p className="panel-hollow">
          Clips you delete, and clips moved here by Clear history, stay for 30 days before they are erased.
        </p>
      )}
      {items && items.length > 0 && (
        <ul className="settings-card panel-list" aria-label="Recently deleted clips">
          {items.map((item) => {
            const { id, type, title, preview, deletedAt, sensitive } = item
            const label = sensitive ? 'Hidden sensitive content' : title || preview || type
            return (
              <li key={id} className="panel-row">
                <div className="panel-words">
                  <strong>{label}</strong>
                  <span>
                    {type} · deleted {deletedAgo(deletedAt)} · erased in {counted(purgeDaysLeft(deletedAt), 'day')}
                  </span>
                </div>
                <Button
                  size="sm"
                  variant="ghost"
                  icon={UndoIcon}
                  aria-label={`Restore ${label}`}
                  disabled={busy !== null}
                  onClick={() => void restore(item)}
                >
                  Restore
                </Button>
                <IconButton
                  icon={TrashIcon}
                  label={`Delete ${label} forever`}
                  data-tooltip="Delete forever"
                  className="icon-button-danger"
                  disabled={busy !== null}
                  onClick={() => void erase(item)}
                />
              </li>
            )
          })}
        </ul>
      )}
      <div ref={end} />
    </>
  )
}
