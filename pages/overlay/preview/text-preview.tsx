import { fileNamesOf } from '../../../packages/shared/clip-media.ts'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { Chip } from '../../ui/chip.tsx'
import { clipKindLabel } from '../card/card-facts.ts'
import { CodePreview } from '../card/code-preview.tsx'
import { wordsOfHtml } from '../card/html-text.ts'

/** More than anybody reads here, and quick to draw. */
const MAX_CHARACTERS = 20_000

/** The words of a clip, or the names of its files; markup from outside is never drawn. */
function previewTextOf(item: ClipboardListItem): string {
  const { type, content, preview, metadata } = item
  const text =
    type === 'file'
      ? fileNamesOf(item).join('\n')
      : type === 'html'
        ? metadata.plainText || wordsOfHtml(content)
        : content
  // Its content may still be on the way.
  return (text || (content ? '' : preview)).slice(0, MAX_CHARACTERS)
}

/** The element with the text gets the given id. */
export function TextPreview({ id, item }: { id: string; item: ClipboardListItem }) {
  const { type, sourceApp } = item
  const kind = clipKindLabel(item)
  const text = previewTextOf(item)
  return (
    <>
      {(kind || sourceApp) && (
        <header className="preview-header">
          {kind && <Chip>{kind}</Chip>}
          <span>
            {type.toUpperCase()}
            {sourceApp && ` · ${sourceApp}`}
          </span>
        </header>
      )}
      <div id={id} className="preview-text" data-selectable="">
        {type === 'code' ? <CodePreview code={text} /> : text}
      </div>
    </>
  )
}
