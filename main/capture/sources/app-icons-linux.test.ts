import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { findLinuxDesktopIcon, parseDesktopEntry } from './app-icons-linux.ts'

const folder = mkdtempSync(join(tmpdir(), 'vellumate-desktop-icons-'))

function write(path: string, content: string): string {
  const file = join(folder, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, content)
  return file
}
const entry = (name: string, ...lines: string[]) =>
  write(`applications/${name}.desktop`, ['[Desktop Entry]', ...lines].join('\n'))

beforeAll(() => {
  vi.stubEnv('HOME', folder)
  vi.stubEnv('XDG_DATA_HOME', folder)
  vi.stubEnv('XDG_DATA_DIRS', join(folder, 'system'))
})
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

it('reads the plain facts of an entry', () => {
  const text =
    '[Other]\nIcon=other\r\n[Desktop Entry]\r\n# Icon=no\nName[de]=Nein\n Icon = first\nIcon=a=b\n=x\n[Action]\nIcon=late'
  expect(Object.fromEntries(parseDesktopEntry(text))).toEqual({ Icon: 'a=b' })
})

it('finds an application by file, program, window class or name', async () => {
  write('icons/hicolor/48x48/apps/editor.png', 'small')
  write('system/icons/hicolor/128x128/apps/editor.svg', 'large')
  entry('org.example.Editor', 'Icon=editor', 'Exec="/opt/bin/Edit-It" %U', 'Name=My Editor', 'StartupWMClass=edit')
  const icon = { data: Buffer.from('small'), mime: 'image/png' }
  for (const name of ['editor', 'ORG.example.editor', 'my editor', 'Edit', 'edit-it'])
    expect(await findLinuxDesktopIcon(name, ''), name).toEqual(icon)
  expect(await findLinuxDesktopIcon('', '/elsewhere/edit-it')).toEqual(icon)
  expect(await findLinuxDesktopIcon('edito', '')).toBeNull()
  expect(await findLinuxDesktopIcon(' ', '')).toBeNull()
})

it('takes only icon files of a sensible size', async () => {
  entry('painter', `Icon=${write('painter.xpm', 'old')}`)
  expect(await findLinuxDesktopIcon('painter', '')).toBeNull()
  truncateSync(write('icons/hicolor/256x256/apps/viewer.png', ''), 1024 * 1024 + 1)
  write('icons/hicolor/scalable/apps/viewer.svg', '<svg/>')
  entry('viewer', 'Icon=viewer')
  expect(await findLinuxDesktopIcon('viewer', '')).toEqual({ data: Buffer.from('<svg/>'), mime: 'image/svg+xml' })
})
