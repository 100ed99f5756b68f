import { COUNTS, LONGEST_FILE_NAME } from '../../shared/cloud/limits.ts'
import type { FileLabel } from '../../shared/cloud/room.ts'
import { type FileMeta, isStoreError } from '../../shared/store/index.ts'
import { clip } from '../../shared/text/clip.ts'
import { parseHlc } from '../clock.ts'
import type { PersonalHost } from '../hosts/personal.ts'
import { SerialQueues } from '../queue.ts'
import { placeOf } from './drafts/place.ts'
import type { CloudLinks } from './links.ts'
import { refusalCode } from './refusals.ts'

/** The service will say the same to this name for ever. */
const FOR_GOOD: ReadonlySet<unknown> = new Set(['forbidden', 'invalid', 'not_found', 'gone'])

/** ms that a name may take to the service before it is sent anew. */
const PATIENCE = 30_000

/** When a file got its name here, by this computer's clock. */
const givenAt = (meta: FileMeta): number | undefined => parseHlc(meta._clk.name ?? '')?.ms

/** Keeps what is written on the files of this computer in line with the service, in both directions. */
export class FileLabels {
  /** Two names that are on their way at once may arrive in any order. */
  readonly #sending = new SerialQueues()
  readonly #following = new SerialQueues()
  /** How many names of a file went from here to the service. */
  readonly #told = new Map<string, number>()

  constructor(
    private readonly host: PersonalHost,
    private readonly links: CloudLinks,
  ) {}

  /** Whoever hears from the service how a file is called, or that it was thrown away, says it here. */
  follow(fileKey: string, label: FileLabel): Promise<void> {
    const told = this.#told.get(fileKey)
    return this.#following.of(fileKey).run(() => this.#follow(fileKey, label, told))
  }

  /** `told`: how many names the service had from here when it said this. */
  async #follow(fileKey: string, label: FileLabel, told: number | undefined): Promise<void> {
    const { host, links } = this
    // what was said before a name from here arrived isn't the last word
    await this.#sending.of(fileKey).idle()
    const known = host.getMeta(fileKey)
    if (!known) return
    if (label.name !== known.name && this.#sentOf(known) && (await this.#isOvertaken(known)))
      await this.#noteSent(known)
    const isOutdated = label.name !== known.name && this.#told.get(fileKey) !== told
    const now = isOutdated ? await this.#nameNow(known) : label.name
    const meta = host.getMeta(fileKey)
    if (!meta) return
    // it may have got another one here meanwhile
    const name = isOutdated && meta.name !== known.name ? meta.name : now
    const isUnsent = this.#sentOf(meta) !== undefined
    if (isUnsent) await this.send(fileKey)
    const { trashedAt, mainTrashedAt = null } = label
    const patch: Partial<FileMeta> = {}
    if (!isUnsent && name !== meta.name) patch.name = name
    // only a draft goes to this computer's own Trash, which closes its tab: others go on with their work
    if (placeOf(meta)) {
      const isInTrashedFolder = host.trashedAt({ ...meta, trashedAt: null }) !== null
      // one that lies there with its folder comes back with it
      const isThere = trashedAt !== null && meta.trashedAt === null && isInTrashedFolder
      if (trashedAt !== meta.trashedAt && !isThere) patch.trashedAt = trashedAt
      // somebody took it out on another computer, where it has no folder
      if (trashedAt === null && isInTrashedFolder) patch.folderId = null
    }
    if (Object.keys(patch).length > 0) await host.patchMeta(fileKey, patch)
    links.noteTrashed(fileKey, { trashed: trashedAt !== null, mainTrashed: mainTrashedAt !== null })
  }

  /** The same from a list of files in the cloud. What the room of one says is newer. */
  async listed(files: readonly ({ key: string } & FileLabel)[]): Promise<void> {
    const { links, host } = this
    for (const file of files) {
      const fileKey = links.copyOf(file.key)
      if (fileKey === null || links.live(fileKey)?.connection === 'live') continue
      await this.follow(fileKey, file).catch((error) =>
        host.log('warn', `${fileKey}: its new name isn't kept`, error),
      )
    }
  }

  /** The name that a shared file's copy got here, while the service doesn't have it. */
  unsentName(fileKey: string): string | null {
    const isUnsent = this.#sending.of(fileKey).busy || this.links.record(fileKey)?.renamed
    return isUnsent ? (this.host.getMeta(fileKey)?.name ?? null) : null
  }

  /** Sends the name that a file got here. Where the service can't be reached, it goes there before its own comes back. */
  send(fileKey: string): Promise<void> {
    return this.#sending.of(fileKey).run(() => this.#send(fileKey))
  }

  async #send(fileKey: string): Promise<void> {
    const { host, links } = this
    const meta = host.getMeta(fileKey)
    const key = meta && this.#keyOf(meta)
    if (!key) return
    const name = clip(meta.name, LONGEST_FILE_NAME)
    // the program may end before the service answers
    const sent = this.#sentOf(meta) ?? []
    if (!sent.includes(name)) await this.#keepSent(fileKey, () => [...sent, name])
    const ago = Math.max(0, host.now() - (givenAt(meta) ?? host.now()))
    const signal = AbortSignal.timeout(PATIENCE)
    const isUnsent = await links.client
      .call('PATCH /files/:key', { params: { key }, body: { name, ago }, signal })
      .then(
        () => false,
        (error) => !FOR_GOOD.has(refusalCode(error)),
      )
    this.#told.set(fileKey, (this.#told.get(fileKey) ?? 0) + 1)
    if (!isUnsent) await this.#noteSent(meta)
    // its room says when the service is back
    else if (!placeOf(meta)) links.join(fileKey)
  }

  /** The service has the name, and waits for none unless there is a newer one by now. */
  #noteSent({ fileKey, name }: FileMeta): Promise<void> {
    return this.#keepSent(fileKey, (now) => (now.name === name ? undefined : this.#sentOf(now)))
  }

  async #keepSent(fileKey: string, sentOf: (now: FileMeta) => string[] | undefined): Promise<void> {
    const { host, links } = this
    const meta = host.getMeta(fileKey)
    const record = links.record(fileKey)
    if (meta && placeOf(meta))
      await host.patchMeta(fileKey, (now) => {
        const place = placeOf(now)
        return place && { cloud: { ...place, renamed: sentOf(now) } }
      })
    else if (meta && record) {
      record.renamed = sentOf(meta)
      await links.keep()
    }
  }

  /** Somebody renamed the file after it got its name here, which was still to be sent. */
  async #isOvertaken(meta: FileMeta): Promise<boolean> {
    const key = this.#keyOf(meta)
    const given = givenAt(meta)
    if (!key || given === undefined) return false
    const query = { kinds: 'named', limit: String(COUNTS.page) }
    const asked = this.host.now()
    const { events, now } = await this.links.client
      .call('GET /files/:key/activity', { params: { key }, query })
      .catch((error) => {
        // unsure, an older name stays here until the next time
        if (isStoreError(error) && error.code === 'offline') throw error
        return { events: [], now: undefined }
      })
    // clocks of computers may be minutes off; the service read its own about halfway between question and answer
    const ahead = now === undefined ? 0 : now - (asked + this.host.now()) / 2
    const last = events.find(({ action }) => action === 'renamed')
    // an earlier name from here may have arrived after the next was given
    if (!last || this.#sentOf(meta)?.includes(last.detail ?? '')) return false
    return last.at > given + ahead
  }

  /** What the service calls a file by now; where it can't say, that is its name here. */
  async #nameNow(meta: FileMeta): Promise<string> {
    const key = this.#keyOf(meta)
    const info =
      key && (await this.links.client.call('GET /files/:key', { params: { key } }).catch(() => null))
    return info ? info.name : meta.name
  }

  #keyOf(meta: FileMeta): string | null {
    return placeOf(meta)?.key ?? this.links.record(meta.fileKey)?.key ?? null
  }

  /** Undefined where the service has the file's name. */
  #sentOf(meta: FileMeta): string[] | undefined {
    return (placeOf(meta) ?? this.links.record(meta.fileKey))?.renamed
  }
}
