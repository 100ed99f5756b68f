import { LONGEST_FILE_NAME } from '../../../shared/cloud/limits.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isStoreError, StoreError } from '../../../shared/store/index.ts'
import { canceledError, isCanceled } from '../../../shared/store/transfers.ts'
import { clip } from '../../../shared/text/clip.ts'
import { eachOf } from '../../each-of.ts'
import type { Log } from '../../log.ts'
import type { LinkRecord } from '../link-record.ts'
import type { CloudLinks } from '../links.ts'
import { reasonOf, refusalCode } from '../refusals.ts'
import { aborted, type Delays, type Sleep, withRetry } from '../retry.ts'
import { sha1Of } from '../schemas.ts'
import { AT_ONCE, missingImages, type ReadImage, type Sending, sendImages } from './send-images.ts'
import type { UploadTracker } from './tracker.ts'

export const UPLOAD_RETRY_DELAYS: Delays = [1000, 4000, 15_000]

/** A document as rooms keep it. */
export interface Content {
  bytes: Uint8Array
  /** The last entry of the file's journal that is in it. */
  seq: number
  /** The ids of all images it refers to. */
  images: string[]
}

export interface UploadsHost {
  /** Null for a file that isn't here any more. */
  name(fileKey: string): string | null
  /** People made it here just now, as a branch or an empty draft. */
  isNew(fileKey: string): boolean
  /** The file as it is now. */
  content(fileKey: string): Promise<Content>
  image: ReadImage
  /** Null for those that nobody can give, and nothing for those that may still come here. */
  imageSizes(ids: string[]): Promise<(number | null | undefined)[]>
  /** Where a person finds the file, in words. */
  destination(fileKey: string): Promise<string>
  /** The content arrived: the room wants a picture of it, and the images that it still lacks. */
  landed(fileKey: string): void
  /** The file lives only here again, and is who brought it there's: nothing else may go on naming its room. */
  left(fileKey: string, uid: string | undefined): Promise<void>
  log: Log
}

/**
 * What became of a file's first content: there, to be tried again, refused until somebody makes room or asks again, or
 * another computer's came first.
 */
export type Finish = 'done' | 'later' | 'refused' | 'elsewhere'

/** Trying again by itself would only send everything once more. */
const LASTING = new Set(['quota_exceeded', 'too_large', 'account_suspended', 'capacity_reached'])

/** One part of an upload that isn't a file's. */
export interface Part {
  size: number
  send(options: { signal: AbortSignal; onSent(bytes: number): void }): Promise<unknown>
}

interface Run {
  id: string
  stop: AbortController
  isWanted(): boolean
  /** Bytes that needn't go again. */
  landed: number
  /** Images that the room had to begin without. */
  lost: number
}

/** Brings files of this computer into the cloud, and goes on where an upload was interrupted. */
export class Uploads {
  readonly #running = new Map<string, Run>()
  readonly #sharing = new Map<string, Promise<unknown>>()
  #closed = false

  constructor(
    private readonly links: CloudLinks,
    private readonly tracker: UploadTracker,
    private readonly host: UploadsHost,
    private readonly options: { retryDelays?: Delays; sleep?: Sleep } = {},
  ) {}

  /** Resolves when a file isn't on its way into the cloud any more, whatever came of it. */
  async settled(fileKey: string): Promise<void> {
    await this.#sharing.get(fileKey)?.catch(() => {})
  }

  /**
   * Makes a file of this computer the copy of a new one in the cloud. `register` tells the service of it; answers what
   * that answered. Only then is the content read. `linked` runs before that is sent, which may take long.
   */
  share<T>(
    fileKey: string,
    content: () => Promise<Content>,
    register: (key: string, name: string) => Promise<T>,
    key = this.links.newRoomKey(fileKey),
    linked?: () => Promise<void>,
  ): Promise<T> {
    const sharing = this.#share(fileKey, content, register, key, linked)
    if (!this.#sharing.has(fileKey)) {
      this.#sharing.set(fileKey, sharing)
      void sharing.catch(() => {}).finally(() => this.#sharing.delete(fileKey))
    }
    return sharing
  }

  /** Between its registration and its first content: its link comes in a moment. */
  isSharing(fileKey: string): boolean {
    return this.#sharing.has(fileKey)
  }

  async #share<T>(
    fileKey: string,
    read: () => Promise<Content>,
    register: (key: string, name: string) => Promise<T>,
    key: string,
    linked?: () => Promise<void>,
  ): Promise<T> {
    const { links, tracker, host } = this
    const name = host.name(fileKey)
    if (links.record(fileKey) || this.#running.has(fileKey))
      throw new StoreError('invalid', t('This file is shared already'))
    if (name === null) throw new StoreError('not-found', t('No such file'))
    // somebody else may log in before it has arrived
    const uid = links.userId ?? undefined
    const run = this.#begin(fileKey, name, () => links.isOwn({ uid }))
    let answer: T
    let content: Content
    try {
      // a copy's name, or one with its folders, can be longer than one that somebody typed
      answer = await register(key, clip(name, LONGEST_FILE_NAME))
      content = await read()
      await links.link(fileKey, {
        key,
        since: 0,
        acked: content.seq,
        role: 'owner',
        pendingUpload: true,
        uid,
      })
    } catch (error) {
      this.#running.delete(fileKey)
      tracker.remove(run.id)
      throw error
    }
    const record = links.record(fileKey)!
    try {
      await linked?.()
      await this.#fill(run, record, content)
    } catch (error) {
      this.#running.delete(fileKey)
      if (isCanceled(error)) {
        if (await this.#abandon(fileKey, record)) throw error
        return answer
      }
      host.log('warn', "an upload didn't finish: it goes on when the file is next opened", error)
      tracker.failed(run.id, reasonOf(error))
      links.join(fileKey)
      const message = t("“{name}” didn't finish uploading. It will try again the next time it's opened.", {
        name,
      })
      throw new StoreError(isStoreError(error) ? error.code : 'offline', message, {
        code: 'upload_incomplete',
        pendingUpload: true,
        fileKey,
        key,
        cause: reasonOf(error),
      })
    }
    await this.#landed(fileKey, run, record)
    links.join(fileKey)
    return answer
  }

  /** Goes on with a file whose first content didn't arrive. Its room has nothing to connect to before. */
  async finish(fileKey: string): Promise<Finish> {
    const { links, tracker, host } = this
    const record = links.record(fileKey)
    if (!record || !links.isOwn(record)) return 'later'
    if (!record.pendingUpload) return 'done'
    const name = host.name(fileKey)
    if (name === null || this.#running.has(fileKey)) return 'later'
    const { session } = links.client
    const isWanted = () => links.client.session === session && links.record(fileKey) === record
    const run = this.#begin(fileKey, name, isWanted)
    try {
      const there = await this.#retry(run, () => this.#firstContent(record.key, run.stop.signal))
      if (there === null) await this.#fill(run, record, await host.content(fileKey))
      else if (there === record.sent?.sha1) record.acked = Math.max(record.acked, record.sent.seq)
      else {
        this.#running.delete(fileKey)
        tracker.remove(run.id)
        return 'elsewhere'
      }
      if (!isWanted()) throw paused()
      await this.#landed(fileKey, run, record)
      return 'done'
    } catch (error) {
      this.#running.delete(fileKey)
      if (isCanceled(error)) return (await this.#abandon(fileKey, record)) ? 'later' : 'done'
      if (refusalCode(error) === 'gone') {
        tracker.remove(run.id)
        await this.#leave(fileKey)
        return 'later'
      }
      host.log('warn', "an interrupted upload didn't finish", error)
      tracker.failed(run.id, reasonOf(error))
      const code = refusalCode(error)
      // another computer was faster, or its answer has been forgotten
      if (code === 'already' || code === 'head_moved') return 'elsewhere'
      return code && LASTING.has(code) ? 'refused' : 'later'
    }
  }

  /** The digest of what a room began with; null for an empty one. */
  async #firstContent(key: string, signal: AbortSignal): Promise<string | null> {
    try {
      const query = { before: '1' }
      const answer = await this.links.client.ask('GET /files/:key/snapshot', {
        params: { key },
        query,
        signal,
      })
      await answer.body?.cancel()
      return answer.headers.get('x-sha1') ?? ''
    } catch (error) {
      if (refusalCode(error) === 'no_snapshot') return null
      throw error
    }
  }

  async cancel(fileKey: string): Promise<void> {
    const run = this.#running.get(fileKey)
    const record = this.links.record(fileKey)
    if (run) run.stop.abort()
    else if (record?.pendingUpload) await this.#abandon(fileKey, record)
    else {
      const id = this.tracker.of(fileKey)
      if (id) this.tracker.remove(id)
    }
  }

  #begin(fileKey: string, name: string, isWanted: () => boolean): Run {
    const { tracker, host } = this
    const id = tracker.begin(
      // who made a file uploaded nothing
      { fileKey, name, quiet: host.isNew(fileKey) },
      {
        retry: () =>
          void this.finish(fileKey).then((finish) => finish === 'done' && this.links.rejoin(fileKey)),
        cancel: () => void this.cancel(fileKey),
      },
    )
    const tell = (text: string) => tracker.setDestination(id, text)
    host.destination(fileKey).then(tell, () => {})
    const run = { id, stop: new AbortController(), isWanted, landed: 0, lost: 0 }
    this.#running.set(fileKey, run)
    return run
  }

  #retry<T>(run: Run, request: () => Promise<T>): Promise<T> {
    const { retryDelays = UPLOAD_RETRY_DELAYS, sleep } = this.options
    const canceled = () => canceledError(t('Upload canceled'))
    const step = async () => {
      if (run.stop.signal.aborted) throw canceled()
      if (this.#closed || !run.isWanted()) throw paused()
      try {
        return await request()
      } catch (error) {
        throw run.stop.signal.aborted ? canceled() : error
      }
    }
    return withRetry(
      retryDelays,
      step,
      (attempt) => this.tracker.retrying(run.id, attempt, run.landed),
      sleep,
    )
  }

  #sending(run: Run, key: string): Sending {
    return {
      client: this.links.client,
      key,
      retry: (request) => this.#retry(run, request),
      signal: run.stop.signal,
    }
  }

  /** Sends a document into its empty room, behind its images. Those that can't be had now follow it. */
  async #fill(run: Run, record: LinkRecord, content: Content): Promise<void> {
    const { tracker, host, links } = this
    const { bytes, seq, images } = content
    const { key } = record
    const sending = this.#sending(run, key)
    const missing = images.length > 0 ? await missingImages(sending, images) : []
    const found = await this.#retry(run, () =>
      Promise.race([host.imageSizes(missing), aborted(run.stop.signal)]),
    )
    const sizes = new Map(missing.flatMap((id, i) => (found[i] == null ? [] : [[id, found[i]] as const])))
    const setTotal = () =>
      tracker.setTotal(
        run.id,
        [...sizes.values()].reduce((sum, size) => sum + size, bytes.length),
      )
    setTotal()
    const onSent = (sent: number, landed: number) => {
      run.landed = landed
      tracker.progress(run.id, sent)
    }
    const left = await sendImages({ ...sending, read: host.image, onSent }, sizes.keys())
    run.lost = [...found, ...left.values()].filter((each) => each === null).length
    const owed = missing.filter((id) => left.has(id) || !sizes.has(id))
    if (owed.length > 0) record.owed = owed
    else delete record.owed
    // when only the answer is lost, this tells our content from another computer's
    record.sent = { seq, sha1: await sha1Of(bytes) }
    await links.keep()
    await this.#retry(run, () =>
      links.client.call('PUT /files/:key/snapshot', {
        params: { key },
        query: { seq: '0' },
        bytes,
        signal: run.stop.signal,
        onSent: (sent) => tracker.progress(run.id, run.landed + sent),
      }),
    )
    record.acked = Math.max(record.acked, seq)
  }

  async #landed(fileKey: string, run: Run, record: LinkRecord): Promise<void> {
    this.#running.delete(fileKey)
    delete record.pendingUpload
    delete record.wasShared
    delete record.sent
    await this.links.keep()
    this.tracker.done(run.id, run.lost)
    this.host.landed(fileKey)
  }

  /** The person doesn't want the upload any more. False when it was too late for that: the content is there. */
  async #abandon(fileKey: string, record: LinkRecord): Promise<boolean> {
    const { links, tracker, host } = this
    const query = { empty: '1' } as const
    try {
      await links.client.call('DELETE /files/:key', { params: { key: record.key }, query })
    } catch (error) {
      // others may work in it already
      if (refusalCode(error) === 'not_empty') {
        const finish = await this.finish(fileKey)
        if (finish === 'done') links.join(fileKey)
        return false
      }
      host.log('warn', 'the server keeps an empty file of an upload that was canceled', error)
    }
    const id = tracker.of(fileKey)
    await this.#leave(fileKey)
    if (id) tracker.remove(id)
    return true
  }

  async #leave(fileKey: string): Promise<void> {
    // first: whoever is signed in takes what is nobody's
    await this.host.left(fileKey, this.links.record(fileKey)?.uid)
    await this.links.unlink(fileKey)
  }

  /** An upload of other things than a file's content. Whoever wants it again starts it again. */
  async sendParts(fileKey: string, parts: readonly Part[], atOnce = AT_ONCE): Promise<void> {
    const { tracker, host } = this
    const stop = new AbortController()
    const name = host.name(fileKey) ?? t('Library')
    const id = tracker.begin({ fileKey, name }, { cancel: () => stop.abort() })
    const run: Run = { id, stop, isWanted: () => true, landed: 0, lost: 0 }
    host.destination(fileKey).then(
      (text) => tracker.setDestination(id, text),
      () => {},
    )
    tracker.setTotal(
      id,
      parts.reduce((sum, { size }) => sum + size, 0),
    )
    const underWay = new Map<Part, number>()
    const tell = () =>
      tracker.progress(
        id,
        [...underWay.values()].reduce((sum, sent) => sum + sent, run.landed),
      )
    try {
      await eachOf(parts, atOnce, async (part) => {
        const onSent = (sent: number) => {
          underWay.set(part, sent)
          tell()
        }
        await this.#retry(run, () => part.send({ signal: stop.signal, onSent }))
        underWay.delete(part)
        run.landed += part.size
        tell()
      })
      tracker.done(id)
    } catch (error) {
      if (isCanceled(error)) tracker.remove(id)
      else tracker.failed(id, reasonOf(error))
      throw error
    }
  }

  /** Nothing new starts. */
  close(): void {
    this.#closed = true
  }
}

const paused = () => new StoreError('offline', t("The upload goes on when you're connected again."))
