import type { Message } from '../../../shared/schema/index.ts'
import { isStoreError } from '../../../shared/store/index.ts'
import { eachOf } from '../../each-of.ts'
import type { Log } from '../../log.ts'
import type { Time } from '../link-host.ts'
import type { LinkRecord } from '../link-record.ts'
import type { CloudLinks } from '../links.ts'
import { aborted, isTransient } from '../retry.ts'
import { imageDownloadOrder } from './download-order.ts'
import {
  DOWNLOADS_AT_ONCE,
  type DownloadOptions,
  ImageDownloads,
  type ImageStore,
  imageFrom,
} from './downloads.ts'
import type { UploadTracker } from './tracker.ts'

/** ms that a colleague's change waits for its images. */
const SOON = 1000
/** ms that a file's way to the cloud waits for images that are still on their way here. */
const LEAVING_PATIENCE = 1000
/** ms in which images that come to a room are gathered: somebody may add a thousand at once. */
const GATHER = 300

export interface ImagesHost extends ImageStore {
  /** Null for a file that isn't here any more. */
  name(fileKey: string): string | null
  /** The images that a file shows; some that it doesn't any more do no harm. */
  shown(fileKey: string): Promise<readonly string[]>
  /** Gets an image out of an organisation's library, also of those that `fileKey` uses. Fails as `comes` does. */
  fromLibrary(sha1: string, fileKey?: string): Promise<boolean>
  /** Null for those that aren't here. */
  sizes(ids: string[]): Promise<(number | null)[]>
  time: Time
  log: Log
}

/** The images of shared files: what hasn't come is kept with the file's link, and comes after the next start. */
export class SharedImages {
  readonly downloads: ImageDownloads
  /** Images that came to rooms just now, by file. */
  readonly #came = new Map<string, string[]>()

  constructor(
    private readonly links: CloudLinks,
    tracker: UploadTracker,
    private readonly host: ImagesHost,
    private readonly options: Omit<DownloadOptions, 'onDone'> = {},
  ) {
    this.downloads = new ImageDownloads(links.client, tracker, host, {
      ...options,
      onArrived: (sha1) => this.arrived(sha1),
      // thousands come one by one, and the next start sees itself what is here
      onDone: () => links.keepSoon(),
    })
  }

  /** An image is here, wherever it came from. */
  arrived(sha1: string): void {
    void this.#strike(sha1)
    this.options.onArrived?.(sha1)
  }

  async #strike(sha1: string): Promise<void> {
    for (const [fileKey, record] of await this.links.records())
      if (record.images?.includes(sha1) && this.links.mayChange(fileKey)) forget(record, new Set([sha1]))
  }

  #keep(): Promise<void> {
    return this.links.keep().catch((error) => this.host.log('error', "a file's images weren't noted", error))
  }

  /**
   * What a file still waits for, noted anew: its makers may not have sent everything yet. Notes may lack what the file
   * shows, after a crash or from an earlier build.
   */
  async #lacking(fileKey: string): Promise<string[]> {
    const { links, host } = this
    const shown = await host.shown(fileKey).catch((error) => {
      host.log('warn', `${fileKey}: which images it shows is unknown`, error)
      return []
    })
    const ids = [...new Set([...(links.record(fileKey)?.images ?? []), ...shown])]
    const here = await host.has(ids)
    const record = links.record(fileKey)
    const isNews = forget(record, new Set(ids.filter((_, i) => here[i])))
    const missing = ids.filter((_, i) => !here[i])
    if (note(record, missing) || isNews) await this.#keep()
    return links.record(fileKey)?.images ?? []
  }

  async #add(fileKey: string, images: { first?: string[]; rest: string[] }): Promise<void> {
    const key = this.links.record(fileKey)?.key
    const name = this.host.name(fileKey)
    if (!key || name === null) return
    try {
      const missing = await this.downloads.add({ fileKey, key, name }, images)
      if (note(this.links.record(fileKey), missing)) await this.#keep()
    } catch (error) {
      this.host.log('warn', "a file's images couldn't be queued", error)
    }
  }

  /** A copy has its document; its images come behind it. Never fails the opening. */
  async follow(fileKey: string, document: Message): Promise<void> {
    await this.#add(fileKey, imageDownloadOrder(document))
  }

  /** After signing in: what copies still wait for. */
  async resume(): Promise<void> {
    for (const [fileKey, { images, uid }] of await this.links.records())
      if (images && (uid === undefined || uid === this.links.userId)) await this.ask(fileKey)
  }

  /** With each connection: images may have come to a file's room while nobody here heard of them. */
  async ask(fileKey: string): Promise<void> {
    await this.#askFor(fileKey, await this.#lacking(fileKey))
  }

  /** Gets what the room has. It says when the others come: nobody asks for a thousand one by one that aren't there. */
  async #askFor(fileKey: string, lacking: string[]): Promise<void> {
    const key = this.links.record(fileKey)?.key
    if (!key || lacking.length === 0) return
    const there = await this.downloads.sizes(key, lacking).catch(() => null)
    await this.#add(fileKey, { rest: there ? lacking.filter((id) => id in there) : lacking })
  }

  /** The file's room has an image since just now. */
  async came(fileKey: string, sha1: string): Promise<void> {
    if (this.downloads.came(sha1) || !this.links.record(fileKey)?.images?.includes(sha1)) return
    const others = this.#came.get(fileKey)
    if (others) return void others.push(sha1)
    const rest = [sha1]
    this.#came.set(fileKey, rest)
    await new Promise<void>((done) => void this.host.time.after(GATHER, done))
    this.#came.delete(fileKey)
    await this.#add(fileKey, { rest })
  }

  /**
   * Whether an image that isn't here can be had, for everybody who waits for one: out of a library, or of a room that a file
   * still waits for. `owedBy` names a file whose room waits for it, too. Fails where only the connection is lacking. False:
   * nobody can give it.
   */
  async comes(sha1: string, owedBy?: string): Promise<boolean> {
    const { links, host } = this
    let lacking: unknown = null
    const gets = (getting: Promise<unknown>) =>
      getting.then(
        (isHere) => isHere !== false,
        (error) => {
          if (isTransient(error)) lacking = error
          return false
        },
      )
    if (await gets(host.fromLibrary(sha1, owedBy))) return true
    if (await this.downloads.want(sha1)) return true
    const owing = owedBy === undefined ? undefined : links.record(owedBy)?.key
    // after a start its file isn't queued yet, and in a browser another page may fetch it
    const rooms = (await links.waitingFor(sha1)).filter((key) => key !== owing)
    for (const key of rooms)
      if (await gets(imageFrom(links.client, key, sha1).then((bytes) => host.put(bytes)))) return true
    if (lacking) throw lacking
    return false
  }

  /**
   * Of images that leave for the cloud: those still on their way here are asked for, and not waited for. Null for those that
   * nobody can give.
   */
  async sizes(ids: string[]): Promise<(number | null | undefined)[]> {
    const { host } = this
    const sizes = await host.sizes(ids)
    const soon = new Promise<undefined>(
      (late) => void host.time.after(LEAVING_PATIENCE, () => late(undefined)),
    )
    const late = (id: string) =>
      this.comes(id).then(
        async (comes) => (comes ? (await host.sizes([id]))[0]! : null),
        () => undefined,
      )
    return Promise.all(ids.map((id, i) => sizes[i] ?? Promise.race([late(id), soon])))
  }

  /** Puts a room's image in the place of one that is damaged here. */
  async mend(key: string, sha1: string): Promise<void> {
    await this.host.put(await imageFrom(this.links.client, key, sha1))
    this.arrived(sha1)
  }

  /**
   * Gets the images of a colleague's change before it is drawn. What takes longer comes behind it, and once something
   * does, the next changes don't wait either: nobody's work waits for photos.
   */
  async fetchNow(fileKey: string, ids: string[]): Promise<void> {
    const record = this.links.record(fileKey)
    if (!record || ids.length === 0) return
    const { key } = record
    const here = await this.host.has(ids)
    const late = new Set(ids.filter((_, i) => !here[i]))
    if (late.size === 0) return
    // first: the room may say that it has one just after it was asked for it
    note(record, late)
    const absent = new Set<string>()
    if (this.downloads.pendingOf(fileKey).length === 0) {
      const signal = AbortSignal.timeout(SOON)
      const get = async (sha1: string) => {
        if (!(await this.downloads.want(sha1)))
          await this.host.put(await imageFrom(this.links.client, key, sha1, { signal }))
        late.delete(sha1)
        forget(record, new Set([sha1]))
      }
      const getting = eachOf([...late], DOWNLOADS_AT_ONCE, (sha1) =>
        get(sha1).catch((error) => {
          if (isStoreError(error) && error.code === 'not-found') absent.add(sha1)
        }),
      )
      await Promise.race([getting, aborted(signal)]).catch(() => {})
    }
    // the queue asks again for what failed
    const rest = [...late].filter((id) => !absent.has(id))
    if (rest.length > 0) void this.#askFor(fileKey, rest)
  }
}

type Waiting = Pick<LinkRecord, 'images'> | null

/** Whether any of them wasn't noted. */
function note(record: Waiting, ids: Iterable<string>): boolean {
  if (!record) return false
  const known = record.images?.length ?? 0
  const all = new Set([...(record.images ?? []), ...ids])
  if (all.size > known) record.images = [...all]
  return all.size > known
}

/** Whether any of them was noted. */
function forget(record: Waiting, ids: ReadonlySet<string>): boolean {
  if (!record?.images) return false
  const known = record.images.length
  record.images = record.images.filter((id) => !ids.has(id))
  const left = record.images.length
  if (left === 0) delete record.images
  return left < known
}
