import { useEffect, useState } from 'react'
import { FeedbackForm } from '../../ui/feedback-form.tsx'
import { rowCopy, type SettingDialogProps } from './setting-dialog.ts'
import { SettingsDialog } from './settings-dialog.tsx'

/** How long the thanks are to be read. */
const THANKS_MS = 1200

export function FeedbackDialog({ open, onClose }: SettingDialogProps) {
  const [isSent, setSent] = useState(false)
  const { title, subtitle } = rowCopy('help.sendFeedback')
  useEffect(() => {
    if (!isSent) return
    const timer = setTimeout(onClose, THANKS_MS)
    return () => clearTimeout(timer)
  }, [isSent, onClose])
  return (
    <SettingsDialog open={open} onClose={onClose} title={title} description={subtitle}>
      <FeedbackForm onSuccess={() => setSent(true)} />
    </SettingsDialog>
  )
}
