import { programFolder } from '../../platform/folders.ts'

/** An error for the log and for reports: name, message and stack of an error object, else whatever was thrown. */
export function errorText(error: unknown): string {
  if (error instanceof Error) return `${error.name}: ${error.message}\n${error.stack ?? ''}`
  if (typeof error === 'string') return error
  if (error == null) return ''
  try {
    return JSON.stringify(error) ?? String(error)
  } catch {
    return String(error)
  }
}

/**
 * What must not leave this computer, in the order in which it is looked for. No pattern goes over the same
 * stretch of text again and again: errors can quote megabytes.
 */
const PRIVATE_TEXT: readonly [RegExp, string][] = [
  [/data:[^;\s]{0,100};base64,[a-z\d+/=\s]{32,}/gi, '[data-url]'],
  [/\b[A-Za-z\d+/]{80,}={0,2}/g, '[encoded-data]'],
  [/([?&](?:token|key|secret|code|auth|signature)=)[^&#\s]*/gi, '$1[redacted]'],
  // A user's name may hold spaces; only the folder's end tells where it stops.
  [/[a-z]:\\{1,2}Users\\{1,2}(?:[^\\/:*?"<>|\r\n]+(?=\\)|[^\\/:*?"<>|\s]+)/gi, '~'],
  [/\/Users\/[^/\s:"')]+/g, '~'],
  [/\/home\/[^/\s:"')]+/g, '~'],
  [/(?<![\p{L}\d._%+-])[\p{L}\d._%+-]+@[\p{L}\d-]{1,63}(?:\.[\p{L}\d-]{1,63})+/gu, '[email]'],
  // Errors quote what they were about: a file's name, a copied text. The name of a property that code reads is our own.
  [/(?<!\(reading )(?<![\p{L}\d])'[^]*'/gu, "'…'"],
  [/"[^]*"/g, '"…"'],
  [/`[^]*`/g, '`…`'],
  // oxlint-disable-next-line no-control-regex -- databases refuse texts that hold it
  [/\u0000/g, ''],
]

const withoutPrivateText = (text: string) => PRIVATE_TEXT.reduce((rest, [what, mark]) => rest.replace(what, mark), text)

/** An absolute path, or one in a user's folder. */
const PATH = /(?:~|(?<![\w~.:/\\])(?:[a-z]:)?)[\\/][^\s:"')]+/gi
/** What a program consists of. */
const CODE_FILE = /\.(?:[cm]?[jt]sx?|node)$/

/** A text as it may leave this computer: without secrets, contents, names and addresses. */
export function sanitizeRemoteText(value: unknown, max = 8000): string {
  return withoutPrivateText(errorText(value))
    .replace(PATH, (path) => (CODE_FILE.test(path) ? path : '[file]'))
    .slice(0, max)
}

interface StackFrame {
  functionName: string | null
  file: string | null
  line: number | null
  column: number | null
  /** The code is ours. */
  inApp: boolean
}

/** With slashes on every system. */
function pathForReport(path: string): string {
  return withoutPrivateText(path).slice(0, 300).replaceAll('\\', '/')
}

function locate(path: string): Pick<StackFrame, 'file' | 'inApp'> {
  const file = pathForReport(path)
  const program = `${pathForReport(programFolder())}/`
  const ours = file.includes(program)
    ? file.slice(file.indexOf(program) + program.length)
    : /(?:^|\/)((?:apps|packages)\/.*)$/.exec(file)?.[1]
  const shown = (ours ?? file.split('/').slice(-2).join('/')).slice(0, 240)
  return { file: shown || null, inApp: ours !== undefined }
}

export function stackFrames(stack: string): StackFrame[] {
  const frames: StackFrame[] = []
  for (const line of stack.split('\n').slice(0, 40)) {
    const [, functionName, path, row, column] = /^\s*at (?:(.+?) \()?(.+):(\d+):(\d+)\)?$/.exec(line) ?? []
    if (!path) continue
    frames.push({
      functionName: functionName?.slice(0, 160) ?? null,
      ...locate(path),
      line: Number(row),
      column: Number(column),
    })
  }
  return frames
}
