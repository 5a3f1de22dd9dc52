import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { root } from './setup.mjs'

const out = join(root, 'build')
const at = (path) => join(root, path)

/** A program that starts meanwhile finds the old file or the new one, never a half. */
function writeWhole(path, contents) {
  writeFileSync(`${path}.${process.pid}`, contents)
  renameSync(`${path}.${process.pid}`, path)
}

/** The newest change among some files and folders, tests left out. */
function newestChange(paths) {
  let newest = 0
  for (const path of paths) {
    const status = statSync(path, { throwIfNoEntry: false })
    if (!status) continue
    newest = Math.max(newest, status.mtimeMs)
    if (!status.isDirectory()) continue
    const inside = readdirSync(path).filter((name) => !/\.test\.tsx?$/.test(name))
    newest = Math.max(newest, newestChange(inside.map((name) => join(path, name))))
  }
  return newest
}

/** `package.json` holds the version that the program goes by. */
const shared = ['packages/shared', 'package.json', 'package-lock.json', 'scripts/build.mjs']

/**
 * Parts that are built into files of their own, which the core finds beside itself: the program, while whose code is
 * read its first file already works, and the cloud's client library, large and only loaded for who has an account.
 */
const ownFiles = {
  name: 'own-files',
  setup(build) {
    const keepOut = (filter, path) =>
      build.onResolve({ filter, namespace: 'file' }, ({ kind }) =>
        kind === 'dynamic-import' ? { path, external: true } : undefined,
      )
    keepOut(/\/program\.ts$/, './program.js')
    keepOut(/\/client-library\.ts$/, './cloud-client.js')
  },
}

/** One entry a product: what it is made from, what shows that it is there, how it is made. */
const products = [
  {
    name: 'core',
    sources: [...shared, 'main', 'platform'],
    result: 'core.js',
    async make() {
      const esbuild = await import('esbuild')
      const common = { bundle: true, sourcemap: true, logLevel: 'warning', outdir: out, write: false }
      const build = async (options) => {
        const { outputFiles } = await esbuild.build(options)
        for (const { path, contents } of outputFiles) writeWhole(path, contents)
      }
      await Promise.all([
        build({
          ...common,
          entryPoints: {
            core: at('main/start.ts'),
            program: at('main/program.ts'),
            'embedding-worker': at('main/workers/embedding-worker.ts'),
          },
          platform: 'node',
          target: 'node20',
          format: 'esm',
          packages: 'external',
          plugins: [ownFiles],
        }),
        build({
          ...common,
          entryPoints: { 'cloud-client': at('main/cloud/client-library.ts') },
          platform: 'node',
          target: 'node20',
          format: 'esm',
          minify: true,
          sourcemap: false,
          // Some of its packages are older than modules and call `require`.
          banner: {
            js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);",
          },
        }),
        build({
          ...common,
          entryPoints: {
            'database-worker': at('main/library/store/database-worker.cjs'),
            'draw-vector': at('main/core/draw-vector.cjs'),
          },
          outExtension: { '.js': '.cjs' },
          platform: 'node',
          target: 'node20',
          format: 'cjs',
          packages: 'external',
        }),
        build({
          ...common,
          entryPoints: {
            'linux-helper': at('platform/linux/helper/main.ts'),
            'linux-clipboard-keeper': at('platform/linux/helper/clipboard-keeper.ts'),
          },
          platform: 'neutral',
          target: 'es2022',
          format: 'esm',
          external: ['gi://*', 'system', 'cairo', 'gettext'],
        }),
        build({
          ...common,
          entryPoints: { 'bridge-script': at('pages/bridge/bridge-script.ts') },
          platform: 'browser',
          target: 'es2022',
          format: 'iife',
          sourcemap: false,
        }),
      ])
    },
  },
  {
    name: 'pages',
    sources: [...shared, 'pages', 'vite.config.ts'],
    result: 'pages/index.html',
    async make() {
      const { build } = await import('vite')
      const { NODE_ENV } = process.env
      await build({ root: at('pages'), configFile: at('vite.config.ts'), logLevel: 'warn' })
      // Vite leaves "production" there, and tests that are started next would get the React without test tools.
      if (NODE_ENV === undefined) delete process.env.NODE_ENV
      else process.env.NODE_ENV = NODE_ENV
    },
  },
  {
    name: 'icons',
    sources: ['resources', 'scripts/build.mjs'],
    result: 'icons/icon-512.png',
    async make() {
      const { default: sharp } = await import('sharp')
      mkdirSync(join(out, 'icons'), { recursive: true })
      const render = async (svg, name, size) =>
        sharp(readFileSync(at(`resources/${svg}.svg`)), { density: 384 })
          .resize(size, size)
          .png()
          .toFile(join(out, 'icons', `${name}-${size}.png`))
      await Promise.all([
        ...[16, 24, 32, 48, 64, 128, 256, 512].map((size) => render('icon', 'icon', size)),
        ...[16, 22, 24, 32, 48].map((size) => render('tray', 'tray', size)),
        render('tray-paused', 'tray-paused', 24),
      ])
    },
  },
]

/** Makes what is missing or older than its sources; returns the names of what was made. */
export async function buildStale({ force = false } = {}) {
  mkdirSync(out, { recursive: true })
  const stale = products.filter(({ name, sources, result }) => {
    const stamp = join(out, `.${name}-built`)
    if (force || !existsSync(join(out, result)) || !existsSync(stamp)) return true
    return newestChange(sources.map(at)) > Number(readFileSync(stamp, 'utf8'))
  })
  await Promise.all(
    stale.map(async ({ name, make }) => {
      const started = Date.now()
      await make()
      writeFileSync(join(out, `.${name}-built`), String(started))
    }),
  )
  return stale.map(({ name }) => name)
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const built = await buildStale({ force: process.argv.includes('--all') })
  console.log(built.length ? `Built: ${built.join(', ')}` : 'Everything is up to date.')
}
