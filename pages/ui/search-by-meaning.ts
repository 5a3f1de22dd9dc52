import { useEffect, useState } from 'react'
import { core } from '../bridge/vellumate.ts'

/** Whether clips are also found by what they mean, and not only by their words. */
export function useSearchByMeaning(): boolean {
  const [isReady, setReady] = useState(false)
  useEffect(() => {
    core()
      .ai.searchModel()
      .then(
        (state) => setReady(state === 'ready'),
        () => {},
      )
  }, [])
  return isReady
}
