/** Tab and Shift+Tab. WebKit on Linux has no name for the second one, only its place on the keyboard. */
export const isTabPress = ({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>) => key === 'Tab' || code === 'Tab'

/** The event of every press. WebKit on Linux sends no `pointerdown` for the first one after a right click. */
export const PRESS = 'mousedown'

let byPointer = false

/**
 * Whether the focus came by a press of the pointer. After a click on a tab or a filter, keys are meant for the
 * selected clip; a control reached with Tab keeps the keys that work it. (`:focus-visible` changes with the key itself.)
 */
export const isFocusByPointer = () => byPointer

export function followFocusOrigin(): () => void {
  const onPress = () => {
    byPointer = true
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (isTabPress(event)) byPointer = false
  }
  window.addEventListener(PRESS, onPress, true)
  window.addEventListener('keydown', onKeyDown, true)
  return () => {
    window.removeEventListener(PRESS, onPress, true)
    window.removeEventListener('keydown', onKeyDown, true)
  }
}
