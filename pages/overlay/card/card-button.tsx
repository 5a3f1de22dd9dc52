import type { MouseEvent } from 'react'
import { classNames } from '../../ui/class-names.ts'
import { MapPinIcon, type Icon } from '../../ui/icons.tsx'
import { handleMap } from './card-actions.ts'

/** For what is pressed inside a card: the press neither selects nor copies nor pastes the card's clip. */
export const ownPress = (act?: () => void) => ({
  onClick: (event: MouseEvent) => {
    event.stopPropagation()
    act?.()
  },
  onDoubleClick: (event: MouseEvent) => event.stopPropagation(),
})

interface CardButtonProps {
  icon: Icon
  label: string
  tooltip: string
  onPress: () => void
  /** Shows the icon alone. */
  iconOnly?: boolean
}

export function CardButton({ icon: Glyph, label, tooltip, onPress, iconOnly = false }: CardButtonProps) {
  return (
    <button
      type="button"
      className={classNames('card-button', iconOnly && 'card-button-square')}
      aria-label={iconOnly ? label : undefined}
      data-tooltip={tooltip}
      {...ownPress(onPress)}
    >
      <Glyph size={13} />
      {!iconOnly && label}
    </button>
  )
}

export function MapButton({ address }: { address: string }) {
  return (
    <CardButton icon={MapPinIcon} label="Map" tooltip={`Open in Maps: ${address}`} onPress={() => handleMap(address)} />
  )
}
