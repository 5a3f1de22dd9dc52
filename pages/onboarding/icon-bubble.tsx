import { classNames } from '../ui/class-names.ts'
import type { Icon } from '../ui/icons.tsx'
import './icon-bubble.css'

/** The sign of a step, on a tile in the accent colour. */
export const IconBubble = ({ icon: Glyph, small = false }: { icon: Icon; small?: boolean }) => (
  <span className={classNames('icon-bubble', small && 'icon-bubble-small')}>
    <Glyph size={small ? 19 : 26} />
  </span>
)
