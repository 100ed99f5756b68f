import type { Draft, FileInfo } from '../../../shared/cloud/records.ts'
import type { FileMeta } from '../../../shared/store/index.ts'
import type { DraftsHost } from '../../hosts/drafts-host.ts'
import { locationOf } from '../copies/file-location.ts'
import type { FileLabels } from '../file-labels.ts'
import type { CloudLinks } from '../links.ts'
import { refusalCode } from '../refusals.ts'
import { draftStateOf, isRegistered } from './draft-state.ts'

/**
 * Returns the fields that make the next synchronisation register a draft again, or null if that isn't necessary. It is
 * necessary if the program ended after the draft was registered but before its link was saved.
 */
export function registrationRetryPatch(meta: FileMeta, links: CloudLinks): Pick<FileMeta, 'cloud'> | null {
  const place = draftStateOf(meta)
  if (!isRegistered(place) || place.remote || place.onlyHere || links.record(meta.fileKey)) return null
  return { cloud: { uid: place.uid, key: place.key, pendingCreate: true } }
}

/** Updates the records of drafts on this device from the service's list of drafts. */
export class DraftListUpdate {
  readonly #leaving = new Map<string, Promise<void>>()

  constructor(
    private readonly host: DraftsHost,
    private readonly links: CloudLinks,
    private readonly labels: FileLabels,
    private readonly isSharing: (fileKey: string) => boolean,
  ) {}

  /**
   * Applies a list of drafts from the service. `isCurrent` tells whether the list's account is still signed in. `isOld`
   * tells whether a draft was renamed or moved on this device since the list was requested.
   */
  async take(
    uid: string,
    listed: readonly Draft[],
    isCurrent: () => boolean,
    isOld: (fileKey: string) => boolean,
  ): Promise<void> {
    const own = new Map<string, FileMeta>()
    const reserved = new Set<string>()
    for (const meta of this.host.metas()) {
      const place = draftStateOf(meta)
      if (place?.uid !== uid || place.key === null) continue
      if (place.pendingCreate) reserved.add(place.key)
      else own.set(place.key, await this.#removeDuplicate(meta, own.get(place.key)))
    }
    for (const draft of listed) {
      if (!isCurrent()) return
      const meta = own.get(draft.key)
      own.delete(draft.key)
      if (meta && isOld(meta.fileKey)) continue
      if (meta) await this.#update(meta, draft)
      else if (!reserved.has(draft.key)) await this.#add(uid, draft)
    }
    for (const meta of own.values()) {
      if (!isCurrent()) return
      if (isOld(meta.fileKey)) continue
      await this.handleMissingDraft(meta).catch((error) =>
        this.host.log('warn', `cloud: what became of ${meta.fileKey} is unknown`, error),
      )
    }
  }

  /**
   * If two records were created for the same draft at the same time, deletes the record without a document and returns
   * the other record. If both have a document, returns the record that lists show.
   */
  async #removeDuplicate(meta: FileMeta, other: FileMeta | undefined): Promise<FileMeta> {
    if (!other) return meta
    const duplicate = [meta, other].find((each) => draftStateOf(each)!.remote)
    if (!duplicate) return this.links.replacementOf(meta.fileKey) === other.fileKey ? other : meta
    const remaining = duplicate === meta ? other : meta
    await this.host.deleteDuplicate(duplicate.fileKey, remaining.fileKey)
    return remaining
  }

  async #update(meta: FileMeta, draft: Draft): Promise<void> {
    const { fileKey } = meta
    const place = draftStateOf(meta)!
    const again = this.isSharing(fileKey) ? null : registrationRetryPatch(meta, this.links)
    if (again) return this.host.patchMeta(fileKey, again)
    await this.labels.follow(fileKey, draft)
    const patch: Partial<FileMeta> = {}
    if (place.remote && draft.updatedAt > meta.updatedAt) patch.updatedAt = draft.updatedAt
    if (draft.editorType === 'buzz' && meta.editorType !== 'buzz') patch.editorType = 'buzz'
    else if (meta.editorType === 'buzz' && draft.editorType !== 'buzz')
      void this.links.client
        .call('PATCH /files/:key', { params: { key: draft.key }, body: { editorType: 'buzz' } })
        .catch(() => {})
    if (Object.keys(patch).length > 0) await this.host.patchMeta(fileKey, patch)
  }

  async #add(uid: string, draft: Draft): Promise<void> {
    const { host, links } = this
    const { key, name, trashedAt, createdAt, updatedAt, editorType } = draft
    const copy = links.localFileKeyOf(key)
    const known = copy === null ? null : host.getMeta(copy)
    if (!known) {
      await host.addRemote({
        name,
        createdAt,
        updatedAt,
        trashedAt,
        editorType,
        cloud: { uid, key, remote: true },
      })
    } else if (!known.space || (await this.#isInNoOrg(key)))
      await host.patchMeta(known.fileKey, {
        cloud: { uid, key },
        name,
        trashedAt,
        folderId: null,
        space: null,
      })
  }

  /**
   * Whether a file is in no organisation. If the list of drafts contains a file that this device shows in an
   * organisation, either the organisation was deleted, or the list was requested before the file was moved there.
   */
  async #isInNoOrg(key: string): Promise<boolean> {
    const { org } = await this.links.client.call('GET /files/:key', { params: { key } })
    return !org
  }

  /**
   * Handles a draft that is missing in the service's list. It is only removed if the service confirms that the file is
   * gone. The draft's connection and the list may report this at the same moment, but it is handled only once: a second
   * run would find a copy without a link and take it for unsent work.
   */
  handleMissingDraft(meta: FileMeta): Promise<void> {
    const { fileKey } = meta
    const leaving =
      this.#leaving.get(fileKey) ?? this.#missing(meta).finally(() => this.#leaving.delete(fileKey))
    this.#leaving.set(fileKey, leaving)
    return leaving
  }

  async #missing(meta: FileMeta): Promise<void> {
    const { host, links } = this
    const { fileKey } = meta
    const place = draftStateOf(meta)!
    const params = { key: place.key! }
    const info = await links.client.call('GET /files/:key', { params }).catch((error) => {
      const code = refusalCode(error)
      // `not_found` may mean that the service lost the draft when it was restored from a backup. If the document isn't
      // on this device either, the draft can't be recovered.
      if (code === 'gone' || (code === 'not_found' && place.remote)) return null
      throw error
    })
    const now = host.getMeta(fileKey)
    if (!now || draftStateOf(now)?.key !== place.key) return
    if (info) return this.#elsewhere(meta, info)
    if (host.isOpen(fileKey)) return
    if (place.remote) return host.deleteFile(fileKey)
    const hasOwnWork = !links.record(fileKey) || (await links.hasUnsentChangesOrImages(fileKey))
    await links.unlink(fileKey)
    // Changes that the service lacked become a new draft. Everything else goes to the trash, where the user can restore
    // it.
    if (hasOwnWork)
      await host.patchMeta(fileKey, { cloud: { uid: place.uid, key: null, pendingCreate: true } })
    else
      await host.patchMeta(fileKey, {
        cloud: { uid: place.uid, key: null, onlyHere: true },
        trashedAt: meta.trashedAt ?? host.now(),
      })
  }

  /**
   * Updates the record of a file that isn't a draft any more. It was moved to an organisation or given to another
   * user, or it is a branch.
   */
  async #elsewhere(meta: FileMeta, info: FileInfo): Promise<void> {
    const { host, links } = this
    const { fileKey } = meta
    if (info.role === 'owner' && !info.org && !info.branch) return
    if (draftStateOf(meta)!.remote) return host.deleteFile(fileKey)
    const link = links.record(fileKey)
    if (link) {
      // with the old role, the file would become a draft again
      link.role = info.role
      if (info.branch) link.isBranch = true
      await links.saveLinks()
    }
    const { space = null, invitedTo = null } = locationOf(info)
    await host.patchMeta(fileKey, { cloud: null, folderId: null, trashedAt: null, space, invitedTo })
  }
}
