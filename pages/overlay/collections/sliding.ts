import { useLayoutEffect, useRef, type RefObject } from 'react'

const SPRING = { stiffness: 550, damping: 38 }
const LENGTH_MS = 320
const STEPS = 24

/** The way left of a spring that was let go at 1, in steps of equal time. */
function springSteps({ stiffness, damping } = SPRING): number[] {
  const decay = damping / 2
  const turn = Math.sqrt(stiffness - decay ** 2)
  return Array.from({ length: STEPS + 1 }, (_, step) => {
    if (step === STEPS) return 0
    const seconds = (step / STEPS) * (LENGTH_MS / 1000)
    const swing = Math.cos(turn * seconds) + (decay / turn) * Math.sin(turn * seconds)
    return Math.exp(-decay * seconds) * swing
  })
}

const STEPS_LEFT = springSteps()

/** Lets the children of a row slide to their new places whenever their order changes, each known by its `data-slide`. */
export function useSlidingOrder(row: RefObject<HTMLElement | null>, order: string) {
  const places = useRef(new Map<string, number>())
  useLayoutEffect(() => {
    const before = places.current
    places.current = new Map()
    const still = matchMedia('(prefers-reduced-motion: reduce)').matches
    for (const child of row.current?.querySelectorAll<HTMLElement>('[data-slide]') ?? []) {
      const id = child.dataset.slide ?? ''
      const was = before.get(id)
      places.current.set(id, child.offsetLeft)
      if (was === undefined || was === child.offsetLeft || still) continue
      // A child that is still on its way goes on from where it is seen.
      const underWay = new DOMMatrix(getComputedStyle(child).transform).m41
      const distance = was + underWay - child.offsetLeft
      for (const animation of child.getAnimations()) {
        if (animation.id === 'slide') animation.cancel()
      }
      const frames = STEPS_LEFT.map((left) => ({ transform: `translateX(${distance * left}px)` }))
      child.animate(frames, { id: 'slide', duration: LENGTH_MS })
    }
  }, [row, order])
}
