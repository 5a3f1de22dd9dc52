import { useHighlightedCode } from './highlighted-code.ts'
import './code-preview.css'

/** Code in the colours of its language, once they are known. */
export function CodePreview({ code }: { code: string }) {
  const tokens = useHighlightedCode(code)?.tokens ?? [[code] as const]
  return (
    <code className="code-preview">
      {tokens.map(([text, kind], place) => (
        // Tokens have no identity of their own, and a new text brings all new ones.
        // oxlint-disable-next-line react/no-array-index-key
        <span key={place} className={kind && `code-${kind}`}>
          {text}
        </span>
      ))}
    </code>
  )
}
