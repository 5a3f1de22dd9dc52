import type { Media, SchemeHandler } from '../media.ts'
import type { HelperProcess } from './helper-process.ts'
import type { LinuxWindows } from './linux-windows.ts'

const noHandler: SchemeHandler = async () => ({ status: 404 })

export class LinuxMedia implements Media {
  readonly schemes: string[] = []
  #handler = noHandler
  #choosePath: Parameters<Media['handleDownloads']>[0] = async () => undefined

  constructor(helper: HelperProcess, windows: LinuxWindows) {
    helper.serve({
      'media.request': async (request) => {
        const { status, headers = {}, body } = await this.#handler(request)
        return { status, headers, ...body }
      },
      'media.download': async (name, window) => (await this.#choosePath(name, windows.find(window))) ?? null,
    })
  }

  registerScheme(scheme: string): void {
    this.schemes.push(scheme)
  }

  handleScheme(handler: SchemeHandler): void {
    this.#handler = handler
  }

  handleDownloads(choosePath: Parameters<Media['handleDownloads']>[0]): void {
    this.#choosePath = choosePath
  }
}
