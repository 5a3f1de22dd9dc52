import { useRef, useState } from 'react'
import { IconButton } from '../../ui/button.tsx'
import { KeyboardIcon } from '../../ui/icons.tsx'
import { Popover } from '../../ui/popover.tsx'
import { isMacPlatform, MOD_SIGN } from '../../ui/shortcut-labels.ts'
import './shortcut-legend.css'

const SHORTCUTS: readonly [keys: string, meaning: string][] = [
  ['← → / ↑ ↓', 'Navigate clips'],
  ['Enter', 'Paste selected'],
  ['Trigger + Enter', 'Expand a snippet'],
  ['Shift+Enter', 'Paste as plain text'],
  [`${MOD_SIGN}+C`, 'Copy selected'],
  [`${MOD_SIGN}+Shift+C`, 'Copy as plain text'],
  [`${MOD_SIGN}-click`, 'Multi-select'],
  ['⇧-click', 'Select range'],
  ['Ctrl+D', 'Duplicate clip'],
  ['Ctrl+P', 'Pin clip'],
  ['Ctrl+S', 'Favorite clip'],
  [isMacPlatform ? '⌦ / ⌘⌫' : 'Del', 'Delete clip'],
  [`${MOD_SIGN}+F`, 'Focus search'],
  ['Esc', 'Clear selection / close'],
]

export function ShortcutLegend() {
  const [open, setOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  return (
    <>
      <IconButton
        ref={button}
        icon={KeyboardIcon}
        size="sm"
        label="Keyboard shortcuts"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      />
      <Popover
        open={open}
        onClose={() => setOpen(false)}
        opener={button}
        align="end"
        role="dialog"
        aria-label="Keyboard shortcuts"
        className="shortcut-legend"
      >
        <h2>Keyboard shortcuts</h2>
        <dl>
          {SHORTCUTS.map(([keys, meaning]) => (
            <div key={meaning}>
              <dt>{meaning}</dt>
              <dd>
                <kbd>{keys}</kbd>
              </dd>
            </div>
          ))}
        </dl>
      </Popover>
    </>
  )
}
