import type { Draft, FileInfo } from '../../../shared/cloud/records.ts'
import type { FileMeta } from '../../../shared/store/index.ts'
import type { PersonalHost } from '../../hosts/personal.ts'
import { standingOf } from '../copies/standing.ts'
import type { FileLabels } from '../labels.ts'
import type { CloudLinks } from '../links.ts'
import { refusalCode } from '../refusals.ts'
import { isRegistered, placeOf } from './place.ts'

/** What sends a draft once more, when a crash came between its registration and its link. */
export function registeredAnew(meta: FileMeta, links: CloudLinks): Pick<FileMeta, 'cloud'> | null {
  const place = placeOf(meta)
  if (!isRegistered(place) || place.remote || place.onlyHere || links.record(meta.fileKey)) return null
  return { cloud: { uid: place.uid, key: place.key, pendingCreate: true } }
}

/** Brings this computer's records in line with what the service lists of an account's drafts. */
export class DraftRefresh {
  readonly #leaving = new Map<string, Promise<void>>()

  constructor(
    private readonly host: PersonalHost,
    private readonly links: CloudLinks,
    private readonly labels: FileLabels,
    private readonly isSharing: (fileKey: string) => boolean,
  ) {}

  /**
   * `isCurrent` says whether the account is still the one that the list was read for, `isOld` whether a draft was
   * renamed or moved here since.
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
      const place = placeOf(meta)
      if (place?.uid !== uid || place.key === null) continue
      if (place.pendingCreate) reserved.add(place.key)
      else own.set(place.key, await this.#one(meta, own.get(place.key)))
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
      await this.missing(meta).catch((error) =>
        this.host.log('warn', `cloud: what became of ${meta.fileKey} is unknown`, error),
      )
    }
  }

  /** Of two entries for one draft, which came by its link and by the list at once, the one that is only listed goes. */
  async #one(meta: FileMeta, other: FileMeta | undefined): Promise<FileMeta> {
    if (!other) return meta
    const listed = [meta, other].find((each) => placeOf(each)!.remote)
    if (listed) await this.host.forget(listed.fileKey)
    return listed === meta ? other : meta
  }

  async #update(meta: FileMeta, draft: Draft): Promise<void> {
    const { fileKey } = meta
    const place = placeOf(meta)!
    const again = this.isSharing(fileKey) ? null : registeredAnew(meta, this.links)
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
    const copy = links.copyOf(key)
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
    } else if (!known.space || (await this.#cameBack(key)))
      await host.patchMeta(known.fileKey, {
        cloud: { uid, key },
        name,
        trashedAt,
        folderId: null,
        space: null,
      })
  }

  /** Files of a deleted organisation go back to their owners. One that was moved into a folder just now isn't back. */
  async #cameBack(key: string): Promise<boolean> {
    const { org } = await this.links.client.call('GET /files/:key', { params: { key } })
    return !org
  }

  /**
   * The service lists a draft no more. Only its clear word takes a file away from here. Its room and the list may say it at
   * once: the second would find a copy without a link, and take that for work which the cloud never had.
   */
  missing(meta: FileMeta): Promise<void> {
    const { fileKey } = meta
    const leaving =
      this.#leaving.get(fileKey) ?? this.#missing(meta).finally(() => this.#leaving.delete(fileKey))
    this.#leaving.set(fileKey, leaving)
    return leaving
  }

  async #missing(meta: FileMeta): Promise<void> {
    const { host, links } = this
    const { fileKey } = meta
    const place = placeOf(meta)!
    const params = { key: place.key! }
    const info = await links.client.call('GET /files/:key', { params }).catch((error) => {
      const code = refusalCode(error)
      // one that never had its document here may have been lost with what a service knew before it was restored
      if (code === 'gone' || (code === 'not_found' && place.remote)) return null
      throw error
    })
    const now = host.getMeta(fileKey)
    if (!now || placeOf(now)?.key !== place.key) return
    if (info) return this.#elsewhere(meta, info)
    if (host.isOpen(fileKey)) return
    if (place.remote) return host.forget(fileKey)
    const hasOwnWork = !links.record(fileKey) || (await links.holdsWork(fileKey))
    await links.unlink(fileKey)
    // what the cloud never had goes there as a new draft; the rest can be had back from the trash
    if (hasOwnWork)
      await host.patchMeta(fileKey, { cloud: { uid: place.uid, key: null, pendingCreate: true } })
    else
      await host.patchMeta(fileKey, {
        cloud: { uid: place.uid, key: null, onlyHere: true },
        trashedAt: meta.trashedAt ?? host.now(),
      })
  }

  /** It lies in an organisation now, or was given to somebody else: lists of theirs have it. Or it is a branch. */
  async #elsewhere(meta: FileMeta, info: FileInfo): Promise<void> {
    const { host, links } = this
    const { fileKey } = meta
    if (info.role === 'owner' && !info.org && !info.branch) return
    if (placeOf(meta)!.remote) return host.forget(fileKey)
    const link = links.record(fileKey)
    if (link) {
      // it would become a draft again
      link.role = info.role
      if (info.branch) link.isBranch = true
      await links.keep()
    }
    const { space = null, invitedTo = null } = standingOf(info)
    await host.patchMeta(fileKey, { cloud: null, folderId: null, trashedAt: null, space, invitedTo })
  }
}
