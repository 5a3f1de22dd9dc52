import { runTool } from '../../core/processes.ts'
import { workOnDatabase } from '../store/database-thread.ts'

const FIND_LIMIT_MS = 2000
const READ_LIMIT_MS = 60_000
const CHECK_LIMIT_MS = 180_000

/** "unknown" when the file could not be examined, which says nothing against it. */
type FileState = 'sound' | 'damaged' | 'unknown'

/** Whether the database engine itself failed to load, so that no library could be opened. */
export function isNativeModuleLoadError(error: unknown): boolean {
  const message = error instanceof Error ? error.message : String(error)
  return /dlopen|incompatible architecture|was compiled against a different|NODE_MODULE_VERSION|could not locate the bindings file|cannot find (?:module|package) .*better.sqlite3/i.test(
    message,
  )
}

/**
 * What the engine says of a file that it read. Anything else is no damage: another program may hold the file, or the disk
 * be full, which fails in many ways, since even reading needs a side file.
 */
const DAMAGE = /^SQLITE_(?:CORRUPT|NOTADB|FORMAT|ERROR|IOERR_(?:READ|SHORT_READ|DATA|CORRUPTFS))/

/** The sqlite3 command-line shell, which can look at a file when our own engine does not load. */
export async function sqlite3CliPath(): Promise<string | null> {
  const lookUp = process.platform === 'win32' ? 'where' : 'which'
  const { ok, stdout } = await runTool(lookUp, ['sqlite3'], { limit: FIND_LIMIT_MS })
  const lines = ok ? stdout.toString().split('\n') : []
  return lines.map((line) => line.trim()).find(Boolean) ?? null
}

async function examine(
  path: string,
  withEngine: () => Promise<boolean>,
  { sql, limit, accepts }: { sql: string; limit: number; accepts: (output: string) => boolean },
): Promise<FileState> {
  let isEngineMissing = false
  try {
    if (await withEngine()) return 'sound'
  } catch (error) {
    isEngineMissing = isNativeModuleLoadError(error)
    const { code = '' } = error as { code?: string }
    if (!isEngineMissing && !DAMAGE.test(code)) {
      console.warn(`[db-durability] ${path} could not be examined: ${(error as Error).message}`)
      return 'unknown'
    }
  }
  const shell = await sqlite3CliPath()
  if (!shell) {
    if (!isEngineMissing) return 'damaged'
    console.error('[db-durability] neither the database engine nor the sqlite3 shell could examine the database')
    return 'unknown'
  }
  const { ok, stdout } = await runTool(shell, ['-readonly', path, sql], { limit })
  if (!ok || !accepts(stdout.toString())) return 'damaged'
  if (isEngineMissing) console.warn('[db-durability] the database engine did not load; the sqlite3 shell read the file')
  return 'sound'
}

/** Whether a file opens as a library at all. An empty file opens too, but holds nothing. */
export const examineReadable = (path: string): Promise<FileState> =>
  examine(path, async () => (await workOnDatabase('readSchema', path)) > 0, {
    sql: 'SELECT name FROM sqlite_schema LIMIT 1',
    limit: READ_LIMIT_MS,
    accepts: (output) => output.trim() !== '',
  })

const isFine = (line: string) => line === 'ok' || line === ''
/** The index is made from the clips and can be made again: no reason to go back to yesterday's library. */
const isAboutIndex = (line: string) => /fts5/i.test(line)

/** Whether a file is whole inside. */
export const examineWhole = (path: string): Promise<FileState> =>
  examine(
    path,
    async () => {
      const findings = await workOnDatabase('quickCheck', path)
      if (findings.every(isFine)) return true
      if (!findings.every(isAboutIndex)) return false
      console.warn('[db-durability] the full-text index is damaged; the next start rebuilds it')
      await workOnDatabase('forgetIndex', path)
      return true
    },
    {
      sql: 'PRAGMA quick_check',
      limit: CHECK_LIMIT_MS,
      accepts: (output) => output.split('\n').every((line) => isFine(line.trim())),
    },
  )

export const opensReadable = async (path: string) => (await examineReadable(path)) === 'sound'
export const passesQuickCheck = async (path: string) => (await examineWhole(path)) === 'sound'
