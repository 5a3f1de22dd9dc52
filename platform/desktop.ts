import type { App } from './app.ts'
import type { Clipboard } from './clipboard.ts'
import type { Dialogs } from './dialogs.ts'
import type { Drag } from './drag.ts'
import type { Keyboard } from './keyboard.ts'
import type { LoginItem } from './login.ts'
import type { Media } from './media.ts'
import type { Menus } from './menus.ts'
import type { Screen } from './screen.ts'
import type { Secrets } from './secrets.ts'
import type { Shortcuts } from './shortcuts.ts'
import type { Updater } from './updater.ts'
import type { Windows } from './windows.ts'

/** All that the program asks of its operating system, beyond what Node does alike everywhere. */
export interface Desktop {
  readonly app: App
  readonly windows: Windows
  readonly screen: Screen
  readonly clipboard: Clipboard
  readonly shortcuts: Shortcuts
  readonly keyboard: Keyboard
  readonly menus: Menus
  readonly dialogs: Dialogs
  readonly drag: Drag
  readonly media: Media
  readonly secrets: Secrets
  readonly login: LoginItem
  readonly updater: Updater
}
