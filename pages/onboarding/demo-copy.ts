import { create } from 'zustand'
import type { ClipboardListItem } from '../../packages/shared/clip.ts'
import { core } from '../bridge/vellumate.ts'

interface DemoCopy {
  hasCopied: boolean
  /** What has come into the shelf, the sample or a copy of the user's own. */
  clip: ClipboardListItem | null
}
const NOTHING: DemoCopy = { hasCopied: false, clip: null }

/** What the user has copied since the copy demo was first seen. */
export const useDemoCopy = create<DemoCopy>(() => NOTHING)

let stopFollowing: (() => void) | undefined

/** Goes on while the wizard is hidden: what the user wants to copy may lie under it. */
export function followDemoCopies(): void {
  stopFollowing ??= core().clipboard.onNew((clip) => useDemoCopy.setState({ hasCopied: true, clip }))
}

export function forgetDemoCopies(): void {
  stopFollowing?.()
  stopFollowing = undefined
  useDemoCopy.setState(NOTHING)
}
