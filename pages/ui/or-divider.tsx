import './or-divider.css'

/** Between two ways to the same thing. */
export const OrDivider = () => (
  <div className="or-divider" aria-hidden="true">
    or
  </div>
)
