import { useEffect, useState } from 'react'
import { core, errorText } from '../../bridge/vellumate.ts'
import { QrCode, QrTile } from '../../ui/qr-code.tsx'

type Pairing = { link: string } | { problem: string } | null

async function askForLink(): Promise<Pairing> {
  try {
    const answer = await core().account.mobileSignInToken()
    if (!answer.ok || !answer.token)
      return { problem: (!answer.ok && answer.error) || 'Could not create a sign-in token.' }
    return { link: `vellumate://pair?token=${encodeURIComponent(answer.token)}` }
  } catch (error) {
    return { problem: errorText(error, 'Pairing unavailable right now.') }
  }
}

/** Signs the user's phone in, once: each showing has a code of its own. */
export function PairingCode({ size }: { size: number }) {
  const [pairing, setPairing] = useState<Pairing>(null)
  useEffect(() => {
    let isGone = false
    void askForLink().then((answer) => void (isGone || setPairing(answer)))
    return () => {
      isGone = true
    }
  }, [])
  if (!pairing) return <QrTile size={size} />
  if ('link' in pairing) return <QrCode text={pairing.link} size={size} label="Pairing QR code" />
  return (
    <p className="pairing-problem" role="alert" style={{ maxWidth: size + 12 }}>
      {`${pairing.problem} Make sure you're signed in, then go back and try again.`}
    </p>
  )
}
