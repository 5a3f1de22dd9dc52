// Runs bench/*.bench.ts one after another and prints what they measured. `npm run bench -- <words>` picks some.
import { fork } from 'node:child_process'
import { copyFileSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { fail, root, setUp } from './setup.mjs'

await setUp({ forTests: true })
const { buildStale } = await import('./build.mjs')
await buildStale().catch((error) => fail(`The program could not be built: ${error.message}`))
const { build } = await import('esbuild')

const words = process.argv.slice(2)
const all = readdirSync(join(root, 'bench'))
  .filter((name) => name.endsWith('.bench.ts'))
  .map((name) => name.replace('.bench.ts', ''))
const subjects = all.filter((name) => words.length === 0 || words.some((word) => name.includes(word)))
if (subjects.length === 0) fail(`No benchmark has "${words.join(' ')}" in its name. There are: ${all.join(', ')}.`)
// Inside build/, so that the bundles find node_modules; each run has its own.
const outdir = join(root, `build/bench-${process.pid}`)
mkdirSync(outdir, { recursive: true })
await build({
  entryPoints: subjects.map((subject) => join(root, `bench/${subject}.bench.ts`)),
  outdir,
  bundle: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  packages: 'external',
  logLevel: 'warning',
})
// Threads are loaded from beside the program.
for (const name of readdirSync(join(root, 'build')).filter((name) => /-worker\.c?js$/.test(name)))
  copyFileSync(join(root, 'build', name), join(outdir, name))

// The library looks for its thread beside the program.
const store = join(root, 'main/library/store')
for (const name of readdirSync(store).filter((name) => name.endsWith('.cjs')))
  copyFileSync(join(store, name), join(outdir, name))

/** The longest takes eight minutes on a quiet machine. */
const LIMIT_MINUTES = 30

/** The figures, or what the subject said before it failed. Meanwhile it shows that it is alive. */
const measure = (subject) =>
  new Promise((resolve, reject) => {
    const file = join(outdir, `${subject}.bench.js`)
    const child = fork(join(root, 'scripts/measure.mjs'), [file], { silent: true })
    let answer
    let log = ''
    let minutes = 0
    const life = setInterval(() => {
      console.log(`  … ${++minutes} min`)
      if (minutes < LIMIT_MINUTES) return
      log += 'It did not come to an end.'
      child.kill('SIGKILL')
    }, 60_000)
    child.stdout.on('data', (text) => (log += text))
    child.stderr.on('data', (text) => (log += text))
    child.on('message', (message) => (answer = message))
    child.on('close', (code) => {
      clearInterval(life)
      if (answer?.figures) resolve(answer.figures)
      else reject(new Error(`${answer?.error ?? `ended with code ${code}`}\n${log}`))
    })
  })

const COUNTED = ['frames', 'times']
const amount = (value, unit) => `${value.toFixed(value < 10 && !COUNTED.includes(unit) ? 2 : 0)} ${unit}`

if (words.length === 0)
  console.log('This takes some 20 minutes and wants a quiet machine. To measure only some: npm run bench -- shelf')

let failures = 0
let missed = 0
for (const subject of subjects) {
  console.log(`\n${subject}`)
  try {
    const figures = await measure(subject)
    const width = Math.max(...figures.map(({ name }) => name.length))
    for (const { name, value, unit, aim, note } of figures) {
      // What reads the same as its aim has met it.
      const isMissed = aim !== undefined && value > aim && amount(value, unit) !== amount(aim, unit)
      if (isMissed) missed++
      const aimed = aim === undefined ? '' : `   aim: ${amount(aim, unit)}`
      console.log(
        `${isMissed ? '✗' : ' '} ${name.padEnd(width)}  ${amount(value, unit).padStart(12)}${aimed}${note ? `   ${note}` : ''}`,
      )
    }
  } catch (error) {
    failures++
    console.log(`✗ ${error.message}`)
  }
}
rmSync(outdir, { recursive: true, force: true })
console.log(`\n${subjects.length - failures} of ${subjects.length} subjects measured, ${missed} aims missed`)
process.exit(failures ? 1 : 0)
