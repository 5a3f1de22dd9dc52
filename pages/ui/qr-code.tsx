import encodeQR, { type ErrorCorrection } from 'qr'
import { useMemo } from 'react'
import { Spinner } from './spinner.tsx'
import './qr-code.css'

interface QrCodeProps {
  text: string
  /** Side of the code in px, without the tile round it. */
  size: number
  /** The accessible name. */
  label: string
  /** Free modules round the code. */
  margin?: number
  errorCorrection?: ErrorCorrection
}

/** One path for all dark modules, each a square of one unit. */
function darkModules(text: string, margin: number, ecc: ErrorCorrection) {
  const rows = encodeQR(text, 'raw', { ecc, border: margin })
  const squares = rows.flatMap((row, y) => row.flatMap((isDark, x) => (isDark ? [`M${x} ${y}h1v1h-1z`] : [])))
  return { side: rows.length, path: squares.join('') }
}

/** A text as a QR code on a white tile, in any theme: cameras want dark on light. */
export function QrCode({ text, size, label, margin = 1, errorCorrection = 'medium' }: QrCodeProps) {
  const code = useMemo(() => {
    try {
      return darkModules(text, margin, errorCorrection)
    } catch (error) {
      console.warn('[qr] a code could not be drawn', (error as Error).message)
      return null
    }
  }, [text, margin, errorCorrection])
  if (!code) return <QrTile size={size} />
  return (
    <div className="qr-tile">
      <svg
        role="img"
        aria-label={label}
        width={size}
        height={size}
        viewBox={`0 0 ${code.side} ${code.side}`}
        shapeRendering="crispEdges"
      >
        <path d={code.path} fill="#0c0c0e" />
      </svg>
    </div>
  )
}

/** The tile while there is no code yet. */
export const QrTile = ({ size }: { size: number }) => (
  <div className="qr-tile" style={{ width: size + 24, height: size + 24 }}>
    <Spinner size={22} />
  </div>
)
