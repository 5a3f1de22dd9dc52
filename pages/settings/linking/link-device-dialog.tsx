import type { SettingDialogProps } from '../dialogs/setting-dialog.ts'
import { SettingsDialog } from '../dialogs/settings-dialog.tsx'
import { useQrLink } from './qr-link.ts'
import { QrLinkPanel } from './qr-link-panel.tsx'

/** Brings another device into the encrypted account from this one. */
export function LinkDeviceDialog({ open, onClose }: SettingDialogProps) {
  const link = useQrLink('grant', open)
  return (
    <SettingsDialog
      open={open}
      onClose={onClose}
      title="Link a device with a QR code"
      description="Add a phone or tablet to your encrypted clipboard — no recovery code needed."
    >
      <QrLinkPanel link={link} onDone={onClose} />
    </SettingsDialog>
  )
}
