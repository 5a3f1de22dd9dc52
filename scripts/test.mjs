// Everything that must hold before a change lands: types, lint, format, tests. `npm test -- <words>` runs only matching tests.
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fail, root, setUp } from './setup.mjs'

setUp({ forTests: true })
const { buildStale } = await import('./build.mjs')
await buildStale().catch((error) => fail(`The program could not be built: ${error.message}`))

const bin = (name) => join(root, 'node_modules/.bin', name)

const run = (name, file, args, { quiet = true } = {}) =>
  new Promise((resolve) => {
    let output = ''
    const child = spawn(file, args, {
      cwd: root,
      stdio: ['ignore', quiet ? 'pipe' : 'inherit', quiet ? 'pipe' : 'inherit'],
    })
    child.stdout?.on('data', (text) => (output += text))
    child.stderr?.on('data', (text) => (output += text))
    child.on('close', (code) => {
      if (quiet) console.log(code === 0 ? `✓ ${name}` : `✗ ${name}\n${output}`)
      resolve(code === 0)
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
      ...projects.map((project) => run(`types: ${project}`, bin('tsc'), ['-p', project])),
      run('lint', bin('oxlint'), ['--deny-warnings']),
      run('format', bin('prettier'), ['--check', '--log-level=warn', '.']),
    ])

let passed = checks.filter(Boolean).length
let failed = checks.length - passed

// Units first, then the desktop: real windows want the processor to themselves.
const reports = mkdtempSync(join(tmpdir(), 'vellumate-tests-'))
for (const project of ['unit', 'desktop']) {
  const report = join(reports, `${project}.json`)
  const args = [
    'run',
    '--project',
    project,
    '--passWithNoTests',
    '--reporter=default',
    '--reporter=json',
    `--outputFile.json=${report}`,
  ]
  const ok = await run(project, bin('vitest'), [...args, ...only], { quiet: false })
  let counts = { numPassedTests: 0, numFailedTests: 0 }
  try {
    counts = JSON.parse(readFileSync(report, 'utf8'))
  } catch {
    // Without a report nothing ran: the exit code alone tells whether that is a failure.
  }
  passed += counts.numPassedTests
  failed += counts.numFailedTests || (ok ? 0 : 1)
}
rmSync(reports, { recursive: true, force: true })

console.log(`\n${passed} passed, ${failed} failed`)
process.exit(failed ? 1 : 0)
