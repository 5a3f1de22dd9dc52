import type { IconProps } from './icons.tsx'
import './google-icon.css'

/** Google's mark in its own colours, as its rules for sign-in buttons want it. */
export function GoogleIcon({ size = 16 }: IconProps) {
  return (
    <svg width={size} height={size} viewBox="0 0 24 24" aria-hidden="true" focusable="false" className="google-icon">
      <path
        fill="#4285F4"
        d="M22.5 12.26c0-.78-.07-1.53-.2-2.26H12v4.26h5.89a5.04 5.04 0 0 1-2.18 3.3v2.76h3.53c2.07-1.9 3.26-4.7 3.26-8.06z"
      />
      <path
        fill="#34A853"
        d="M12 23c2.95 0 5.43-.98 7.24-2.66l-3.53-2.76a6.6 6.6 0 0 1-9.86-3.48H2.2v2.84A11 11 0 0 0 12 23z"
      />
      <path fill="#FBBC05" d="M5.85 14.1a6.6 6.6 0 0 1 0-4.2V7.06H2.2a11 11 0 0 0 0 9.88z" />
      <path
        fill="#EA4335"
        d="M12 5.38c1.6 0 3.05.55 4.19 1.64l3.13-3.13A10.5 10.5 0 0 0 12 1 11 11 0 0 0 2.2 7.06L5.85 9.9A6.56 6.56 0 0 1 12 5.38z"
      />
    </svg>
  )
}
