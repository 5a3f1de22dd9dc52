import { useEffect, useRef, useState, type ReactNode } from 'react'
import { isForeverRetentionDays } from '../../../packages/shared/retention.ts'
import type { CaptionProgress, PasteQueueState } from '../../../packages/shared/vellumate-api.ts'
import { core } from '../../bridge/vellumate.ts'
import { isSidebar, useAppStore } from '../../store/app-store.ts'
import { useFileProgressStore } from '../../store/progress-stores.ts'
import { IconButton } from '../../ui/button.tsx'
import { ArrowDownIcon, ArrowUpIcon, CheckIcon, ClipboardIcon, QueueIcon, UndoIcon } from '../../ui/icons.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import { isUnfiltered, isViewShown } from '../clips/shelf-view.ts'
import { PasteQueuePanel } from './paste-queue-panel.tsx'
import { FINISHED_MS, summariseTransfers } from './transfer-summary.ts'
import './footer.css'

/** One kind of work under way. The sidebar has room for the figure only, and tells the rest in a tooltip. */
function Pill({ words, figure, children }: { words: string; figure: string; children: ReactNode }) {
  const isShort = useAppStore(isSidebar)
  return (
    <div className="footer-pill" data-tooltip={isShort ? words + figure : undefined}>
      {children}
      <div>
        <span className="footer-words">{words}</span>
        {figure}
      </div>
    </div>
  )
}

/** Images that the AI is describing. */
export function CaptioningIndicator() {
  const [progress, setProgress] = useState<CaptionProgress | null>(null)
  useEffect(() => core().ai.onCaptionProgress(setProgress), [])
  if (progress?.state !== 'running') return null
  const { done, total } = progress
  const percent = total === 0 ? 0 : Math.min(100, Math.round((done * 100) / total))
  return (
    <Pill words={`Captioning ${done}/${total} images · `} figure={`${percent}%`}>
      <Spinner size={11} />
    </Pill>
  )
}

/** File clips on their way between the devices. */
export function FileTransferIndicator() {
  const byId = useFileProgressStore((state) => state.byId)
  const [now, setNow] = useState(Date.now)
  const summary = summariseTransfers(Object.values(byId), now)
  const isDone = summary?.phase === 'done'
  useEffect(() => {
    if (!isDone) return
    const timer = setTimeout(() => setNow(Date.now()), FINISHED_MS)
    return () => clearTimeout(timer)
  }, [isDone, byId, now])

  if (!summary) return null
  const { files } = summary
  if (summary.phase === 'done') {
    return (
      <Pill words="" figure={`${files} ${files === 1 ? 'file' : 'files'} transferred`}>
        <CheckIcon size={12} />
      </Pill>
    )
  }
  const { phase, percent } = summary
  const Arrow = phase === 'upload' ? ArrowUpIcon : ArrowDownIcon
  const verb = phase === 'upload' ? 'Uploading' : 'Downloading'
  return (
    <Pill words={`${verb}${files > 1 ? ` ${files} files` : ''} · `} figure={`${percent}%`}>
      <Arrow size={12} />
      <span className="footer-progress" style={{ width: `${percent}%` }} />
    </Pill>
  )
}

/** The clips that wait to be pasted one by one. */
export function PasteQueueIndicator() {
  const [queue, setQueue] = useState<PasteQueueState | null>(null)
  const [isPanelOpen, setPanelOpen] = useState(false)
  const [busy, setBusy] = useState(false)
  const label = useRef<HTMLButtonElement>(null)

  useEffect(() => {
    let isNews = false
    const unsubscribe = core().queue.onUpdated((state) => {
      isNews = true
      setQueue(state)
    })
    core()
      .queue.get()
      .then(
        (state) => isNews || setQueue(state),
        () => {},
      )
    return unsubscribe
  }, [])

  if (!queue || (queue.total === 0 && queue.ids.length === 0)) return null

  async function run(request: Promise<unknown>) {
    setBusy(true)
    await request.catch((error) => console.warn('[queue] a paste failed', error))
    setBusy(false)
  }

  return (
    <div className="footer-pill footer-queue" role="group" aria-label="Paste queue">
      <QueueIcon size={13} />
      <button
        ref={label}
        type="button"
        data-tooltip="Show queue"
        aria-expanded={isPanelOpen}
        onClick={() => setPanelOpen(!isPanelOpen)}
      >
        {`${queue.position} of ${queue.total}`}
      </button>
      <button
        type="button"
        className="footer-queue-next"
        aria-label="Paste next"
        disabled={busy || queue.ids.length === 0}
        onClick={() => void run(core().queue.pasteNext())}
      >
        <ClipboardIcon size={12} />
        <span>Paste next</span>
      </button>
      {queue.canUndo && (
        <IconButton
          icon={UndoIcon}
          size="sm"
          label="Undo last paste"
          disabled={busy}
          onClick={() => void run(core().queue.undo())}
        />
      )}
      <button
        type="button"
        data-tooltip="Clear queue"
        onClick={() => {
          setPanelOpen(false)
          void core().queue.clear()
        }}
      >
        Clear
      </button>
      <PasteQueuePanel state={queue} open={isPanelOpen} opener={label} onClose={() => setPanelOpen(false)} />
    </div>
  )
}

/** How much the user has gathered, or how to get about while that is nothing. */
export function UsageStat() {
  const isVertical = useAppStore(isSidebar)
  const [counted, setCounted] = useState<number | null>(null)
  const loaded = useAppStore((state) => state.items.length)
  const isShelfEmpty = useAppStore((state) => isUnfiltered(state) && isViewShown(state) && state.items.length === 0)
  const isKept = useAppStore(({ settings }) => isForeverRetentionDays(settings?.historyRetentionDays ?? 0))
  const isDescribed = useAppStore(({ settings }) => settings?.aiEnabled && settings.aiImageCaptions)
  // Lives only while the overlay is shown, so this is once a showing.
  useEffect(() => {
    core()
      .data.stats()
      .then(
        ({ totalItems }) => setCounted(totalItems),
        () => setCounted(0),
      )
  }, [])
  if (counted === null) return null
  // What was copied since then stands on the shelf: a first user must not read less than there is to see.
  const total = Math.max(counted, loaded)
  // The core also counts what lies in Recently Deleted.
  if (total === 0 || isShelfEmpty) {
    const arrows = isVertical ? '↑ ↓' : '← →'
    return <p className="footer-line">{arrows} Navigate · Click Copy · Enter Paste · Trigger+Enter Snippet</p>
  }
  return (
    <p className="footer-line" data-tooltip="Ctrl+D duplicate · Ctrl+P pin · Ctrl+S favorite · Del delete">
      {total.toLocaleString()} {total === 1 ? 'clip' : 'clips'}
      {isKept && ' all-time'} · searchable{isKept && ' forever'}
      {isDescribed && ', even photos by description'}
    </p>
  )
}
