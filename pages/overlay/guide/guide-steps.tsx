import type { ReactNode } from 'react'
import { MOBILE_WAITLIST_URL, WEB_APP_URL } from '../../../packages/shared/app-constants.ts'
import { CopyIcon, MailIcon, MobileIcon, QrCodeIcon, type Icon } from '../../ui/icons.tsx'

export interface PostSubscribeStep {
  id: 'waitlist' | 'install' | 'pair' | 'copy'
  icon: Icon
  title: string
  lead: ReactNode
  nextLabel: string
  /** Shown as a QR code. */
  code?: string
  link?: { url: string; label: string }
}

const PAIR: PostSubscribeStep = {
  id: 'pair',
  icon: QrCodeIcon,
  title: 'Pair this device',
  lead: (
    <>
      In Vellumate on your phone, tap <strong>Pair a device</strong> and scan this code. You’ll be signed in instantly —
      no password to retype. The code expires in one hour.
    </>
  ),
  nextLabel: 'Paired',
}

const COPY = { id: 'copy', icon: CopyIcon, title: 'Copy here, see it there', nextLabel: 'Done' } as const

/** The way from this computer to the phone. A step that leads to the web site is left out while there is none. */
export function postSubscribeSteps(
  mobileWaitlistMode: boolean,
  { waitlist, webApp }: { waitlist: string | null; webApp: string | null } = {
    waitlist: MOBILE_WAITLIST_URL,
    webApp: WEB_APP_URL,
  },
): PostSubscribeStep[] {
  if (mobileWaitlistMode) {
    const join: PostSubscribeStep | null = waitlist
      ? {
          id: 'waitlist',
          icon: MailIcon,
          title: 'Join the waitlist',
          lead: 'Open the waitlist in your browser, or scan this with your phone. We’ll email you when iPhone and Android are in the stores. Until then, sign in on another computer to sync.',
          nextLabel: 'I’ve joined',
          code: waitlist,
          link: { url: waitlist, label: 'Open waitlist' },
        }
      : null
    const lead =
      'Copy anything right now — a link, a snippet, a screenshot. It’ll appear on your other computers within a few seconds, encrypted end to end. Phone arrives with the launch email.'
    return [...(join ? [join] : []), { ...COPY, lead }]
  }
  const install: PostSubscribeStep | null = webApp
    ? {
        id: 'install',
        icon: MobileIcon,
        title: 'Install Vellumate on your phone',
        lead: 'Scan this with your phone’s camera to open the web app — it works instantly in the browser and pairs with the keyboard extension.',
        nextLabel: 'I’ve opened it',
        code: webApp,
      }
    : null
  const lead =
    'Copy anything right now — a link, a snippet, a screenshot. It’ll appear on your phone within a few seconds, encrypted end to end. That’s the whole magic.'
  return [...(install ? [install] : []), PAIR, { ...COPY, lead }]
}
