// Everything that must hold before a change lands: types, lint, format, tests. `npm test -- <words>` runs only matching tests.
import { spawn } from 'node:child_process'
import { chmodSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fail, root, setUp } from './setup.mjs'

await setUp({ forTests: true })
const { buildStale } = await import('./build.mjs')
await buildStale().catch((error) => fail(`The program could not be built: ${error.message}`))

const bin = (name) => join(root, 'node_modules/.bin', name)

const check = (name, file, args) =>
  new Promise((resolve) => {
    let output = ''
    const child = spawn(file, args, { cwd: root, stdio: ['ignore', 'pipe', 'pipe'] })
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (output += text))
    child.on('close', (code) => {
      console.log(code === 0 ? `✓ ${name}` : `✗ ${name}\n${output}`)
      resolve(code === 0)
    })
  })

/** Runs the tests as a group of their own, which ends whole: after Ctrl+C, too, no display or program of theirs stays. */
const runTests = (args, env) =>
  new Promise((resolve) => {
    const tests = spawn(bin('vitest'), args, {
      cwd: root,
      env,
      stdio: ['ignore', 'inherit', 'inherit'],
      detached: true,
    })
    const end = (signal) => {
      try {
        process.kill(-tests.pid, signal)
      } catch {
        // All have ended.
      }
    }
    let wasCut = false
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
      process.on(signal, () => {
        wasCut = true
        end('SIGTERM')
      })
    tests.on('close', (code) => {
      end('SIGKILL')
      resolve({ ok: code === 0, wasCut })
    })
  })

const projects = [
  'packages/shared/tsconfig.json',
  'tsconfig.core.json',
  'pages/tsconfig.json',
  'platform/linux/helper/tsconfig.json',
]
const only = process.argv.slice(2)
const checks = only.length
  ? []
  : await Promise.all([
      ...projects.map((project) => check(`types: ${project}`, bin('tsc'), ['-p', project])),
      check('lint', bin('oxlint'), ['--deny-warnings']),
      check('format', bin('prettier'), ['--check', '--log-level=warn', '.']),
    ])

// Whatever tests leave behind lies in here too.
const folder = mkdtempSync(join(tmpdir(), 'vellumate-tests-'))
// Run by root, the tests' Wayland desktop is another user, who goes through here.
chmodSync(folder, 0o711)
const report = join(folder, 'report.json')
const args = [
  'run',
  '--passWithNoTests',
  // What passing tests write would bury what the failing ones say.
  '--silent=passed-only',
  '--reporter=default',
  '--reporter=json',
  `--outputFile.json=${report}`,
]
const { ok, wasCut } = await runTests([...args, ...only], { ...process.env, TMPDIR: folder })
let tests = { numPassedTests: 0, numFailedTests: 0 }
try {
  tests = JSON.parse(readFileSync(report, 'utf8'))
} catch {
  // Without a report nothing ran: the exit code alone tells whether that is a failure.
}
rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
if (wasCut) process.exit(130)

const passed = checks.filter(Boolean).length + tests.numPassedTests
// A file that does not load, or an error outside of all tests, counts as one.
const failed = checks.filter((isFine) => !isFine).length + (tests.numFailedTests || (ok ? 0 : 1))
if (passed + failed === 0) fail(`No test file has "${only.join(' ')}" in its path.`)
console.log(`\n${passed} passed, ${failed} failed`)
process.exit(failed ? 1 : 0)
