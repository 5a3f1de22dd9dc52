// Runs bench/*.bench.ts one after another and prints what they measured. `npm run bench -- <words>` picks some.
import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { fail, root, setUp } from './setup.mjs'

setUp({ forTests: true })
const { buildStale } = await import('./build.mjs')
await buildStale().catch((error) => fail(`The program could not be built: ${error.message}`))
const { build } = await import('esbuild')

const words = process.argv.slice(2)
const files = readdirSync(join(root, 'bench'))
  .filter((name) => name.endsWith('.bench.ts'))
  .filter((name) => words.length === 0 || words.some((word) => name.includes(word)))
// Inside build/, so that the bundles find node_modules; each run has its own.
const outdir = join(root, `build/bench-${process.pid}`)
mkdirSync(outdir, { recursive: true })
await build({
  entryPoints: files.map((name) => join(root, 'bench', name)),
  outdir,
  bundle: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  packages: 'external',
  logLevel: 'warning',
})

for (const name of files) {
  const subject = name.replace('.bench.ts', '')
  console.log(`\n${subject}`)
  const measure = (await import(pathToFileURL(join(outdir, `${subject}.bench.js`)))).default
  const rows = await measure()
  const width = Math.max(...rows.map((row) => row.name.length))
  for (const row of rows)
    console.log(`  ${row.name.padEnd(width)}  ${row.value.padStart(12)}${row.aim ? `   aim: ${row.aim}` : ''}`)
}
rmSync(outdir, { recursive: true, force: true })
process.exit(0)
