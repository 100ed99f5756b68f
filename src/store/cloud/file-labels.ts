import { COUNTS, LONGEST_FILE_NAME } from '../../shared/cloud/limits.ts'
import type { FileLabel } from '../../shared/cloud/room.ts'
import { type FileMeta, isStoreError } from '../../shared/store/index.ts'
import { truncateText } from '../../shared/text/truncate.ts'
import { parseHlc } from '../clock.ts'
import type { DraftsHost } from '../hosts/drafts-host.ts'
import { SerialQueues } from '../serial-queue.ts'
import { draftStateOf } from './drafts/draft-state.ts'
import type { CloudLinks } from './links.ts'
import { refusalCode } from './refusals.ts'

/** Error codes with which the service permanently rejects a file's name. The name isn't sent again then. */
const PERMANENT_REFUSALS: ReadonlySet<unknown> = new Set(['forbidden', 'invalid', 'not_found', 'gone'])

/** Time in ms after which a request that renames a file is given up, to be sent again later. */
const RENAME_TIMEOUT = 30_000

/** Returns when a file was last renamed, in ms since 1970 according to this device's clock. */
const renamedAt = (meta: FileMeta): number | undefined => parseHlc(meta._clk.name ?? '')?.ms

/** Synchronises the names of files, and whether they are in the trash, between this device and the service. */
export class FileLabels {
  /** One queue for each file, because two renames in flight at once could arrive in the wrong order. */
  readonly #sendQueues = new SerialQueues()
  /** One queue for each file, in which names and trash states from the service are applied. */
  readonly #following = new SerialQueues()
  /** How often this device has sent each file's name to the service. */
  readonly #told = new Map<string, number>()

  constructor(
    private readonly host: DraftsHost,
    private readonly links: CloudLinks,
  ) {}

  /** Applies a name and trash state from the service to the local file. */
  follow(fileKey: string, label: FileLabel): Promise<void> {
    const told = this.#told.get(fileKey)
    return this.#following.getOrCreateQueue(fileKey).run(() => this.#follow(fileKey, label, told))
  }

  /**
   * Applies a name and trash state from the service. `told` is how often this device had sent the file's name when they
   * arrived. If it has sent the name again since, the received name is outdated.
   */
  async #follow(fileKey: string, label: FileLabel, told: number | undefined): Promise<void> {
    const { host, links } = this
    // the label may be older than a name that is just being sent, so wait until the service has that
    await this.#sendQueues.getOrCreateQueue(fileKey).idle()
    const known = host.getMeta(fileKey)
    if (!known) return
    if (label.name !== known.name && this.#unconfirmedNames(known) && (await this.#isRenamedSince(known)))
      await this.#markNameSent(known)
    const isOutdated = label.name !== known.name && this.#told.get(fileKey) !== told
    const now = isOutdated ? await this.#requestName(known) : label.name
    const meta = host.getMeta(fileKey)
    if (!meta) return
    // the user may have renamed the file again while the request was running
    const name = isOutdated && meta.name !== known.name ? meta.name : now
    const isUnsent = this.#unconfirmedNames(meta) !== undefined
    if (isUnsent) await this.send(fileKey)
    const { trashedAt, mainTrashedAt = null } = label
    const patch: Partial<FileMeta> = {}
    if (!isUnsent && name !== meta.name) patch.name = name
    // Only drafts are moved to this device's trash, because that closes their tabs. Other users can go on working in a
    // shared file.
    if (draftStateOf(meta)) {
      const isInTrashedFolder = host.trashedAt({ ...meta, trashedAt: null }) !== null
      // If the file is in the trash only because its folder is, don't move the file itself there. It is then restored
      // together with the folder.
      const isThere = trashedAt !== null && meta.trashedAt === null && isInTrashedFolder
      if (trashedAt !== meta.trashedAt && !isThere) patch.trashedAt = trashedAt
      // the file was restored on another device, so it must leave its folder, which is still in the trash here
      if (trashedAt === null && isInTrashedFolder) patch.folderId = null
    }
    if (Object.keys(patch).length > 0) await host.patchMeta(fileKey, patch)
    links.setTrashState(fileKey, { trashed: trashedAt !== null, mainTrashed: mainTrashedAt !== null })
  }

  /**
   * Applies the names and trash states from a list of files at the service. Connected files are skipped, since they
   * receive newer ones through their connection.
   */
  async applyListedLabels(files: readonly ({ key: string } & FileLabel)[]): Promise<void> {
    const { links, host } = this
    for (const file of files) {
      const fileKey = links.localFileKeyOf(file.key)
      if (fileKey === null || links.connectionOf(fileKey)?.connection === 'live') continue
      await this.follow(fileKey, file).catch((error) =>
        host.log('warn', `${fileKey}: its new name isn't kept`, error),
      )
    }
  }

  /** Returns a shared file's local name if the service doesn't have it yet, else null. */
  unsentName(fileKey: string): string | null {
    const isUnsent = this.#sendQueues.getOrCreateQueue(fileKey).busy || this.links.record(fileKey)?.renamed
    return isUnsent ? (this.host.getMeta(fileKey)?.name ?? null) : null
  }

  /**
   * Sends a file's local name to the service. If the service can't be reached, the name is sent again before any name
   * from the service is applied.
   */
  send(fileKey: string): Promise<void> {
    return this.#sendQueues.getOrCreateQueue(fileKey).run(() => this.#send(fileKey))
  }

  async #send(fileKey: string): Promise<void> {
    const { host, links } = this
    const meta = host.getMeta(fileKey)
    const key = meta && this.#serviceKeyOf(meta)
    if (!key) return
    const name = truncateText(meta.name, LONGEST_FILE_NAME)
    // save the name before sending it, since the program may end before the service responds
    const sent = this.#unconfirmedNames(meta) ?? []
    if (!sent.includes(name)) await this.#saveSentNames(fileKey, () => [...sent, name])
    const ago = Math.max(0, host.now() - (renamedAt(meta) ?? host.now()))
    const signal = AbortSignal.timeout(RENAME_TIMEOUT)
    const isUnsent = await links.client
      .call('PATCH /files/:key', { params: { key }, body: { name, ago }, signal })
      .then(
        () => false,
        (error) => !PERMANENT_REFUSALS.has(refusalCode(error)),
      )
    this.#told.set(fileKey, (this.#told.get(fileKey) ?? 0) + 1)
    if (!isUnsent) await this.#markNameSent(meta)
    // connect the file, so that it notices when the service can be reached again
    else if (!draftStateOf(meta)) links.connect(fileKey)
  }

  /**
   * Records that the service has the file's current name. If the file has been renamed again in the meantime, the newer
   * name stays marked as unsent.
   */
  #markNameSent({ fileKey, name }: FileMeta): Promise<void> {
    return this.#saveSentNames(fileKey, (now) =>
      now.name === name ? undefined : this.#unconfirmedNames(now),
    )
  }

  async #saveSentNames(fileKey: string, sentOf: (now: FileMeta) => string[] | undefined): Promise<void> {
    const { host, links } = this
    const meta = host.getMeta(fileKey)
    const record = links.record(fileKey)
    if (meta && draftStateOf(meta))
      await host.patchMeta(fileKey, (now) => {
        const place = draftStateOf(now)
        return place && { cloud: { ...place, renamed: sentOf(now) } }
      })
    else if (meta && record) {
      record.renamed = sentOf(meta)
      await links.saveLinks()
    }
  }

  /**
   * Whether a user renamed the file at the service after it was renamed here. The local name, which wasn't sent yet,
   * is outdated then.
   */
  async #isRenamedSince(meta: FileMeta): Promise<boolean> {
    const key = this.#serviceKeyOf(meta)
    const given = renamedAt(meta)
    if (!key || given === undefined) return false
    const query = { kinds: 'named', limit: String(COUNTS.page) }
    const asked = this.host.now()
    const { events, now } = await this.links.client
      .call('GET /files/:key/activity', { params: { key }, query })
      .catch((error) => {
        // offline, the comparison has to wait; after any other error, the local name counts as the newer one
        if (isStoreError(error) && error.code === 'offline') throw error
        return { events: [], now: undefined }
      })
    // Clocks of devices may be minutes apart. The service read its clock about halfway between request and response.
    const ahead = now === undefined ? 0 : now - (asked + this.host.now()) / 2
    const last = events.find(({ action }) => action === 'renamed')
    // the last rename may itself come from this device and have arrived late
    if (!last || this.#unconfirmedNames(meta)?.includes(last.detail ?? '')) return false
    return last.at > given + ahead
  }

  /** Requests a file's current name from the service. Returns the local name if that fails. */
  async #requestName(meta: FileMeta): Promise<string> {
    const key = this.#serviceKeyOf(meta)
    const info =
      key && (await this.links.client.call('GET /files/:key', { params: { key } }).catch(() => null))
    return info ? info.name : meta.name
  }

  #serviceKeyOf(meta: FileMeta): string | null {
    return draftStateOf(meta)?.key ?? this.links.record(meta.fileKey)?.key ?? null
  }

  /**
   * Returns the names that this device has sent for a file since the service last confirmed one. Undefined if the
   * service has the current name.
   */
  #unconfirmedNames(meta: FileMeta): string[] | undefined {
    return (draftStateOf(meta) ?? this.links.record(meta.fileKey))?.renamed
  }
}
