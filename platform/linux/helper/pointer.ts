import Gdk from 'gi://Gdk?version=3.0'

let workplace: Gdk.Rectangle | undefined

/** Takes the pointer for being on this display, whatever the system tells. */
export const pointAt = (display: Gdk.Rectangle | undefined): void => void (workplace = display)

/** Where the pointer is, with a mask of the buttons and modifiers held, as a display knows them. */
export function pointerState(screen = Gdk.Screen.get_default()!): { x: number; y: number; mask: number } {
  const pointer = screen.get_display().get_default_seat()!.get_pointer()!
  const [, x, y, mask] = screen.get_root_window()!.get_device_position(pointer)
  if (!workplace) return { x, y, mask: mask ?? 0 }
  return { x: workplace.x + workplace.width / 2, y: workplace.y + workplace.height / 2, mask: mask ?? 0 }
}
