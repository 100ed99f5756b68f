import type { Draft } from '../../../shared/cloud/records.ts'
import { StoreError } from '../../../shared/store/index.ts'
import { parseHlc } from '../../clock.ts'
import type { DraftsHost } from '../../hosts/drafts-host.ts'
import type { SerialQueue } from '../../serial-queue.ts'
import type { LocalCopies } from '../copies/copies.ts'
import type { LinkRecord } from '../link-record.ts'
import type { CloudLinks } from '../links.ts'
import { sha1Hex } from '../schemas.ts'
import { type DraftState, draftStateOf } from './draft-state.ts'

/**
 * Number of hexadecimal digits in a draft's key that identify the user and the lost file, a shared file to which the
 * user has lost access.
 */
const NAME_LENGTH = 20
/**
 * Matches the key of a draft that was created from the local copy of a lost file. The key begins with digits for the
 * user and the file, followed by the number of the copy's last change.
 */
const DRAFT_KEY_PREFIX = /^([0-9a-f]{20})_(\d+)-/

/**
 * Returns the beginning of the key for a draft that is created from the local copy of a lost file. All devices of the
 * user get the same result if their copies contain the same changes.
 */
export async function draftKeyPrefix(
  uid: string,
  { key, since }: Pick<LinkRecord, 'key' | 'since'>,
): Promise<string> {
  const name = await sha1Hex(new TextEncoder().encode(`${uid} ${key}`))
  return `${name.slice(0, NAME_LENGTH)}_${since}`
}

/**
 * Finds a draft that another device has created from the same lost file and that makes the draft `draftKey`
 * superfluous. The other device's copy must be at least as new. If both drafts are registered, the older draft is kept.
 */
export function findEarlierDuplicate(draftKey: string, drafts: readonly Draft[]): Draft | null {
  const [, name, since] = DRAFT_KEY_PREFIX.exec(draftKey) ?? []
  const own = drafts.find((draft) => draft.key === draftKey)
  const isOlder = ({ key: other, createdAt }: Draft) =>
    !own || createdAt < own.createdAt || (createdAt === own.createdAt && other < draftKey)
  const isTwin = (draft: Draft) => {
    const [, otherName, otherSince] = DRAFT_KEY_PREFIX.exec(draft.key) ?? []
    return draft.key !== draftKey && otherName === name && Number(otherSince) >= Number(since)
  }
  return (name && drafts.find((draft) => isTwin(draft) && isOlder(draft))) || null
}

/**
 * When a user loses access to a shared file, several of their devices may have a copy of it. If the user hasn't changed
 * the copies, one draft is enough: the first device makes it, and the others use the same one.
 */
export class LostFileDrafts {
  constructor(
    private readonly host: DraftsHost,
    private readonly links: CloudLinks,
    private readonly copies: LocalCopies,
    /** Returns the queue in which a file's document is downloaded and removed. */
    private readonly lineOf: (fileKey: string) => SerialQueue,
    /** Loads the list of drafts again soon, because another device may just be making the draft. */
    private readonly lookAgain: () => void,
  ) {}

  /**
   * Returns the fields that mark an unchanged copy when the user has lost access to the file. Returns no fields if the
   * user has changed the copy.
   */
  async fieldsForUnchangedCopy(
    fileKey: string,
    uid: string,
    record: LinkRecord,
  ): Promise<Partial<DraftState>> {
    const { host, links } = this
    // read the journal's last entry first, so that any later change is noticed
    const spare = await host.lastChangeSeq(fileKey).catch(() => null)
    if (spare === null || record.role === 'owner') return {}
    if (await links.hasUnsentChangesOrImages(fileKey, true).catch(() => true)) return {}
    return { key: links.newRoomKey(await draftKeyPrefix(uid, record)), spare }
  }

  /** Whether a marked copy is still unchanged, which means that it wasn't edited, renamed or moved to the trash. */
  async isStillUnchanged(fileKey: string): Promise<boolean> {
    const { host } = this
    const meta = host.getMeta(fileKey)
    const spare = meta && draftStateOf(meta)?.spare
    if (!meta || spare == null || host.trashedAt(meta) !== null) return false
    const changedAt = (field: 'name' | 'cloud') => parseHlc(meta._clk[field] ?? '')?.ms ?? 0
    return changedAt('name') <= changedAt('cloud') && (await host.lastChangeSeq(fileKey)) === spare
  }

  /**
   * Returns the key of the draft that another device has already created from the same lost file, or null. Also returns
   * null if that draft is already in use on this device, so that the copy stays a separate file.
   */
  async findDraftOfOtherDevice(draftKey: string): Promise<string | null> {
    const list = await this.links.client.call('GET /me/drafts', {}).catch(() => null)
    const twin = list && findEarlierDuplicate(draftKey, list.drafts)
    return twin && this.links.localFileKeyOf(twin.key) === null ? twin.key : null
  }

  /**
   * Deletes the draft that this device has just registered, because another device has created one first. Always
   * throws, to stop the upload.
   */
  async deleteDuplicateAndThrow(draftKey: string): Promise<never> {
    await this.#deleteEmptyDraft(draftKey)
    this.lookAgain()
    throw new StoreError('conflict', 'another computer makes this draft')
  }

  /** Deletes a draft at the service if it has no content yet. */
  async #deleteEmptyDraft(key: string): Promise<void> {
    const asked = { params: { key }, query: { empty: '1' } } as const
    await this.links.client.call('DELETE /files/:key', asked).catch(() => {})
  }

  /**
   * Replaces a copy's document with the draft that another device has made. Returns false if the copy is open, or if
   * the draft isn't uploaded yet.
   */
  async replaceWithDraft(fileKey: string, draftState: DraftState, draftKey: string): Promise<boolean> {
    const { host, links, copies } = this
    if (host.isOpen(fileKey)) return false
    // the user may open the copy while the draft is being downloaded, and then keeps it
    const inPlace = (fill: () => Promise<void>) =>
      this.lineOf(fileKey).run(async () => {
        const isFree = !host.isOpen(fileKey) && (await this.isStillUnchanged(fileKey))
        if (!isFree || links.localFileKeyOf(draftKey) !== null)
          throw new StoreError('conflict', 'somebody works in it')
        await fill()
        await host.patchMeta(fileKey, { cloud: { uid: draftState.uid, key: draftKey } })
      })
    try {
      await copies.downloadListedFile(fileKey, draftKey, undefined, inPlace)
    } catch (error) {
      host.log('info', `cloud: ${fileKey} didn't become the draft that another computer made`, error)
      this.lookAgain()
      return false
    }
    if (draftState.key) await this.#deleteEmptyDraft(draftState.key)
    // the list may already show the draft as a second file, which the next synchronisation removes
    this.lookAgain()
    return true
  }
}
