import type { DesktopWindow } from './windows.ts'

export interface MessageBox {
  type: 'info' | 'warning' | 'error' | 'question'
  title: string
  message: string
  detail?: string
  buttons: readonly string[]
  /** Index of the button that Enter presses. */
  default?: number
  /** Answered when the box is dismissed. */
  cancel?: number
}

export interface FileFilter {
  name: string
  /** Without dots. */
  extensions: readonly string[]
}

export interface SaveFile {
  title: string
  /** Folder and proposed name. */
  defaultPath?: string
  filters?: readonly FileFilter[]
}

export interface OpenFile {
  title: string
  /** A folder to start in. */
  defaultPath?: string
  filters?: readonly FileFilter[]
}

export interface PickFolder {
  title: string
  button?: string
  defaultPath?: string
  canCreate?: boolean
}

export interface Notice {
  title: string
  /** Plain text. */
  body: string
  onClick?: () => void
}

/** Dialogs belong to the window given and stay above it. They wait for the user as long as it takes. */
export interface Dialogs {
  /** Resolves when the box is closed. */
  errorBox(title: string, text: string): Promise<void>
  /** The index of the button pressed. */
  messageBox(box: MessageBox, window?: DesktopWindow): Promise<number>
  /** Undefined: the user cancelled. */
  saveFile(dialog: SaveFile, window?: DesktopWindow): Promise<string | undefined>
  openFile(dialog: OpenFile, window?: DesktopWindow): Promise<string | undefined>
  pickFolder(dialog: PickFolder, window?: DesktopWindow): Promise<string | undefined>
  readonly noticesSupported: boolean
  /** Never rejects: a notice that cannot be shown is logged. */
  notify(notice: Notice): Promise<void>
  /** Takes only what `safeExternalUrl` has returned. Never rejects: the user is told where nothing opens. */
  openExternal(url: string): Promise<void>
  /** Opens a file or folder with its application; the empty text, or why it could not. */
  openPath(path: string): Promise<string>
  /** Shows a file in the file manager. */
  reveal(path: string): Promise<void>
  /** The preview panel of macOS; elsewhere the same as `openPath`. */
  quickPreview(path: string, window?: DesktopWindow): Promise<string>
  /** Windows: the large icon of a file as PNG. */
  fileIcon(path: string): Promise<Uint8Array | undefined>
}
