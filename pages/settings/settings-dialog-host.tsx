import { useCallback, useState, type ComponentType } from 'react'
import { LinkDeviceDialog } from './linking/link-device-dialog.tsx'
import { UnlockDialog } from './linking/unlock-dialog.tsx'
import { useNav } from './model/settings-navigation.ts'
import { ChangePasswordDialog } from './dialogs/change-password-dialog.tsx'
import { FeedbackDialog } from './dialogs/feedback-dialog.tsx'
import type { SettingDialogProps } from './dialogs/setting-dialog.ts'
import { SignInDialog } from './dialogs/sign-in-dialog.tsx'

/** The dialogs that rows and links open, by the setting that each belongs to. */
const SETTINGS_DIALOGS: Partial<Record<string, ComponentType<SettingDialogProps>>> = {
  'account.signIn': SignInDialog,
  'account.changePassword': ChangePasswordDialog,
  'encryption.unlock': (props) => <UnlockDialog mode="unlock" {...props} />,
  'encryption.verifyDevice': (props) => <UnlockDialog mode="verify" {...props} />,
  'encryption.addDevice': LinkDeviceDialog,
  'help.sendFeedback': FeedbackDialog,
}

/** Draws the dialog that the navigation names: a fresh one each time it opens, which stays while it closes. */
export function SettingsDialogHost() {
  const { dialog, openDialog } = useNav()
  const [last, setLast] = useState<{ id: string; opening: number; open: boolean } | null>(null)
  const isOpen = dialog !== null
  if (isOpen && !(last?.open && last.id === dialog))
    setLast({ id: dialog, opening: (last?.opening ?? 0) + 1, open: true })
  if (!isOpen && last?.open) setLast({ ...last, open: false })

  const close = useCallback(() => openDialog(null), [openDialog])
  const Shown = last && SETTINGS_DIALOGS[last.id]
  return Shown ? <Shown key={last.opening} open={last.open} onClose={close} /> : null
}
