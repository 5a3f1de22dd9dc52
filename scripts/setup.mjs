// Makes a fresh clone ready to run. Plain Node without packages: it runs before there are any.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))

/** What the program needs of a Linux desktop. */
const DESKTOP_PACKAGES = [
  'gjs',
  'gir1.2-gtk-3.0',
  'gir1.2-webkit2-4.1',
  'gir1.2-keybinder-3.0',
  'gir1.2-secret-1',
  'gir1.2-ayatanaappindicator3-0.1',
  'xdotool',
  'xclip',
  'xinput',
  'x11-utils',
  'ffmpeg',
  'sqlite3',
]
/** A display to run on where there is none, and what the tests drive it with. */
const VIRTUAL_DISPLAY_PACKAGES = ['xvfb', 'openbox', 'dbus']
const TEST_PACKAGES = [...VIRTUAL_DISPLAY_PACKAGES, 'chromium', 'fonts-dejavu-core']

/** Ends the run with one sentence that says what to do. */
export function fail(sentence) {
  console.error(sentence)
  process.exit(1)
}

function packagesInstalled() {
  const installedList = `${root}node_modules/.package-lock.json`
  if (!existsSync(installedList)) return false
  const wanted = JSON.parse(readFileSync(`${root}package-lock.json`, 'utf8')).packages
  const installed = JSON.parse(readFileSync(installedList, 'utf8')).packages
  return Object.entries(wanted).every(
    ([path, { version, optional }]) => !path || optional || installed[path]?.version === version,
  )
}

function installNpmPackages() {
  if (packagesInstalled()) return
  console.log('Installing the npm packages (a minute or two: the database engine is compiled here) …')
  const { status } = spawnSync('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
  })
  if (status !== 0)
    fail(
      'The npm packages could not be installed: check the connection and that python3, make and g++ are there, then try again.',
    )
}

function installSystemPackages(wanted) {
  if (process.platform !== 'linux') return
  const query = spawnSync('dpkg-query', ['-W', '-f=${db:Status-Status} ${Package}\n', ...wanted], { encoding: 'utf8' })
  if (query.error) {
    const there = spawnSync('gjs', ['--version']).status === 0
    if (!there) fail(`Install these (by the names of your system) and start again: ${wanted.join(' ')}`)
    return
  }
  const installed = new Set(query.stdout.split('\n').map((line) => line.replace(/^installed /, '')))
  const missing = wanted.filter((name) => !installed.has(name))
  if (missing.length === 0) return

  const isRoot = process.getuid?.() === 0
  console.log(`${isRoot ? 'Installing' : 'Installing with sudo'}: ${missing.join(' ')}`)
  const apt = (...args) => {
    const command = ['env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-qq', ...args]
    const [file, ...rest] = isRoot ? command : ['sudo', ...command]
    return spawnSync(file, rest, { stdio: ['inherit', 'ignore', 'inherit'] }).status === 0
  }
  const install = () => apt('install', '-y', '--no-install-recommends', ...missing)
  if (!(apt('update') && install()) && !install())
    fail(
      `Some system packages could not be installed; run this, then try again: sudo apt-get install ${missing.join(' ')}`,
    )
}

/** Puts everything in place that is missing; with everything there it costs a few milliseconds. */
export function setUp({ forTests = false } = {}) {
  if (Number(process.versions.node.split('.')[0]) < 20) fail('Vellumate needs Node.js 20 or later.')
  const needsDisplay = !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
  installSystemPackages([
    ...DESKTOP_PACKAGES,
    ...(forTests ? TEST_PACKAGES : needsDisplay ? VIRTUAL_DISPLAY_PACKAGES : []),
  ])
  installNpmPackages()
}

if (process.argv[1] === fileURLToPath(import.meta.url)) setUp({ forTests: process.argv.includes('--tests') })
