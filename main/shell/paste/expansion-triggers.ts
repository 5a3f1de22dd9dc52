/** Which snippet a typed text stands for: the rules of text expansion, without keyboard and clipboard. */

const isWordCharacter = (character: string | undefined) => character !== undefined && /\w/.test(character)

/** The typed characters since the last pause, click or chord, and the triggers they may end in. */
export class TriggerBuffer {
  #triggers = new Map<string, string>()
  #longest = 0
  #typed = ''

  setTriggers(snippets: readonly { trigger: string; body: string }[]): void {
    this.#triggers = new Map()
    for (const { trigger, body } of snippets) {
      const text = trigger.trim()
      if (text && !/\s/.test(text)) this.#triggers.set(text, body)
    }
    this.#longest = Math.max(0, ...[...this.#triggers.keys()].map(({ length }) => length))
    this.type('')
  }

  clear = (): void => void (this.#typed = '')

  type(character: string): void {
    this.#typed = (this.#typed + character).slice(-(this.#longest + 1))
  }

  erase(): void {
    this.#typed = this.#typed.slice(0, -1)
  }

  /** The longest trigger just typed; one that begins like a word must not end another. Empties the buffer. */
  take(): { trigger: string; body: string } | null {
    const typed = this.#typed
    this.clear()
    let found: { trigger: string; body: string } | null = null
    for (const [trigger, body] of this.#triggers) {
      if (!typed.endsWith(trigger) || trigger.length <= (found?.trigger.length ?? 0)) continue
      const before = typed[typed.length - trigger.length - 1]
      if (!(isWordCharacter(before) && isWordCharacter(trigger[0]))) found = { trigger, body }
    }
    return found
  }
}

const KEYS: Record<number, [plain: string, shifted: string]> = {}
const row = (first: number, plain: string, shifted = plain.toUpperCase()) => {
  for (const [at, character] of [...plain].entries()) KEYS[first + at] = [character, shifted[at]!]
}
row(16, 'qwertyuiop')
row(30, 'asdfghjkl')
row(44, 'zxcvbnm')
row(2, '1234567890-=', '!@#$%^&*()_+')
row(26, '[]', '{}')
row(39, ";'`", ':"~')
row(43, '\\', '|')
row(51, ',./', '<>?')
row(55, '*')
row(71, '789-456+1230.', '789-456+1230.')
row(3637, '/')

/**
 * What a key types: its own character when it says one, else that of a US keyboard. On a keyboard set to another script,
 * the same keys spell another word.
 */
export function characterOf({ code, character, shift }: { code: number; character: string; shift: boolean }): string {
  return /^\S$/u.test(character) ? character : (KEYS[code]?.[shift ? 1 : 0] ?? '')
}
