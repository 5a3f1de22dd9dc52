import type { Desktop } from '../../../platform/desktop.ts'

const TITLE = 'Vellumate could not start'

/** Tells the user on the screen and in the terminal; resolves when the box was closed. */
export async function tellStartFailed({ dialogs }: Pick<Desktop, 'dialogs'>, message: string): Promise<void> {
  const [sentence = message] = message.split('\n')
  console.error(`${TITLE}: ${message.replace(/\n+/g, ' ')}`)
  if (dialogs.noticesSupported) void dialogs.notify({ title: TITLE, body: sentence })
  await dialogs.errorBox(TITLE, message)
}
