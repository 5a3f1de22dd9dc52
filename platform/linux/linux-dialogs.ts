import type { Dialogs, MessageBox, Notice, OpenFile, PickFolder, SaveFile } from '../dialogs.ts'
import type { DesktopWindow } from '../windows.ts'
import type { HelperProcess } from './helper-process.ts'

const idOf = (window?: DesktopWindow) => window?.id ?? null

export class LinuxDialogs implements Dialogs {
  noticesSupported = false
  readonly #clicks = new Map<number, () => void>()
  #lastNotice = 0

  constructor(readonly helper: HelperProcess) {
    helper.serve({
      'dialogs.notices-supported': (supported) => void (this.noticesSupported = supported),
      'dialogs.notice-clicked': (id) => this.#clicks.get(id)?.(),
      'dialogs.notice-closed': (id) => void this.#clicks.delete(id),
    })
  }

  async errorBox(title: string, text: string): Promise<void> {
    const [message = '', ...detail] = text.split('\n\n')
    const box: MessageBox = { type: 'error', title, message, detail: detail.join('\n\n'), buttons: ['Close'] }
    await this.messageBox(box)
  }

  messageBox(box: MessageBox, window?: DesktopWindow): Promise<number> {
    return this.helper.ask('dialogs.message', box, idOf(window))
  }

  async saveFile(dialog: SaveFile, window?: DesktopWindow): Promise<string | undefined> {
    return (await this.helper.ask('dialogs.save', dialog, idOf(window))) ?? undefined
  }

  async openFile(dialog: OpenFile, window?: DesktopWindow): Promise<string | undefined> {
    return (await this.helper.ask('dialogs.open', dialog, idOf(window))) ?? undefined
  }

  async pickFolder(dialog: PickFolder, window?: DesktopWindow): Promise<string | undefined> {
    return (await this.helper.ask('dialogs.folder', dialog, idOf(window))) ?? undefined
  }

  async notify({ title, body, onClick }: Notice): Promise<void> {
    const id = ++this.#lastNotice
    if (onClick) this.#clicks.set(id, onClick)
    await this.#try('dialogs.notify', this.helper.ask('dialogs.notify', id, title, body))
  }

  async openExternal(url: string): Promise<void> {
    try {
      await this.helper.ask('dialogs.openExternal', url)
    } catch (error) {
      const kind = new URL(url).protocol
      console.error(`[desktop] no ${kind} link opens: ${(error as Error).message}`)
      const body = `Your desktop has opened nothing for a “${kind}” link. Choose a program for such links in its settings.`
      if (this.noticesSupported) await this.notify({ title: 'Vellumate', body })
    }
  }

  async openPath(path: string): Promise<string> {
    try {
      await this.helper.ask('dialogs.openPath', path)
      return ''
    } catch (error) {
      return (error as Error).message
    }
  }

  async reveal(path: string): Promise<void> {
    await this.#try('dialogs.reveal', this.helper.ask('dialogs.reveal', path))
  }

  quickPreview(path: string): Promise<string> {
    return this.openPath(path)
  }

  async fileIcon(): Promise<undefined> {}

  async #try(name: string, work: Promise<void>): Promise<void> {
    await work.catch((error: Error) => console.error(`[desktop] ${name}: ${error.message}`))
  }
}
