interface SnippetContext {
  /** The clipboard's plain text. */
  clipboardText?: string
  now?: Date
}

/** Fills in a snippet's variables, such as {date}. Braces around anything else stay as they are. */
export function expandSnippetVariables(body: string, { clipboardText = '', now = new Date() }: SnippetContext): string {
  const twoDigits = (part: number) => String(part).padStart(2, '0')
  const date = now.toLocaleDateString()
  const time = now.toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })
  const day = twoDigits(now.getDate())
  const month = twoDigits(now.getMonth() + 1)
  const year = String(now.getFullYear())
  const values = new Map([
    ['date', date],
    ['time', time],
    ['datetime', `${date} ${time}`],
    ['day', day],
    ['month', month],
    ['year', year],
    ['isodate', `${year}-${month}-${day}`],
    ['clipboard', clipboardText],
    ['cursor', ''],
  ])
  // In one pass, so that braces in the clipboard's text are left alone.
  return body.replace(/\{([a-z]+)\}/gi, (braces, name: string) => values.get(name.toLowerCase()) ?? braces)
}
