import type { IpcResult } from '../../packages/shared/vellumate-api.ts'
import { shownText } from '../core/shown-text.ts'

/** Does work that can fail for a reason that the user should read. */
export async function attempt<Fields extends object = object>(
  otherwise: string,
  work: () => Promise<Fields | void> | Fields | void,
): Promise<IpcResult<Fields>> {
  try {
    return { ok: true, ...((await work()) as Fields) }
  } catch (error) {
    return { ok: false, error: shownText(error, otherwise) }
  }
}
