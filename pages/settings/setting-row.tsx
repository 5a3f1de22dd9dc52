import { useEffect, useId, useRef, useState, type RefObject } from 'react'
import type { ResolvedSetting } from '../../packages/shared/settings-catalogue/resolve-settings.ts'
import { classNames } from '../ui/class-names.ts'
import { CheckIcon, ChevronDownIcon, InfoIcon } from '../ui/icons.tsx'
import { Spinner } from '../ui/spinner.tsx'
import { rowDomId, type RowRenderer } from './model/row-renderer.ts'
import { SettingGlyph } from './setting-glyph.tsx'
import { useModel, type RowStatus } from './model/settings-model.ts'
import { useNav } from './model/settings-navigation.ts'
import './setting-row.css'

/** The block of folded rows opens for a row that is to be shown: the row then waits for it. */
const ADVANCED_BLOCK = '[data-advanced]'
const ADVANCED_OPENS_MS = 240

/** What can take the focus; of a group of choices, the one that Tab would reach. */
const FOCUSABLE = ':is(button, input, textarea, select):enabled:not([tabindex="-1"]), [tabindex="0"]'

const showWhole = (element: HTMLElement | null) => element?.scrollIntoView({ block: 'nearest' })

/** Brings the row to the middle of the pane and its control into focus, each time the window is sent to it. */
function useBroughtIntoView(row: RefObject<HTMLElement | null>, seq: number | undefined) {
  useEffect(() => {
    const element = row.current
    if (seq === undefined || !element) return
    const show = () => {
      const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
      element.scrollIntoView({ block: 'center', behavior: isCalm ? 'instant' : 'smooth' })
      const control = element.querySelector('.setting-control')
      const focusable = control?.querySelector<HTMLElement>(FOCUSABLE) ?? element.querySelector<HTMLElement>(FOCUSABLE)
      focusable?.focus({ preventScroll: true })
    }
    if (!element.closest(ADVANCED_BLOCK)) {
      show()
      return
    }
    const timer = setTimeout(show, ADVANCED_OPENS_MS)
    return () => clearTimeout(timer)
  }, [row, seq])
}

function RowStatusBadge({ status, done }: { status: RowStatus | undefined; done: string }) {
  const state = status?.state
  const label = (status?.state === 'saved' && status.word) || done
  return (
    <>
      {state === 'saved' && (
        <span className="setting-saved" aria-hidden="true">
          <CheckIcon size={13} /> {label}
        </span>
      )}
      {state === 'busy' && <Spinner size={13} />}
      <span className="visually-hidden" role="status">
        {state === 'saved' && label}
        {state === 'busy' && 'Working'}
      </span>
    </>
  )
}

function LearnMore({ text }: { text: string }) {
  const [isOpen, setOpen] = useState(false)
  const id = useId()
  return (
    <div className="learn-more">
      <button type="button" aria-expanded={isOpen} aria-controls={id} onClick={() => setOpen(!isOpen)}>
        Learn more <ChevronDownIcon size={12} />
      </button>
      <div id={id} className="learn-more-text" inert={!isOpen}>
        <p>{text}</p>
      </div>
    </div>
  )
}

/** The frame that all rows share: icon, words, marks and explanations round the row's own control. */
export function SettingRow({ row, renderer }: { row: ResolvedSetting; renderer: RowRenderer }) {
  const { item, title, subtitle, learnMore, disabled, disabledReason, signInPrompt } = row
  const { Control, Detail, layout = 'inline' } = renderer
  const status = useModel().status[item.id]
  const { highlight } = useNav()
  const shown = highlight?.item === item.id ? highlight.seq : undefined
  const element = useRef<HTMLDivElement>(null)
  useBroughtIntoView(element, shown)

  const id = rowDomId(item.id)
  const control = { row, labelId: `${id}-title`, descId: `${id}-desc`, disabled }
  return (
    <div
      ref={element}
      id={id}
      className={classNames('setting-row', `setting-row-${layout}`, item.destructive && 'setting-row-destructive')}
      data-item={item.id}
      data-highlighted={shown !== undefined || undefined}
      data-disabled={disabled || undefined}
      data-sign-in-prompt={signInPrompt || undefined}
    >
      {shown !== undefined && <span key={shown} className="setting-flash" />}
      <span className="setting-icon">
        <SettingGlyph name={item.icon} />
      </span>
      <div className="setting-words">
        <div className="setting-title">
          {/* Of a span in such a place WebKit on Linux tells screen readers nothing. */}
          <div id={control.labelId}>{title}</div>
          <RowStatusBadge status={status} done={item.appSettingsKeys?.length ? 'Saved' : 'Done'} />
        </div>
        <p id={control.descId}>{subtitle}</p>
        {disabled && disabledReason && (
          <p className="setting-reason">
            <InfoIcon size={13} /> {disabledReason}
          </p>
        )}
        {Detail && (
          <div className="setting-detail">
            <Detail {...control} />
          </div>
        )}
        {status?.state === 'error' && (
          <p ref={showWhole} className="setting-error" role="alert">
            {status.message}
          </p>
        )}
        {learnMore && <LearnMore text={learnMore} />}
      </div>
      <div className="setting-control">
        <Control {...control} />
      </div>
    </div>
  )
}
