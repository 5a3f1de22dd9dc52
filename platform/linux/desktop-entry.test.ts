import { readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { emptyDataFolder } from '../../test/data-folder.ts'
import { appFolders } from '../folders.ts'
import { LinuxLoginItem } from './desktop-entry.ts'

emptyDataFolder()

test.each(['Hidden=true', 'X-GNOME-Autostart-enabled=false'])(
  'an entry with %s does not start at log-in until it is turned on again',
  async (line) => {
    const item = new LinuxLoginItem()
    const file = join(dirname(appFolders().data), 'autostart/com.brennavik.vellumate.desktop')
    await item.setLoginItem(true, 'Vellumate')
    const entry = readFileSync(file, 'utf8')
    expect(await item.getLoginItem()).toBe(true)
    const [key = ''] = line.split('=')
    writeFileSync(file, `${entry.replace(new RegExp(`^${key}=.*\n`, 'm'), '')}${line}\n`)
    expect(await item.getLoginItem()).toBe(false)
    await item.setLoginItem(true, 'Vellumate')
    expect(await item.getLoginItem()).toBe(true)
  },
)
