import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import type { ClipMenuAction, ClipMenuActionName, FormatAction } from '../../../packages/shared/vellumate-api.ts'
import { core, errorText } from '../../bridge/vellumate.ts'
import { useAppStore, type AiResult } from '../../store/app-store.ts'
import { runAiAction } from '../ai/ai-answers.ts'
import { copyClip, copyTogether, duplicateClip, pasteClip, toggleMark, writeTogether } from '../clips/clip-commands.ts'
import { openFile, previewClip } from '../card/card-actions.ts'
import { clearResultCache } from '../clips/result-cache.ts'
import { addToCollection } from '../collections/collection-commands.ts'
import { openSettings } from '../../ui/open-settings.ts'
import { deleteWithUndo } from '../clips/pending-delete.ts'

/** What a pick may open on the shelf. */
interface ClipMenuPanels {
  setAiResult: (result: AiResult | null) => void
  setSharing: (item: ClipboardListItem | null) => void
}

const store = useAppStore
const say = (message: string, durationMs?: number) => store.getState().setToast({ message, durationMs })

/** Writes the clip to the clipboard in another form; false when that failed, which is said. */
async function copyAs(id: string, style: FormatAction): Promise<boolean> {
  const answer = await core().clipboard.format(id, style)
  if (!answer.ok) say(answer.error)
  return answer.ok
}

const FORMATS: readonly FormatAction[] = ['match', 'clean', 'plain']

async function copyFormatted({ id, arg }: ClipMenuAction) {
  const style = FORMATS.find((one) => one === arg)
  if (style && (await copyAs(id, style))) say('Formatted copy is on your clipboard')
}

async function createShareLink({ id, arg }: ClipMenuAction) {
  const { shareLinks } = core()
  const unsubscribe = shareLinks.onProgress((progress) => {
    if (progress.id === id) say('Encrypting share link…', 60_000)
  })
  // Without a number of days the backend decides.
  const expiryDays = arg ? Number(arg) : Number.NaN
  const options = Number.isFinite(expiryDays) ? { expiryDays } : undefined
  const answer = await shareLinks.create(id, options).finally(unsubscribe)
  if (answer.ok) say(answer.message, 4000)
  else if (answer.reason === 'cancelled') store.getState().setToast(null)
  else if (answer.reason === 'signin') {
    store.getState().setToast({
      message: 'Sign in to create share links',
      actionLabel: 'Sign in',
      onAction: () => openSettings({ item: 'account.signIn' }),
      durationMs: 6000,
    })
  } else say(answer.error, answer.reason === 'too-large' ? 6000 : 5000)
}

async function download({ id }: ClipMenuAction) {
  const answer = await core().clipboard.downloadFile(id)
  if (answer.ok) {
    if (answer.path) say(`Saved to ${answer.path}`, 4000)
  } else if (answer.error && answer.error !== 'cancelled') say(answer.error, 4000)
}

const idsOf = ({ ids, id }: ClipMenuAction) => (ids.length > 0 ? ids : [id])

type Carry = (pick: ClipMenuAction, panels: ClipMenuPanels) => unknown

const CARRY_OUT: Record<ClipMenuActionName, Carry> = {
  paste: ({ ids, id }) => (ids.length > 1 ? writeTogether(ids, true) : pasteClip(id)),
  copy: ({ ids, id }) => (ids.length > 1 ? copyTogether(ids) : copyClip(id)),
  copyPlain: ({ id }) => copyAs(id, 'plain'),
  format: copyFormatted,
  addToCollection: (pick) => pick.arg && addToCollection(pick.arg, idsOf(pick)),
  share({ id }, { setSharing }) {
    const clip = store.getState().items.find((item) => item.id === id)
    if (clip) setSharing(clip)
  },
  shareLink: createShareLink,
  async keep({ id }) {
    if (!(await core().share.keep(id))) return
    // The copy is the user's own, and has no place among what people shared.
    clearResultCache()
    say('Kept in your history')
  },
  ai: ({ id, arg }, { setAiResult }) => arg && runAiAction(arg, id, setAiResult),
  togglePin: ({ id }) => toggleMark(id, 'togglePin'),
  toggleFavorite: ({ id }) => toggleMark(id, 'toggleFavorite'),
  toggleSensitive: ({ id }) => toggleMark(id, 'toggleSensitive'),
  preview: ({ id }) => previewClip(id),
  duplicate: ({ id }) => duplicateClip(id),
  downloadFile: download,
  open: ({ id }) => openFile(id),
  delete: (pick) => deleteWithUndo(idsOf(pick)),
}

/** Carries out what the user picked in a clip's context menu. */
export async function runClipMenuAction(pick: ClipMenuAction, panels: ClipMenuPanels): Promise<void> {
  try {
    await CARRY_OUT[pick.action]?.(pick, panels)
  } catch (error) {
    say(errorText(error, 'That did not work'))
  }
}
