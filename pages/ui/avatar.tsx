import { useState } from 'react'
import './avatar.css'

interface AvatarProps {
  photoURL: string | null | undefined
  name: string | null | undefined
  email: string | null | undefined
  size?: number
}

/** The account's picture, or its initial where there is none or it cannot be had. */
export function Avatar({ photoURL, name, email, size = 20 }: AvatarProps) {
  const [broken, setBroken] = useState<string | null>(null)
  if (photoURL && photoURL !== broken) {
    return (
      <img
        className="avatar"
        src={photoURL}
        alt={name || email || 'Account'}
        referrerPolicy="no-referrer"
        width={size}
        height={size}
        onError={() => setBroken(photoURL)}
      />
    )
  }
  const [initial = '?'] = (name || email || '').trim()
  return (
    <span
      className="avatar"
      aria-hidden="true"
      style={{ width: size, height: size, fontSize: Math.max(10, size * 0.45) }}
    >
      {initial.toUpperCase()}
    </span>
  )
}
