import { useEffect, useRef, useState } from 'react'
import { core } from './bridge/vellumate.ts'
import { Button } from './ui/button.tsx'
import { LockIcon } from './ui/icons.tsx'
import { useRoute } from './ui/navigation.tsx'
import './locked-library.css'

const REASONS = {
  locked:
    'Their key is kept in your system’s keyring, and that is locked. Unlock it with its password, usually the one that you log in with.',
  missing:
    'Their key is kept in your system’s keyring, and none is running. Log in to the desktop that you used before, or start its keyring, such as GNOME Keyring or KWallet.',
}

/** All there is to see while the library's key cannot be read; the core closes the window once it can. */
export function LockedLibrary() {
  const { query } = useRoute()
  const [state, setState] = useState<keyof typeof REASONS>(query === '?missing' ? 'missing' : 'locked')
  const [isAsking, setAsking] = useState(false)
  const button = useRef<HTMLButtonElement>(null)

  // It loses the focus while it is busy.
  useEffect(() => {
    if (!isAsking) button.current?.focus()
  }, [isAsking])

  async function unlock() {
    setAsking(true)
    const next = await core()
      .startup.unlock()
      .finally(() => setAsking(false))
    if (next !== 'open') setState(next)
  }

  return (
    <main className="locked-library">
      <LockIcon size={30} />
      <h1>Your clips are locked</h1>
      <p>{REASONS[state]}</p>
      <Button ref={button} busy={isAsking} onClick={() => void unlock()}>
        {state === 'missing' ? 'Try again' : 'Unlock keyring'}
      </Button>
      <p className="locked-library-note">
        Nothing is lost, and nothing new is kept until then. To quit, close this window.
      </p>
    </main>
  )
}
