import { COUNTS, LONGEST_FILE_NAME } from '../../shared/cloud/limits.ts'
import type { FileLabel } from '../../shared/cloud/room.ts'
import { type FileMeta, isStoreError } from '../../shared/store/index.ts'
import { clip } from '../../shared/text/clip.ts'
import { parseHlc } from '../clock.ts'
import type { PersonalHost } from '../hosts/personal.ts'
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
  readonly #sending = new Map<string, Promise<void>>()
  /** Names that went out since the service surely had a file's last one: they may arrive after the next was given. */
  readonly #tried = new Map<string, Set<string>>()

  constructor(
    private readonly host: PersonalHost,
    private readonly links: CloudLinks,
  ) {}

  /** Whoever hears from the service how a file is called, or that it was thrown away, says it here. */
  async follow(fileKey: string, label: FileLabel): Promise<void> {
    const { host, links } = this
    // what was said before a name from here arrived isn't the last word
    await this.#sending.get(fileKey)
    const known = host.getMeta(fileKey)
    if (!known) return
    if (label.name !== known.name && this.#isUnsent(known) && (await this.#isOvertaken(known))) {
      this.#tried.delete(fileKey)
      await this.#noteUnsent(known, false)
    }
    const meta = host.getMeta(fileKey)
    if (!meta) return
    const isUnsent = this.#isUnsent(meta)
    if (isUnsent) await this.send(fileKey)
    const { name, trashedAt, mainTrashedAt = null } = label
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
    const isUnsent = this.#sending.has(fileKey) || this.links.record(fileKey)?.renamed
    return isUnsent ? (this.host.getMeta(fileKey)?.name ?? null) : null
  }

  /** Sends the name that a file got here. Where the service can't be reached, it goes there before its own comes back. */
  send(fileKey: string): Promise<void> {
    const earlier = this.#sending.get(fileKey)
    const sending = (earlier ? this.#sendBehind(fileKey, earlier) : this.#send(fileKey)).finally(() => {
      if (this.#sending.get(fileKey) === sending) this.#sending.delete(fileKey)
    })
    this.#sending.set(fileKey, sending)
    return sending
  }

  /** Two names that are on their way at once may arrive in any order. */
  async #sendBehind(fileKey: string, earlier: Promise<void>): Promise<void> {
    const meta = this.host.getMeta(fileKey)
    // the program may end before it is this one's turn
    if (meta && this.#keyOf(meta)) await this.#noteUnsent(meta, true)
    await earlier.catch(() => {})
    await this.#send(fileKey)
  }

  async #send(fileKey: string): Promise<void> {
    const { host, links } = this
    const meta = host.getMeta(fileKey)
    const key = meta && this.#keyOf(meta)
    if (!key) return
    const name = clip(meta.name, LONGEST_FILE_NAME)
    const ago = Math.max(0, host.now() - (givenAt(meta) ?? host.now()))
    const signal = AbortSignal.timeout(PATIENCE)
    this.#tried.set(fileKey, (this.#tried.get(fileKey) ?? new Set()).add(name))
    const isUnsent = await links.client
      .call('PATCH /files/:key', { params: { key }, body: { name, ago }, signal })
      .then(
        () => false,
        (error) => !FOR_GOOD.has(refusalCode(error)),
      )
    if (!isUnsent && host.getMeta(fileKey)?.name === meta.name) this.#tried.delete(fileKey)
    await this.#noteUnsent(meta, isUnsent)
  }

  /** Whether a name from here waits for the service: unless there is a newer one by now, which has its own way. */
  async #noteUnsent({ fileKey, name }: FileMeta, isUnsent: boolean): Promise<void> {
    const { host, links } = this
    const now = host.getMeta(fileKey)
    if (now?.name !== name || this.#isUnsent(now) === isUnsent) return
    const place = placeOf(now)
    if (place) {
      const { renamed: _, ...rest } = place
      await host.patchMeta(fileKey, { cloud: isUnsent ? { ...rest, renamed: true } : rest })
      return
    }
    const record = links.record(fileKey)
    if (!record) return
    if (isUnsent) record.renamed = true
    else delete record.renamed
    await links.keep()
    // its room says when the service is back
    if (isUnsent) links.join(fileKey)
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
    if (!last || this.#tried.get(meta.fileKey)?.has(last.detail ?? '')) return false
    return last.at > given + ahead
  }

  #keyOf(meta: FileMeta): string | null {
    return placeOf(meta)?.key ?? this.links.record(meta.fileKey)?.key ?? null
  }

  #isUnsent(meta: FileMeta): boolean {
    const { renamed } = placeOf(meta) ?? this.links.record(meta.fileKey) ?? {}
    return renamed === true
  }
}
