import { AsyncLocalStorage } from 'node:async_hooks'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removeFolder } from './remove-folder.ts'

/** Which device's data folder the running code works in: several devices live in one process. */
const configHome = new AsyncLocalStorage<string>()
const { env } = process
process.env = new Proxy(env, {
  get: (target, key) => (key === 'XDG_CONFIG_HOME' && configHome.getStore()) || target[key as string],
})

/** The home of the device that the running code belongs to; undefined outside of all devices. */
export const currentHome = () => configHome.getStore()

const newHome = () => mkdtempSync(join(tmpdir(), 'vellumate-device-'))

/** The data folder of one device of several; with the home of an earlier one, for that device's next run. */
export function deviceFolder(home = newHome()) {
  return {
    home,
    folder: join(home, 'Vellumate'),
    /** Runs code on this device, and all that it sets off. */
    on: <Answer>(run: () => Answer): Answer => configHome.run(home, run),
    remove: () => removeFolder(home),
  }
}

export type DeviceFolder = ReturnType<typeof deviceFolder>
