import type { ReactNode } from 'react'
import { Dialog } from '../../ui/dialog.tsx'
import { useLingering } from '../../ui/presence.ts'

interface SettingsDialogProps {
  open: boolean
  /** Escape, the cross and a press beside the dialog ask for this. */
  onClose: () => void
  title: string
  description?: string
  children?: ReactNode
  actions?: ReactNode
  hideClose?: boolean
  role?: 'alertdialog'
  className?: string
}

/** A dialog of the settings window. Its owner keeps drawing it while it closes, so that it can fade. */
export function SettingsDialog({ hideClose = false, ...rest }: SettingsDialogProps) {
  const { leaving } = useLingering(rest.open || null)
  return <Dialog {...rest} leaving={leaving} closeButton={!hideClose} />
}
