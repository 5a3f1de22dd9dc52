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
  /** The cell itself if it is in sight, else the nearest one that is. */
  nearestInSight: (index: number) => number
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

const REST_MS = 140

const sideOf = (horizontal: boolean) => (horizontal ? 'scrollLeft' : 'scrollTop')

/**
 * A row or column of cells of one size, of which only those near the view exist. Since all cells have the same size,
 * places are plain arithmetic: pages that come or go in front change no scroll position, and nothing is measured.
 */
export function VirtualStrip<Item>(props: VirtualStripProps<Item>) {
  const { items, keyOf, horizontal, cellSize, inset, overscan, cellsBefore, renderCell, footer, footerSize } = props
  const { label, ref } = props
  const scroller = useRef<HTMLDivElement>(null)
  const [range, setRange] = useState({ from: 0, to: Math.ceil((window.innerWidth + overscan) / cellSize) })
  /** Where the strip stands, as measured last: to measure again would make the page lay out all cards at once. */
  const view = useRef({ place: 0, length: horizontal ? window.innerWidth : window.innerHeight })
  /** The first cell in view, while it is not the very first. */
  const anchor = useRef<string | null>(null)
  const first = inset + cellsBefore * cellSize
  const latest = useRef({ ...props, first })

  /** Builds the cells that belong to the present place, and asks for more at the ends. */
  const follow = useCallback(() => {
    const { items, keyOf, cellSize, overscan, first, onStartReached, onEndReached } = latest.current
    const { place, length } = view.current
    const offset = place - first
    const from = Math.max(0, Math.floor((offset - overscan) / cellSize))
    const to = Math.min(items.length, Math.ceil((offset + length + overscan) / cellSize))
    setRange((range) => (range.from === from && range.to === to ? range : { from, to }))
    const visible = items[Math.max(0, Math.floor(offset / cellSize))]
    anchor.current = visible && place > 0 ? keyOf(visible) : null
    if (from === 0) onStartReached()
    if (to === items.length) onEndReached()
  }, [])

  const measure = useCallback(() => {
    const element = scroller.current
    if (!element) return
    const { horizontal, cellsBefore, inset, first } = latest.current
    const side = sideOf(horizontal)
    // Nobody scrolls into the room of cells that are still on their way.
    if (cellsBefore > 0 && element[side] < first - inset) element[side] = first - inset
    view.current = { place: element[side], length: horizontal ? element.clientWidth : element.clientHeight }
    follow()
  }, [follow])

  /** Where the strip is being brought; null while it rests. */
  const goal = useRef<number | null>(null)
  const rest = useRef<ReturnType<typeof setTimeout>>(undefined)
  const onScroll = useCallback(() => {
    const element = scroller.current
    if (!element) return
    element.dataset.moving = ''
    clearTimeout(rest.current)
    rest.current = setTimeout(() => {
      delete element.dataset.moving
      goal.current = null
    }, REST_MS)
    measure()
  }, [measure])

  // Every drawing may bring other callbacks.
  const drawn = useRef({ items, first, cellSize, horizontal })
  useLayoutEffect(() => {
    latest.current = { ...props, first }
  })

  useLayoutEffect(() => {
    const before = drawn.current
    drawn.current = { items, first, cellSize, horizontal }
    const element = scroller.current
    const held = anchor.current
    if (before.horizontal !== horizontal) {
      measure()
      return
    }
    // Keeps what the user looks at where it is when clips come or go before it.
    if (element && held !== null && before.cellSize === cellSize) {
      const was = before.items.findIndex((item) => keyOf(item) === held)
      const is = items.findIndex((item) => keyOf(item) === held)
      const moved = first + is * cellSize - (before.first + was * cellSize)
      if (was >= 0 && is >= 0 && moved !== 0) {
        element[sideOf(horizontal)] += moved
        view.current.place = element[sideOf(horizontal)]
      }
    }
    follow()
  }, [items, keyOf, first, cellSize, horizontal, follow, measure])

  useLayoutEffect(() => {
    const element = scroller.current
    if (!element) return
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [measure])

  useImperativeHandle(
    ref,
    () => ({
      scrollToCell(index) {
        const { place, length } = view.current
        // The window may still grow to its size: the very first cell belongs at the edge whatever the length is now.
        const isStart = index === 0 && cellsBefore === 0
        const middle = isStart ? 0 : Math.max(0, first + (index + 0.5) * cellSize - length / 2)
        if (middle === (goal.current ?? place)) return
        goal.current = middle
        const still = matchMedia('(prefers-reduced-motion: reduce)').matches
        scroller.current?.scrollTo({ [horizontal ? 'left' : 'top']: middle, behavior: still ? 'instant' : 'smooth' })
      },
      nearestInSight(index) {
        const { place, length } = view.current
        const from = Math.ceil((place - first) / cellSize)
        const to = Math.floor((place + length - first) / cellSize) - 1
        return Math.max(from, Math.min(index, to))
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
      onScroll={onScroll}
    >
      <div
        className="strip-track"
        role="menu"
        aria-label={label}
        aria-orientation={horizontal ? 'horizontal' : 'vertical'}
        style={{ [size]: length }}
      >
        {items.slice(range.from, range.to).map((item, place) => {
          const index = range.from + place
          return (
            <div
              key={keyOf(item)}
              role="none"
              className="strip-cell"
              style={placed(first + index * cellSize, cellSize)}
            >
              {renderCell(item, index)}
            </div>
          )
        })}
        {footer && (
          <div role="none" className="strip-cell" style={placed(first + items.length * cellSize, footerSize)}>
            {footer}
          </div>
        )}
      </div>
    </div>
  )
}
