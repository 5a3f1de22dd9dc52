/**
 * A copied clip closes the shelf: at once, the second press of a double click would land in the program behind. So a click
 * waits this long for it, or for a key or a menu that does something else with the clip.
 */
const WAIT_MS = 260

let timer: ReturnType<typeof setTimeout> | undefined

export const cancelCopy = () => clearTimeout(timer)

export function copySoon(copy: () => void) {
  cancelCopy()
  timer = setTimeout(copy, WAIT_MS)
}
