import type { EventSource } from './events.ts'
import type { Point } from './screen.ts'
import type { DesktopWindow } from './windows.ts'

export interface MenuAction {
  /** User text: shown as it is, without mnemonics. */
  label: string
  enabled?: boolean
  /** Shown beside the label, never registered. */
  accelerator?: string
  pick?: () => void
}

export interface Submenu {
  label: string
  enabled?: boolean
  submenu: readonly (MenuAction | 'separator')[]
}

/** Entries that do nothing when picked, such as headings, are made with `enabled: false`. */
export type MenuTemplate = readonly (MenuAction | Submenu | 'separator')[]

export interface Menus extends EventSource<{ 'tray-double-click': [] }> {
  /** An icon file that is missing gives an empty picture and a working tray. */
  createTray(iconPath: string): Promise<void>
  setTrayIcon(iconPath: string): Promise<void>
  setTrayTooltip(text: string): Promise<void>
  /** macOS: text beside the icon. */
  setTrayTitle(text: string): Promise<void>
  setTrayMenu(template: MenuTemplate): Promise<void>
  destroyTray(): Promise<void>
  /** False where the desktop has no place for the icon. */
  hasTray(): Promise<boolean>
  /**
   * Shows a menu at the pointer, or at a place in the window for who asked with the keyboard; resolves when it is shown,
   * not when it closes.
   */
  popup(template: MenuTemplate, window?: DesktopWindow, place?: Point): Promise<void>
}
