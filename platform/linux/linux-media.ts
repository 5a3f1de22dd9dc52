import { basename, join } from 'node:path'
import type { Dialogs } from '../dialogs.ts'
import { appFolders } from '../folders.ts'
import type { Media, SchemeHandler } from '../media.ts'
import type { HelperProcess } from './helper-process.ts'
import type { LinuxWindows } from './linux-windows.ts'

const noHandler: SchemeHandler = async () => ({ status: 404 })

export class LinuxMedia implements Media {
  readonly schemes: string[] = []
  #handler = noHandler

  constructor(helper: HelperProcess, windows: LinuxWindows, dialogs: Dialogs) {
    helper.serve({
      'media.request': async (request) => {
        const { status, headers = {}, body } = await this.#handler(request)
        return { status, headers, ...body }
      },
      'media.download': async (name, window) => {
        const defaultPath = join(appFolders().downloads, basename(name))
        return (await dialogs.saveFile({ title: 'Save File', defaultPath }, windows.find(window))) ?? null
      },
    })
  }

  registerScheme(scheme: string): void {
    this.schemes.push(scheme)
  }

  handleScheme(handler: SchemeHandler): void {
    this.#handler = handler
  }
}
