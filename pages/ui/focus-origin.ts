/** Tab and Shift+Tab. WebKit on Linux has no name for the second one, only its place on the keyboard. */
export const isTabPress = ({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>) => key === 'Tab' || code === 'Tab'

let byPointer = false

/**
 * Whether the focus came by a press of the pointer. After a click on a tab or a filter, keys are meant for the
 * selected clip; a control reached with Tab keeps the keys that work it. (`:focus-visible` changes with the key itself.)
 */
export const isFocusByPointer = () => byPointer

export function followFocusOrigin(): () => void {
  const onPointerDown = () => {
    byPointer = true
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (isTabPress(event)) byPointer = false
  }
  window.addEventListener('pointerdown', onPointerDown, true)
  window.addEventListener('keydown', onKeyDown, true)
  return () => {
    window.removeEventListener('pointerdown', onPointerDown, true)
    window.removeEventListener('keydown', onKeyDown, true)
  }
}
