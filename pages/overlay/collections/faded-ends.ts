import { useEffect, type RefObject } from 'react'

/** Marks a scrolled row with `data-more-start` and `data-more-end` where something of it is out of sight. */
export function useFadedEnds(row: RefObject<HTMLElement | null>, content: string) {
  useEffect(() => {
    const element = row.current
    if (!element) return
    const mark = () => {
      const { scrollLeft, scrollWidth, clientWidth } = element
      element.toggleAttribute('data-more-start', scrollLeft > 1)
      element.toggleAttribute('data-more-end', scrollLeft < scrollWidth - clientWidth - 1)
    }
    mark()
    // Children that slide to new places stand out of the row until they are there.
    void Promise.allSettled(element.getAnimations({ subtree: true }).map(({ finished }) => finished)).then(mark)
    const observer = new ResizeObserver(mark)
    observer.observe(element)
    element.addEventListener('scroll', mark, { passive: true })
    return () => {
      observer.disconnect()
      element.removeEventListener('scroll', mark)
    }
  }, [row, content])
}
