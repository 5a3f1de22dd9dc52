import { CLIP_FLAGS, type ClipFlag, type ClipFlags, type ItemMetadata } from '../../packages/shared/clip.ts'
import type { FlagChanges } from '../../packages/shared/cloud-clip-document.ts'
import { clipContentEventAt } from '../../packages/shared/shelf-rules.ts'

/**
 * Two devices change the same thing without knowing of each other. What stays? Every part of sync asks here.
 *
 * | One device               | The other one meanwhile            | On all devices then                 |
 * | ------------------------ | ---------------------------------- | ----------------------------------- |
 * | deletes a clip           | copies, restores or pins it        | the clip is there                   |
 * | deletes a clip           | only has it, or finds its title    | the clip is in Recently Deleted     |
 * | deletes a pinned clip    | knows of the pin, too              | the clip is in Recently Deleted     |
 * | clears its history       | copies something                   | only the new copy is there          |
 * | copies a text formatted  | has it formatted otherwise         | the newest copy's formatting        |
 * | pins a clip              | makes it no longer a favourite     | it is pinned, and no favourite      |
 * | pins a clip              | takes its pin off                  | what the account heard of last      |
 * | changes a snippet        | changes it, too                    | the later change                    |
 * | removes a snippet        | changes it                         | the snippet is gone                 |
 *
 * Collections, their members and the website rules go like snippets. How it is told what the other device knew:
 *
 * 1. By what the account had, and the device had heard of it, when the user did something. A copy, a pin or a restore
 *    that the account has not had yet is news. So is a change on top of the version that the account still has. A clip's
 *    document names the last change of pin and favourite that the account has had from each device.
 * 2. By the name of a clip's last use (`use`) and the server's time of it (`usedAt`): a repetition is no new copy.
 * 3. By the clocks of the two devices only where nothing else is known: both changed the same snippet, a device joins the
 *    account, or a document was written by an older version.
 */

/** What the account's document says of the uses of its clip. */
export interface KnownUses extends ClipFlags {
  createdAt: number
  contentEventAt: number
  restoredAt: number
  deletedAt: number | null
  /** By device. */
  flagChanges: Record<string, FlagChanges>
  /** Names the last use; empty in documents of older versions. */
  use: string
  /** The server's time of it; 0 likewise. */
  usedAt: number
}

/** What the user has done with a content on this device without the account having heard of it. */
export interface News {
  /** The name of a copy; null when the account has had the last one. */
  copy: string | null
  flags: FlagChanges
  isRestored: boolean
}

export const NO_NEWS: News = { copy: null, flags: {}, isRestored: false }

export const nameOfUse = (deviceId: string, at: number) => `${deviceId} ${at}`
const isOf = (deviceId: string, use: string) => use.startsWith(`${deviceId} `)

/** When the content was last copied or restored, by the clocks of the devices where that was. */
export const lastUse = ({ createdAt, contentEventAt, restoredAt }: KnownUses): number =>
  Math.max(clipContentEventAt(createdAt, contentEventAt), restoredAt)

const isKept = ({ isPinned, isFavorite }: ClipFlags) => isPinned || isFavorite

/** False when the answer to the write was lost: the account has that copy, and knows what happened to it since. */
const isNewCopy = ({ copy }: News, there: KnownUses | undefined) => copy !== null && copy !== there?.use

const isNewFlag = (flag: ClipFlag, { flags }: News, { flagChanges }: KnownUses) =>
  flags[flag] !== undefined && Object.values(flagChanges).every((heard) => heard[flag] !== flags[flag])

const isUnknownThere = (news: News, there: KnownUses) =>
  isNewCopy(news, there) || news.isRestored || CLIP_FLAGS.some((flag) => isNewFlag(flag, news, there))

/**
 * Pin and favourite, each by itself: as it is here if the account has yet to hear of the user's change, or lacks the clip;
 * else as the account has it.
 */
export function flagsOnAllDevices(here: ClipFlags, there: KnownUses | undefined, news: News): ClipFlags {
  const stays = (flag: ClipFlag) =>
    !there || there.deletedAt !== null || isNewFlag(flag, news, there) ? here[flag] : there[flag]
  return { isPinned: stays('isPinned'), isFavorite: stays('isFavorite') }
}

/** The newest copy's formatting, or the older one where that has none. */
export const formattingOnAllDevices = (
  here: ItemMetadata,
  there: (KnownUses & { metadata: ItemMetadata }) | null,
  news: News,
): Pick<ItemMetadata, 'html'> => {
  const [newest, older] = there && !isNewCopy(news, there) ? [there.metadata, here] : [here, there?.metadata]
  return { html: newest.html || older?.html }
}

/** Whether a clip that is live here may be written to the account, where the content may have been deleted. */
export function mayGoUp(
  here: { updatedAt: number } & ClipFlags,
  there: KnownUses | undefined,
  news: News,
  isJoining: boolean,
): boolean {
  if (!there || there.deletedAt === null || isUnknownThere(news, there)) return true
  // Whoever deleted it did not know of the pin, or would have taken it off.
  if (isKept(there) && isKept(here)) return true
  return isJoining && here.updatedAt > there.deletedAt
}

/** A deletion that waits for the account. */
interface WaitingDeletion {
  at: number
  /** The server's time up to which this device knew the account when the user deleted the clip. */
  seen?: number
  /** The clip was pinned or a favourite, as far as this device knew. */
  wasKept?: boolean
}

/** A deletion this fresh is for every copy of the content, however another device's clock goes. */
const JUST_NOW_MS = 5_000

/** Whether a deletion made here may reach the account; if not, another device wants the clip, and it comes back here. */
export function mayDeletionGoUp(
  { at, seen, wasKept = true }: WaitingDeletion,
  there: KnownUses,
  deviceId: string,
  now: number,
): boolean {
  if (isKept(there) && !wasKept) return false
  if (isOf(deviceId, there.use)) return true
  if (there.usedAt > 0 && seen !== undefined) return there.usedAt <= seen
  return lastUse(there) <= at || now - at < JUST_NOW_MS
}

/**
 * Up to which last use (`updatedAt`) the clips of a content go that the account says was deleted: Infinity for all of
 * them, -Infinity for none.
 */
export function deletedUpTo(there: KnownUses & { deletedAt: number }, news: News, isJoining: boolean): number {
  if (isUnknownThere(news, there) || isKept(there)) return -Infinity
  return isJoining ? Math.max(there.deletedAt, lastUse(there)) : Infinity
}

/**
 * What brings a clip back is dated after the deletion that it undoes, whatever the clocks say: the other devices tell by
 * it that the clip was wanted again.
 */
export const dateOfReturn = (there: KnownUses | undefined, now: number): number =>
  Math.max(now, (there?.deletedAt ?? 0) + 1, there?.restoredAt ?? 0)

/**
 * Whether a change of a snippet, a collection or a rule that waits here replaces what the account has: always when that
 * is still the version that the user changed. Otherwise two devices have changed it, and the later change stays.
 */
export const mayReplace = ({ at, over }: { at: number; over?: number }, changedThereAt: number): boolean =>
  changedThereAt === over || at > changedThereAt
