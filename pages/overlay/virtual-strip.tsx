import {
  useCallback,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type CSSProperties,
  type ReactNode,
  type Ref,
} from 'react'

export interface VirtualStripHandle {
  /** Brings a cell to the middle of the strip. */
  scrollToCell: (index: number) => void
}

interface VirtualStripProps<Item> {
  items: readonly Item[]
  keyOf: (item: Item) => string
  horizontal: boolean
  /** Length of every cell along the strip, in px. */
  cellSize: number
  /** Free room at both ends, in px. */
  inset: number
  /** How far beyond each edge cells are built, in px. */
  overscan: number
  /** Cells known to lie before the first item, whose room is kept so that nothing moves when they come or go. */
  cellsBefore: number
  renderCell: (item: Item, index: number) => ReactNode
  /** Called when cells are built up to that end. */
  onStartReached: () => void
  onEndReached: () => void
  /** Stands behind the last cell. */
  footer?: ReactNode
  footerSize: number
  label: string
  ref?: Ref<VirtualStripHandle>
}

const sideOf = (horizontal: boolean) => (horizontal ? 'scrollLeft' : 'scrollTop')
const lengthOf = (element: HTMLElement, horizontal: boolean) =>
  horizontal ? element.clientWidth : element.clientHeight

/**
 * A row or column of cells of one size, of which only those near the view exist. Since all cells have the same size,
 * places are plain arithmetic: pages that come or go in front change no scroll position, and nothing is measured.
 */
export function VirtualStrip<Item>(props: VirtualStripProps<Item>) {
  const { items, keyOf, horizontal, cellSize, inset, overscan, cellsBefore, renderCell, footer, footerSize } = props
  const { onStartReached, onEndReached, label, ref } = props
  const scroller = useRef<HTMLDivElement>(null)
  const [range, setRange] = useState({ from: 0, to: Math.ceil((window.innerWidth + overscan) / cellSize) })
  /** The first cell in view and its distance from the edge, as drawn last. */
  const anchor = useRef<{ key: string; place: number } | null>(null)
  const first = inset + cellsBefore * cellSize

  const follow = useCallback(() => {
    const element = scroller.current
    if (!element) return
    const side = sideOf(horizontal)
    // Nobody scrolls into the room of cells that are still on their way.
    if (cellsBefore > 0 && element[side] < first - inset) element[side] = first - inset
    const offset = element[side] - first
    const length = lengthOf(element, horizontal)
    const from = Math.max(0, Math.floor((offset - overscan) / cellSize))
    const to = Math.min(items.length, Math.ceil((offset + length + overscan) / cellSize))
    setRange((range) => (range.from === from && range.to === to ? range : { from, to }))
    const visible = items[Math.max(0, Math.floor(offset / cellSize))]
    anchor.current = visible && element[side] > 0 ? { key: keyOf(visible), place: element[side] } : null
    if (from === 0) onStartReached()
    if (to === items.length) onEndReached()
  }, [items, keyOf, horizontal, cellSize, inset, overscan, cellsBefore, first, onStartReached, onEndReached])

  const drawn = useRef({ items, first, cellSize })
  useLayoutEffect(() => {
    const before = drawn.current
    drawn.current = { items, first, cellSize }
    const element = scroller.current
    const held = anchor.current
    // Keeps what the user looks at where it is when clips come or go before it.
    if (element && held && before.cellSize === cellSize && before !== drawn.current) {
      const was = before.items.findIndex((item) => keyOf(item) === held.key)
      const is = items.findIndex((item) => keyOf(item) === held.key)
      const moved = first + is * cellSize - (before.first + was * cellSize)
      if (was >= 0 && is >= 0 && moved !== 0) element[sideOf(horizontal)] += moved
    }
    follow()
  }, [items, keyOf, first, cellSize, horizontal, follow])

  useLayoutEffect(() => {
    const element = scroller.current
    if (!element) return
    const observer = new ResizeObserver(follow)
    observer.observe(element)
    return () => observer.disconnect()
  }, [follow])

  useImperativeHandle(
    ref,
    () => ({
      scrollToCell(index) {
        const element = scroller.current
        if (!element) return
        // The window may still grow to its size: the very first cell belongs at the edge whatever the length is now.
        const isStart = index === 0 && cellsBefore === 0
        const middle = isStart ? 0 : first + (index + 0.5) * cellSize - lengthOf(element, horizontal) / 2
        const still = matchMedia('(prefers-reduced-motion: reduce)').matches
        element.scrollTo({ [horizontal ? 'left' : 'top']: middle, behavior: still ? 'instant' : 'smooth' })
      },
    }),
    [first, cellSize, cellsBefore, horizontal],
  )

  const length = first + items.length * cellSize + (footer ? footerSize : 0) + inset
  const [start, size] = horizontal ? (['left', 'width'] as const) : (['top', 'height'] as const)
  const placed = (place: number, extent: number): CSSProperties => ({ [start]: place, [size]: extent })
  return (
    <div
      ref={scroller}
      data-scroller=""
      className={`strip ${horizontal ? 'strip-horizontal' : 'strip-vertical'}`}
      onScroll={follow}
    >
      <div className="strip-track" role="list" aria-label={label} style={{ [size]: length }}>
        {items.slice(range.from, range.to).map((item, place) => {
          const index = range.from + place
          return (
            <div
              key={keyOf(item)}
              role="listitem"
              className="strip-cell"
              style={placed(first + index * cellSize, cellSize)}
            >
              {renderCell(item, index)}
            </div>
          )
        })}
        {footer && (
          <div className="strip-cell" style={placed(first + items.length * cellSize, footerSize)}>
            {footer}
          </div>
        )}
      </div>
    </div>
  )
}
