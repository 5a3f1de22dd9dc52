import { join } from 'node:path'
import type { StandInCloud } from '../test/cloud/start-cloud.ts'

/** A benchmark is one file when it runs; the cloud reads files that lie beside it, so it comes from its own place. */
export async function startOwnCloud(): Promise<StandInCloud> {
  const { runnerImport } = await import('vite')
  const { module } = await runnerImport<{ startCloud(): Promise<StandInCloud> }>(
    join(process.cwd(), 'test/cloud/start-cloud.ts'),
    { root: process.cwd(), configFile: false },
  )
  return module.startCloud()
}
