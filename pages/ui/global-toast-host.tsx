import { useEffect } from 'react'
import { core, errorText, isRefusal } from '../bridge/vellumate.ts'
import { useAppStore } from '../store/app-store.ts'
import { RecoveryCodeDialog } from './recovery-code-dialog.tsx'
import { Toast } from './toast.tsx'

/** Turns the core's notices into toasts, whatever screen the window shows, and each refusal that nobody else tells of. */
export function GlobalToastHost() {
  const setToast = useAppStore((state) => state.setToast)

  useEffect(() => {
    const { sync, clipboard, updates, permissions } = core()
    const tellRefusal = ({ reason }: PromiseRejectionEvent) => {
      if (isRefusal(reason)) setToast({ message: errorText(reason, 'That did not work') })
    }
    window.addEventListener('unhandledrejection', tellRefusal)
    const subscriptions = [
      () => window.removeEventListener('unhandledrejection', tellRefusal),
      sync.onSyncSkip(({ reason }) => setToast({ message: `Not synced: ${reason}`, durationMs: 6000 })),
      clipboard.onPasteFailed((message) =>
        setToast({
          message,
          actionLabel: 'Enable auto-paste',
          onAction: () => void permissions.requestAccessibility(),
          durationMs: 12_000,
        }),
      ),
      updates.onJustUpdated((version) => setToast({ message: `Vellumate updated to ${version}`, durationMs: 6000 })),
    ]
    return () => subscriptions.forEach((unsubscribe) => unsubscribe())
  }, [setToast])

  return (
    <>
      <Toast />
      <RecoveryCodeDialog />
    </>
  )
}
