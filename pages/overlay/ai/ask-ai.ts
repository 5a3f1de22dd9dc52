/** Carries a free question to the AI button, wherever on the page it was asked. */
export const ASK_AI_EVENT = 'vellumate:ask-ai'

export function requestAskAi(prompt: string) {
  const question = prompt.trim()
  if (question) window.dispatchEvent(new CustomEvent<string>(ASK_AI_EVENT, { detail: question }))
}

/** What the AI can do with the selected clip, in menu order. */
export const ACTIONS = [
  { id: 'summarize', label: 'Summarize', hint: 'Key points' },
  { id: 'shorten', label: 'Shorten', hint: 'Tighter' },
  { id: 'fix', label: 'Fix grammar', hint: 'Spelling/typos' },
  { id: 'explain', label: 'Explain', hint: 'What it means' },
  { id: 'rewrite', label: 'Rewrite', hint: 'Polish & clean' },
  {
    id: 'extract',
    label: 'Extract',
    hint: 'Emails, phones…',
    instruction: 'emails, phone numbers, addresses, URLs, dates, names',
  },
  { id: 'translate', label: 'Translate', hint: 'To target' },
  { id: 'ocr', label: 'OCR image', hint: 'Text from image' },
] as const satisfies readonly { id: string; label: string; hint: string; instruction?: string }[]
