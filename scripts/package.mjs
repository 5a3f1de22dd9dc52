// Makes a Debian package of what `npm start` runs, with its own Node.js: `npm run package`.
import { spawnSync } from 'node:child_process'
import { createPrivateKey, createPublicKey, sign } from 'node:crypto'
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { isModelThere } from './fetch-model.mjs'
import { ENVIRONMENT, NODE_FLAGS } from './launch.mjs'
import { copyrightFile } from './licences.mjs'
import { DESKTOP_PACKAGES, fail, root, setUp, WAYLAND_PACKAGES } from './setup.mjs'

const PROGRAM = 'usr/lib/vellumate'
const COMMAND = '/usr/bin/vellumate'
/** GNOME lends keys only to programs whose entry has a dot in its name. */
const ENTRY = 'com.brennavik.vellumate.desktop'
const ARCHITECTURES = { x64: 'amd64', arm64: 'arm64' }
/** The program does without these, and offers less. */
const OPTIONAL_PACKAGES = ['ffmpeg', 'gstreamer1.0-libav', 'xinput', ...WAYLAND_PACKAGES, 'wlrctl']
/** What a deployment chooses is chosen when its package is made; the user's environment goes before it. */
const CONFIGURATION =
  /^(FIREBASE_\w+|GOOGLE_CLIENT_(ID|SECRET)|VELLUMATE_(FEED_URL|UPDATE_URL|UPDATE_KEY|LINK_URL|CRASH_ENDPOINT))$/

const { name, version, description, dependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
const manifestOf = (folder) => JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))

const builtScripts = () => readdirSync(join(root, 'build')).filter((name) => /\.c?js$/.test(name))

/** Packages that only build the program. */
const BUILD_TOOLS = ['@vitejs/plugin-react', 'esbuild', 'vite']

/** npm packages with all that they need in turn. */
function withDependencies(names) {
  const needed = new Set(names)
  for (const one of needed) {
    const { dependencies = {}, optionalDependencies = {} } = manifestOf(join(root, 'node_modules', one))
    for (const next of Object.keys({ ...dependencies, ...optionalDependencies }))
      if (existsSync(join(root, 'node_modules', next))) needed.add(next)
  }
  return [...needed]
}

/** The npm packages that the built program loads. The others are part of its own files. */
function loadedPackages() {
  const built = builtScripts()
    .map((file) => readFileSync(join(root, 'build', file), 'utf8'))
    .join('')
  const isLoaded = (one) =>
    [`from "${one}"`, `import("${one}")`, `require("${one}")`].some((text) => built.includes(text))
  return withDependencies(Object.keys(dependencies).filter(isLoaded))
}

/** Sources, types and other systems' libraries stay behind. */
function isForRunning(path) {
  if (/\.(d\.[cm]?ts|ts|map|md|markdown|a|gyp)$/.test(path)) return false
  if (/better-sqlite3\/(deps|src|build\/(?!Release$|Release\/better_sqlite3\.node$))/.test(path)) return false
  const system = /onnxruntime-node\/bin\/napi-v\d+\/(\w+)(?:\/(\w+))?/.exec(path)
  return !system || (system[1] === process.platform && (!system[2] || system[2] === process.arch))
}

const put = (folder, path, text, mode = 0o644) => {
  const file = join(folder, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
  chmodSync(file, mode)
}

function putProgram(folder) {
  const program = join(folder, PROGRAM)
  mkdirSync(program, { recursive: true })
  put(program, 'package.json', JSON.stringify({ name, version, type: 'module' }))
  for (const part of [...builtScripts(), 'pages', 'icons'])
    cpSync(join(root, 'build', part), join(program, 'build', part), { recursive: true })
  if (isModelThere()) cpSync(join(root, 'resources/models'), join(program, 'resources/models'), { recursive: true })
  for (const one of loadedPackages())
    cpSync(join(root, 'node_modules', one), join(program, 'node_modules', one), {
      recursive: true,
      filter: (path) => isForRunning(path.slice(root.length)),
    })
  cpSync(process.execPath, join(program, 'node'), { dereference: true })
}

/** As a word of a shell command. */
const quote = (text) => `'${text.replaceAll("'", "'\\''")}'`

function putCommand(folder, publicKey) {
  const chosen = Object.entries({ ...process.env, ...(publicKey && { VELLUMATE_UPDATE_KEY: publicKey }) })
    .filter(([key, value]) => CONFIGURATION.test(key) && value)
    .map(([key, value]) => `[ -n "$${key}" ] || export ${key}=${quote(value)}`)
  const spare = Object.entries(ENVIRONMENT).map(([key, value]) => `${key}=${value}`)
  const start = ['exec env', ...spare, `/${PROGRAM}/node`, ...NODE_FLAGS, `/${PROGRAM}/build/core.js "$@"`].join(' ')
  put(folder, COMMAND, ['#!/bin/sh', ...chosen, `export VELLUMATE_COMMAND=${COMMAND}`, start, ''].join('\n'), 0o755)
}

function putDesktopEntry(folder) {
  const entry = {
    Type: 'Application',
    Name: 'Vellumate',
    Comment: description,
    Exec: `${COMMAND} %U`,
    Icon: 'vellumate',
    Categories: 'Utility;',
    Keywords: 'clipboard;copy;paste;history;',
    MimeType: 'x-scheme-handler/vellumate;',
    Terminal: 'false',
  }
  const lines = Object.entries(entry).map(([key, value]) => `${key}=${value}`)
  put(folder, `usr/share/applications/${ENTRY}`, ['[Desktop Entry]', ...lines, ''].join('\n'))
  for (const size of [16, 24, 32, 48, 64, 128, 256, 512])
    put(
      folder,
      `usr/share/icons/hicolor/${size}x${size}/apps/vellumate.png`,
      readFileSync(join(root, `build/icons/icon-${size}.png`)),
    )
}

function putCopyright(folder) {
  const carried = withDependencies(Object.keys(dependencies).filter((one) => !BUILD_TOOLS.includes(one)))
  put(folder, `usr/share/doc/${name}/copyright`, copyrightFile(carried.sort()))
}

function putControl(folder) {
  const [, size] = /^(\d+)/.exec(spawnSync('du', ['-sk', folder], { encoding: 'utf8' }).stdout)
  const { glibcVersionRuntime } = process.report.getReport().header
  const needed = DESKTOP_PACKAGES.filter((one) => !OPTIONAL_PACKAGES.includes(one))
  const fields = {
    Package: name,
    Version: version,
    Architecture: ARCHITECTURES[process.arch],
    Maintainer: 'Vellumate <packages@vellumate.invalid>',
    'Installed-Size': size,
    // The compiled parts run with the C library that they were made with, or a later one.
    Depends: [`libc6 (>= ${glibcVersionRuntime})`, 'libstdc++6', 'desktop-file-utils', ...needed].join(', '),
    Recommends: OPTIONAL_PACKAGES.join(', '),
    Section: 'utils',
    Priority: 'optional',
    Description: description.replace(/\.$/, ''),
  }
  put(
    folder,
    'DEBIAN/control',
    Object.entries(fields)
      .map(([key, value]) => `${key}: ${value}\n`)
      .join(''),
  )
}

/** Even versions up to 26 are cared for until an April, one a year; the odd ones between them for some months only. */
function getsSecurityFixes(now = new Date()) {
  const major = Number.parseInt(process.versions.node, 10)
  return major > 26 || (major % 2 === 0 && now < new Date(Date.UTC(2016 + major / 2, 4, 1)))
}

const signingKey =
  process.env.VELLUMATE_SIGNING_KEY && createPrivateKey(readFileSync(process.env.VELLUMATE_SIGNING_KEY))
if (process.platform !== 'linux' || !ARCHITECTURES[process.arch] || spawnSync('dpkg-deb', ['--version']).error)
  fail('The Debian package is made on Debian or Ubuntu, on a 64-bit PC or ARM machine.')
if (!getsSecurityFixes() && !process.env.VELLUMATE_ANY_NODE)
  fail(
    `The package would carry Node.js ${process.versions.node}, which gets no security fixes any more: pack with a newer one. Only to try a package out, set VELLUMATE_ANY_NODE=1.`,
  )
if (statSync(process.execPath).size < 50e6)
  fail('This Node.js is spread over several libraries: run it with one from nodejs.org, which is a single file.')
await setUp()
const { buildStale } = await import('./build.mjs')
await buildStale().catch((error) => fail(`The program could not be built: ${error.message}`))
if (!isModelThere()) console.log('Without search by meaning: for that run first npm run fetch-model')

const folder = mkdtempSync(join(tmpdir(), 'vellumate-package-'))
const file = join(root, 'build', `${name}_${version}_${ARCHITECTURES[process.arch]}.deb`)
try {
  putProgram(folder)
  putCommand(folder, signingKey && createPublicKey(signingKey).export({ type: 'spki', format: 'pem' }))
  putDesktopEntry(folder)
  putCopyright(folder)
  spawnSync('chmod', ['-R', 'u=rwX,go=rX', folder])
  putControl(folder)
  console.log('Packing …')
  const { status } = spawnSync('dpkg-deb', ['--build', '--root-owner-group', '-Zxz', folder, file], {
    stdio: ['ignore', 'ignore', 'inherit'],
  })
  if (status !== 0) fail('The package could not be made.')
} finally {
  rmSync(folder, { recursive: true, force: true })
}
if (signingKey) {
  // The program takes only what was signed together with a version after its own.
  const signature = sign(null, Buffer.concat([Buffer.from(`${version}\n`), readFileSync(file)]), signingKey)
  writeFileSync(`${file}.sig`, `${version}\n${signature.toString('base64')}\n`)
}
console.log(`${file} (${Math.round(statSync(file).size / 1e6)} MB)\nInstall it with: sudo apt install ${file}`)
