import { useEffect, useRef, useState, type CSSProperties } from 'react'
import type { SettingRange } from '../../../packages/shared/settings-catalogue/setting-item.ts'
import type { RowControlProps } from '../model/row-renderer.ts'
import { useAppSettings, useModel } from '../model/settings-model.ts'
import './shelf-size.css'

const RANGE: SettingRange = { min: 50, max: 95, step: 5, unit: '%' }
/** The shelf moves when the size is stored: not at each press of an arrow key. */
const KEYS_REST_MS = 600

const within = (value: number, { min, max }: SettingRange) =>
  Number.isFinite(value) ? Math.min(Math.max(value, min), max) : min

/** The nearest step of the range. */
export function clampShelfSize(value: number, range: SettingRange): number {
  const step = range.step || 1
  return within(range.min + step * Math.round((value - range.min) / step), range)
}

export function ShelfSizeControl({ row, labelId, descId, disabled }: RowControlProps) {
  const { save } = useModel()
  const range = row.item.range ?? RANGE
  const stored = within(Number(useAppSettings().shelfSizePercent), range)
  /** Where the slider is while it is being moved. */
  const [moved, setMoved] = useState<number | null>(null)
  const rest = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(rest.current), [])

  const size = moved ?? stored
  const label = `${size}${range.unit}`
  function commit() {
    clearTimeout(rest.current)
    setMoved(null)
    if (size !== stored) void save(row.item.id, { shelfSizePercent: size })
  }

  return (
    <div className="size-slider">
      <input
        type="range"
        min={range.min}
        max={range.max}
        // Fine steps: a stored size between two steps shows where it is.
        step={1}
        value={size}
        disabled={disabled}
        aria-labelledby={labelId}
        aria-describedby={descId}
        aria-valuetext={label}
        style={{ '--filled': `${((size - range.min) / (range.max - range.min)) * 100}%` } as CSSProperties}
        onChange={({ target }) => setMoved(clampShelfSize(Number(target.value), range))}
        onKeyDown={(event) => {
          const steps = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 }[event.key]
          if (!steps) return
          event.preventDefault()
          setMoved(clampShelfSize(size + steps * range.step, range))
        }}
        onKeyUp={() => {
          clearTimeout(rest.current)
          rest.current = setTimeout(commit, KEYS_REST_MS)
        }}
        onPointerUp={commit}
        onBlur={commit}
      />
      <output>{label}</output>
    </div>
  )
}
