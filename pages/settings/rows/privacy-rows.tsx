import type { AppSettings } from '../../../packages/shared/app-settings.ts'
import { TagListEditor } from '../controls/tag-list-editor.tsx'
import { toggleRow } from '../controls/generic-rows.tsx'
import type { RowControlProps, RowRenderer, RowTable } from '../model/row-renderer.ts'
import { useAppSettings, useModel } from '../model/settings-model.ts'
import { IgnoredAppsControl } from './ignored-apps.tsx'
import { SharedLinksControl } from './shared-links.tsx'
import { WebsiteRulesControl } from './website-rules.tsx'

export const normalizeFileType = (entry: string) => entry.trim().replace(/^\.+/, '').toLowerCase()

function tagListRow(
  key: 'ignoredFileTypes' | 'ignoredClipboardFormats',
  words: { placeholder: string; emptyText: string },
  normalize?: (entry: string) => string,
): RowRenderer {
  function Control({ row, labelId, descId, disabled }: RowControlProps) {
    const { save } = useModel()
    return (
      <TagListEditor
        {...words}
        values={useAppSettings()[key]}
        normalize={normalize}
        labelledBy={labelId}
        describedBy={descId}
        disabled={disabled}
        onChange={(change) =>
          void save(row.item.id, (settings): Partial<AppSettings> => ({ [key]: change(settings[key]) }))
        }
      />
    )
  }
  return { Control, layout: 'stacked' }
}

export const privacyRows: RowTable = {
  // Settings files from before this choice lack the value: they mean yes.
  'privacy.storeSecrets': toggleRow('persistSensitiveContent', {
    read: ({ persistSensitiveContent }) => persistSensitiveContent !== false,
  }),
  'privacy.ignoredApps': { Control: IgnoredAppsControl, layout: 'stacked' },
  'privacy.websites': { Control: WebsiteRulesControl, layout: 'stacked' },
  'privacy.ignoredFileTypes': tagListRow(
    'ignoredFileTypes',
    { placeholder: 'Add extensions, e.g. exe, dmg', emptyText: 'No file types are excluded.' },
    normalizeFileType,
  ),
  'privacy.ignoredFormats': tagListRow('ignoredClipboardFormats', {
    placeholder: 'Add formats, e.g. public.file-url',
    emptyText: 'No clipboard formats are excluded.',
  }),
  'privacy.sharedLinks': { Control: SharedLinksControl, layout: 'stacked' },
}
