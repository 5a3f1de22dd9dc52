import './spinner.css'

/** Something is under way. With a label it says so to everybody, without one it is decoration. */
export function Spinner({ size = 18, label }: { size?: number; label?: string }) {
  const style = { width: size, height: size }
  if (!label) return <span className="spinner" style={style} aria-hidden="true" />
  return <span className="spinner" style={style} role="status" aria-label={label} />
}
