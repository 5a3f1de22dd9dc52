/** What the AI result panel shows. */
export interface AiResult {
  title: string
  text: string
  busy: boolean
  error?: string
}

/** Sits at the end of the search field and gets what the field shows, committed or not. */
export function SearchBarAi(_props: { query: string }) {
  return null
}

export function AiPanel(_props: { result: AiResult; onClose: () => void }) {
  return null
}
