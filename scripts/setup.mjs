// Makes a fresh clone ready to run. Plain Node without packages: it runs before there are any.
import { spawn, spawnSync } from 'node:child_process'
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { showProgress } from './progress.mjs'

export const root = fileURLToPath(new URL('..', import.meta.url))

/** The oldest that the build tools run on. */
const OLDEST_NODE = [20, 19]

/** The database engine is compiled here. */
const COMPILER_PACKAGES = ['python3', 'make', 'g++']
/** What the program needs of a Linux desktop. */
export const DESKTOP_PACKAGES = [
  'gjs',
  'gir1.2-gtk-3.0',
  'gir1.2-webkit2-4.1',
  'gir1.2-secret-1',
  'gir1.2-ayatanaappindicator3-0.1',
  'xdotool',
  'xclip',
  'xinput',
  'x11-utils',
  'xdg-utils',
  'ffmpeg',
  // Without it the web view plays no H.264 films.
  'gstreamer1.0-libav',
  'sqlite3',
]

/** What it can use beside them under Wayland. */
export const WAYLAND_PACKAGES = ['gir1.2-gtklayershell-0.1', 'wl-clipboard', 'wtype']

/** A display to run on where there is none, and what the tests drive it with. */
const VIRTUAL_DISPLAY_PACKAGES = ['xvfb', 'openbox', 'dbus']
const TEST_PACKAGES = [
  ...VIRTUAL_DISPLAY_PACKAGES,
  'chromium',
  'fonts-dejavu-core',
  'xterm',
  'procps', // pgrep
  'libglib2.0-bin', // gdbus
  'picom',
  'sway',
  ...WAYLAND_PACKAGES,
]

/** Ends the run with one sentence that says what to do. */
export function fail(sentence) {
  console.error(sentence)
  process.exit(1)
}

/** Runs a command that takes long, and returns whether it went well; what it said is told only when it did not. */
export async function runQuietly(what, file, args, options = {}) {
  const child = spawn(file, args, { ...options, stdio: ['inherit', 'ignore', 'pipe'] })
  let said = ''
  child.stderr.setEncoding('utf8').on('data', (text) => (said += text))
  const ended = new Promise((resolve) => {
    child.on('error', () => resolve(false))
    child.on('close', (code) => resolve(code === 0))
  })
  const isDone = await showProgress(what, ended)
  if (!isDone) process.stderr.write(said)
  return isDone
}

function packagesInstalled(forTests) {
  const installedList = `${root}node_modules/.package-lock.json`
  if (!existsSync(installedList)) return false
  const wanted = JSON.parse(readFileSync(`${root}package-lock.json`, 'utf8')).packages
  const installed = JSON.parse(readFileSync(installedList, 'utf8')).packages
  return Object.entries(wanted).every(
    ([path, { version, optional, dev }]) =>
      !path || optional || (dev && !forTests) || installed[path]?.version === version,
  )
}

/** False also after a change to another Node.js, which cannot load what was compiled for the one before. */
function databaseEngineLoads() {
  try {
    const Database = createRequire(import.meta.url)('better-sqlite3')
    new Database(':memory:').close()
    return true
  } catch {
    return false
  }
}

/** One package brings its engine for every system, 250 MB in all. */
function removeOtherEngines() {
  const folder = join(root, 'node_modules/onnxruntime-node/bin')
  const versions = existsSync(folder) ? readdirSync(folder).map((name) => join(folder, name)) : []
  const removeOthers = (path, own) => {
    if (!existsSync(join(path, own))) return
    for (const name of readdirSync(path)) if (name !== own) rmSync(join(path, name), { recursive: true, force: true })
  }
  for (const version of versions) {
    removeOthers(version, process.platform)
    removeOthers(join(version, process.platform), process.arch)
  }
}

/** In a folder with one of these in its path the database engine cannot be compiled. */
const UNFIT_FOR_COMPILERS = /[()'"$`]/

async function installNpmPackages(forTests) {
  // Where the tests were run once, keep the packages that they need.
  const all = forTests || existsSync(join(root, 'node_modules/vitest'))
  if (packagesInstalled(all) && databaseEngineLoads()) return removeOtherEngines()
  const [unfit] = UNFIT_FOR_COMPILERS.exec(root) ?? []
  if (unfit)
    fail(`Vellumate cannot be installed below a folder with ${unfit} in its name: rename that one in ${root} first.`)
  console.log('Installing the npm packages (a minute or two: the database engine is compiled here) …')
  const env = { ...process.env, JOBS: 'max' }
  // The compiler needs the headers of this Node.js; most come with them, and for the rest they are downloaded.
  const prefix = dirname(dirname(process.execPath))
  if (existsSync(join(prefix, 'include/node/node.h'))) env.npm_config_nodedir ??= prefix
  const only = all ? [] : ['--omit=dev']
  const args = ['ci', ...only, '--no-audit', '--no-fund', '--loglevel=error', '--no-progress']
  const shell = process.platform === 'win32'
  // npm begins by deleting what is there, so it works aside until all has arrived.
  const aside = join(root, 'build/packages')
  rmSync(aside, { recursive: true, force: true })
  mkdirSync(aside, { recursive: true })
  for (const name of ['package.json', 'package-lock.json', '.npmrc']) copyFileSync(join(root, name), join(aside, name))
  const isDone = await runQuietly('Installing', 'npm', args, { cwd: aside, env, shell })
  if (isDone) {
    const [installed, old] = [join(root, 'node_modules'), join(aside, 'old')]
    if (existsSync(installed)) renameSync(installed, old)
    renameSync(join(aside, 'node_modules'), installed)
  }
  rmSync(aside, { recursive: true, force: true })
  if (!isDone)
    fail(
      'The npm packages could not be installed: check the connection and that python3, make and g++ are there, then try again.',
    )
  removeOtherEngines()
}

async function installSystemPackages(wanted) {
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
  // Asked before anything moves in the terminal.
  if (!isRoot) spawnSync('sudo', ['-v'], { stdio: 'inherit' })
  const apt = (...args) => {
    // A machine that has just started often updates itself, and holds the lock for a while.
    const command = ['env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-qq', '-oDPkg::Lock::Timeout=300', ...args]
    const [file, ...rest] = isRoot ? command : ['sudo', ...command]
    return runQuietly('Installing', file, rest)
  }
  // Sources that do not answer matter only when a package is missing for it.
  await apt('update')
  if (!(await apt('install', '-y', '--no-install-recommends', ...missing)))
    fail(
      `Some system packages could not be installed: check the connection and try again, or run as root: apt-get install ${missing.join(' ')}`,
    )
}

/** Puts everything in place that is missing; with everything there it costs a few milliseconds. */
export async function setUp({ forTests = false } = {}) {
  const [major, minor] = process.versions.node.split('.').map(Number)
  const [oldest, oldestMinor] = OLDEST_NODE
  if (major < oldest || (major === oldest && minor < oldestMinor))
    fail(
      `Vellumate needs Node.js ${OLDEST_NODE.join('.')} or later and this is ${process.versions.node}: install a newer one, then try again.`,
    )
  const needsDisplay = !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
  await installSystemPackages([
    ...COMPILER_PACKAGES,
    ...DESKTOP_PACKAGES,
    ...(process.env.WAYLAND_DISPLAY ? WAYLAND_PACKAGES : []),
    ...(forTests ? TEST_PACKAGES : needsDisplay ? VIRTUAL_DISPLAY_PACKAGES : []),
  ])
  await installNpmPackages(forTests)
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await setUp({ forTests: process.argv.includes('--tests') })
