const HTML_DOC_RE = /^\s*<(?:html|head|meta|body|div|span|p|table|ul|ol|li|h[1-6]|br|a\s|!doctype)/i
const CLOSING_TAG = /<\/[a-z][\w-]*\s*>/i

/** Whether a text reads as markup, which nobody wants to see on a card. */
export const looksLikeHtmlDoc = (text: string) => HTML_DOC_RE.test(text) && CLOSING_TAG.test(text)

/** Puts a space in place of every run from "<" to the next ">". Reads each character once, however many tags stay open. */
function removeTags(text: string): string {
  let said = ''
  let from = 0
  for (;;) {
    const open = text.indexOf('<', from)
    const close = open < 0 ? -1 : text.indexOf('>', open)
    if (close < 0) return said + text.slice(from)
    said += `${text.slice(from, open)} `
    from = close + 1
  }
}

const REFERENCES: Partial<Record<string, string>> = { nbsp: ' ', amp: '&', lt: '<', gt: '>', quot: '"' }

function decodeReference(reference: string, name: string): string {
  if (!name.startsWith('#')) return REFERENCES[name] ?? reference
  const code = Number(name.slice(1))
  return code <= 0x10ffff ? String.fromCodePoint(code) : reference
}

/** The words of HTML on one line, as pasting without formatting gives them. */
export const wordsOfHtml = (html: string): string =>
  removeTags(html)
    .replace(/&(nbsp|amp|lt|gt|quot|#\d+);/g, decodeReference)
    .replace(/\s+/g, ' ')
    .trim()

/** What a card's HTML preview says; the text as it is when it says nothing. */
export const stripHtmlForDisplay = (text: string): string =>
  wordsOfHtml(text.replace(/<(style|script)\b[^>]*>[\s\S]*?<\/\1\s*>/gi, ' ')) || text
