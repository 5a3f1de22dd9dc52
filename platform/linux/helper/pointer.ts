import Gdk from 'gi://Gdk?version=3.0'

/** Where the pointer is, with a mask of the buttons and modifiers held. */
export function pointerState(): { x: number; y: number; mask: number } {
  const root = Gdk.get_default_root_window()
  const pointer = Gdk.Display.get_default()!.get_default_seat()!.get_pointer()!
  const [, x, y, mask] = root.get_device_position(pointer)
  return { x, y, mask: mask ?? 0 }
}
