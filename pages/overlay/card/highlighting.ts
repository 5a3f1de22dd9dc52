import highlighter from 'highlight.js/lib/common'

/** How much of a code tells its language. */
const DETECTION_LENGTH = 600

/** What detection chooses among, the likelier of two equals first: each costs its time on every code clip. */
const DETECT_SUBSET = [
  'json',
  'javascript',
  'typescript',
  'python',
  'java',
  'xml',
  'css',
  'bash',
  'sql',
  'go',
  'rust',
  'cpp',
  'csharp',
  'php',
  'ruby',
  'swift',
  'kotlin',
  'yaml',
  'diff',
]

/** Signs that settle what counting words gets wrong: to the shell, every word of another language may be a command. */
const TELLTALES: [RegExp, string][] = [
  [/\bSystem\.out\.|\bpublic static void main\b|^import java/m, 'java'],
  [/^\s*(?:export )?(?:interface|type) \w+[^;]*[={]|\w\)?: (?:string|number|boolean|void|\w+\[\])\b/m, 'typescript'],
  [/^package \w+$|^func .*\{$/m, 'go'],
  [/=>|^\s*(?:const|let) \w+ =/m, 'javascript'],
]

const LANGUAGE_LABELS: Partial<Record<string, string>> = {
  javascript: 'JavaScript',
  typescript: 'TypeScript',
  python: 'Python',
  java: 'Java',
  xml: 'HTML',
  bash: 'Shell',
  go: 'Go',
  rust: 'Rust',
  cpp: 'C++',
  csharp: 'C#',
  ruby: 'Ruby',
  swift: 'Swift',
  kotlin: 'Kotlin',
  diff: 'Diff',
}

/** Below it a guess says more about the guesser than about the code. */
const MIN_RELEVANCE = 5

interface CodeLanguage {
  language: string | null
  label: string | null
}

const UNSURE: CodeLanguage = { language: null, label: null }

function guess(code: string) {
  const start = code.slice(0, DETECTION_LENGTH)
  const sure = TELLTALES.find(([sign]) => sign.test(start))?.[1]
  return highlighter.highlightAuto(start, sure ? [sure] : DETECT_SUBSET)
}

function languageOf({ language, relevance }: { language?: string; relevance?: number }): CodeLanguage {
  if (!language || (relevance ?? 0) < MIN_RELEVANCE) return UNSURE
  return { language, label: LANGUAGE_LABELS[language] ?? language.toUpperCase() }
}

export function detectLanguage(code: string): CodeLanguage {
  try {
    return languageOf(guess(code))
  } catch {
    return UNSURE
  }
}

type TokenKind = 'keyword' | 'string' | 'number' | 'comment' | 'title' | 'type'

/** A piece of code and what it is; plain text has no kind. */
type CodeToken = [text: string, kind?: TokenKind]

const KIND_OF_SCOPE: Partial<Record<string, TokenKind>> = {
  keyword: 'keyword',
  'selector-tag': 'keyword',
  name: 'keyword',
  meta: 'keyword',
  string: 'string',
  regexp: 'string',
  addition: 'string',
  number: 'number',
  literal: 'number',
  symbol: 'number',
  deletion: 'number',
  comment: 'comment',
  quote: 'comment',
  title: 'title',
  section: 'title',
  attr: 'title',
  attribute: 'title',
  property: 'title',
  type: 'type',
  built_in: 'type',
  class: 'type',
  variable: 'type',
  'template-variable': 'type',
  'selector-class': 'type',
  'selector-id': 'type',
}

const CHARACTERS: Partial<Record<string, string>> = {
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&#x27;': "'",
}

/** Reads the highlighter's markup back into text and kinds: so the pages never draw markup made from a clip. */
function tokensOf(markup: string): CodeToken[] {
  const tokens: CodeToken[] = []
  const open: (TokenKind | undefined)[] = []
  for (const [piece, scope] of markup.matchAll(/<span class="(?:hljs-|language-)?([^" ]*)[^>]*>|<\/span>|[^<]+/g)) {
    if (scope !== undefined) open.push(KIND_OF_SCOPE[scope] ?? open.at(-1))
    else if (piece === '</span>') open.pop()
    else {
      const text = piece.replace(/&(?:amp|lt|gt|quot|#x27);/g, (reference) => CHARACTERS[reference] ?? reference)
      const kind = open.at(-1)
      const last = tokens.at(-1)
      if (last && last[1] === kind) last[0] += text
      else tokens.push(kind ? [text, kind] : [text])
    }
  }
  return tokens
}

export interface HighlightedCode extends CodeLanguage {
  /** Null when the highlighter failed: the code is then drawn plainly. */
  tokens: CodeToken[] | null
}

/** The code in its colours. Its start tells the language, also of a long one. */
export function highlightCode(code: string): HighlightedCode {
  try {
    const start = guess(code)
    const isWhole = code.length <= DETECTION_LENGTH || !start.language
    const whole = isWhole ? start : highlighter.highlight(code, { language: start.language!, ignoreIllegals: true })
    const rest = isWhole ? code.slice(DETECTION_LENGTH) : ''
    const tokens = tokensOf(whole.value)
    return { ...languageOf(start), tokens: rest ? [...tokens, [rest]] : tokens }
  } catch {
    return { ...UNSURE, tokens: null }
  }
}
