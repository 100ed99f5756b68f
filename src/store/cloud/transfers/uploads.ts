import { LONGEST_FILE_NAME } from '../../../shared/cloud/limits.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isStoreError, StoreError } from '../../../shared/store/index.ts'
import { canceledError, isCanceled } from '../../../shared/store/transfers.ts'
import { truncateText } from '../../../shared/text/truncate.ts'
import { forEachLimited } from '../../for-each-limited.ts'
import type { Log } from '../../log.ts'
import type { LinkRecord } from '../link-record.ts'
import type { CloudLinks } from '../links.ts'
import { refusalCode, transferErrorMessage } from '../refusals.ts'
import { type Delays, rejectOnAbort, type Sleep, withRetry } from '../retry.ts'
import { sha1Hex } from '../schemas.ts'
import {
  findMissingImages,
  MAX_PARALLEL_UPLOADS,
  type ReadImage,
  type Sending,
  sendImages,
} from './send-images.ts'
import type { TransferList } from './transfer-list.ts'

export const UPLOAD_RETRY_DELAYS: Delays = [1000, 4000, 15_000]

/** A document in the format in which the service stores it. */
export interface Content {
  bytes: Uint8Array
  /** The last entry of the file's journal that the document contains. */
  seq: number
  /** The ids of all images that the document uses. */
  images: string[]
}

export interface UploadsHost {
  /** Returns null if the file isn't on this device any more. */
  name(fileKey: string): string | null
  /** Whether the user has just created the file on this device. The upload isn't shown then. */
  isNew(fileKey: string): boolean
  content(fileKey: string): Promise<Content>
  image: ReadImage
  /**
   * Returns the sizes of images in bytes. The size is null if the image can't be found anywhere, and undefined if it
   * may still arrive on this device.
   */
  imageSizes(ids: string[]): Promise<(number | null | undefined)[]>
  /** Returns where the user finds the file, such as the name of its folder. */
  destination(fileKey: string): Promise<string>
  /** Called when the first content was uploaded. Now the service needs a thumbnail and the missing images. */
  onUploaded(fileKey: string): void
  /**
   * Called when a file stays only on this device, for example after its upload was cancelled. The file's record must
   * then no longer contain the file's key at the service. `uid` is the account that the file belongs to.
   */
  left(fileKey: string, uid: string | undefined): Promise<void>
  log: Log
}

/**
 * The result of uploading a file's first content. Apart from 'done', it can be:
 * - 'later': the upload will be tried again automatically
 * - 'refused': the user has to free space or start the upload again
 * - 'elsewhere': another device has uploaded its content first
 */
export type UploadResult = 'done' | 'later' | 'refused' | 'elsewhere'

/** Error codes after which the upload isn't repeated automatically, because it would only fail again. */
const PERMANENT_REFUSALS = new Set(['quota_exceeded', 'too_large', 'account_suspended', 'capacity_reached'])

/** A part of an upload that has nothing to do with a file's document, for example a part of a library. */
export interface Part {
  size: number
  send(options: { signal: AbortSignal; onSent(bytes: number): void }): Promise<unknown>
}

/** A running upload. */
interface Run {
  id: string
  stop: AbortController
  /** Returns false if the upload has to stop, for example because another account has signed in. */
  isWanted(): boolean
  /** Number of bytes that the service has and that needn't be sent again. */
  landed: number
  /** Number of images that are missing on this device, so that the file was uploaded without them. */
  lost: number
}

/** Uploads local files to the cloud and continues interrupted uploads. */
export class Uploads {
  readonly #running = new Map<string, Run>()
  readonly #sharing = new Map<string, Promise<unknown>>()
  #closed = false

  constructor(
    private readonly links: CloudLinks,
    private readonly tracker: TransferList,
    private readonly host: UploadsHost,
    private readonly options: { retryDelays?: Delays; sleep?: Sleep } = {},
  ) {}

  /** Resolves when a file isn't being uploaded any more, whether that succeeded or not. */
  async whenSettled(fileKey: string): Promise<void> {
    await this.#sharing.get(fileKey)?.catch(() => {})
  }

  /**
   * Uploads a local file as a new file in the cloud, and returns the result of `register`. The functions are called in
   * this order:
   * - `register` creates the file at the service.
   * - `content` reads the document.
   * - `linked` is called before the document is sent, which may take long.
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

  /** Whether a file is just being registered and uploaded. It may not have its link yet. */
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
    // remember the account now, since another one may log in before the upload is complete
    const uid = links.userId ?? undefined
    const run = this.#startRun(fileKey, name, () => links.belongsToUser({ uid }))
    let answer: T
    let content: Content
    try {
      // the name of a copy, or a name that contains folder names, may be longer than the service allows
      answer = await register(key, truncateText(name, LONGEST_FILE_NAME))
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
        if (await this.#deleteCancelled(fileKey, record)) throw error
        return answer
      }
      host.log('warn', "an upload didn't finish: it goes on when the file is next opened", error)
      tracker.markFailed(run.id, transferErrorMessage(error))
      links.connect(fileKey)
      const message = t("“{name}” didn't finish uploading. It will try again the next time it's opened.", {
        name,
      })
      throw new StoreError(isStoreError(error) ? error.code : 'offline', message, {
        code: 'upload_incomplete',
        pendingUpload: true,
        fileKey,
        key,
        cause: transferErrorMessage(error),
      })
    }
    await this.#noteUploaded(fileKey, run, record)
    links.connect(fileKey)
    return answer
  }

  /** Continues to upload a file's first content. The file can't be connected before that is done. */
  async resumeUpload(fileKey: string): Promise<UploadResult> {
    const { links, tracker, host } = this
    const record = links.record(fileKey)
    if (!record || !links.belongsToUser(record)) return 'later'
    if (!record.pendingUpload) return 'done'
    const name = host.name(fileKey)
    if (name === null || this.#running.has(fileKey)) return 'later'
    const { session } = links.client
    const isWanted = () => links.client.session === session && links.record(fileKey) === record
    const run = this.#startRun(fileKey, name, isWanted)
    try {
      const there = await this.#retry(run, () => this.#firstContent(record.key, run.stop.signal))
      if (there === null) await this.#fill(run, record, await host.content(fileKey))
      else if (there === record.sent?.sha1) record.acked = Math.max(record.acked, record.sent.seq)
      else {
        this.#running.delete(fileKey)
        tracker.remove(run.id)
        return 'elsewhere'
      }
      if (!isWanted()) throw pausedError()
      await this.#noteUploaded(fileKey, run, record)
      return 'done'
    } catch (error) {
      this.#running.delete(fileKey)
      if (isCanceled(error)) return (await this.#deleteCancelled(fileKey, record)) ? 'later' : 'done'
      if (refusalCode(error) === 'gone') {
        tracker.remove(run.id)
        await this.#unlinkFile(fileKey)
        return 'later'
      }
      host.log('warn', "an interrupted upload didn't finish", error)
      tracker.markFailed(run.id, transferErrorMessage(error))
      const code = refusalCode(error)
      // another device was faster, or this device's own upload succeeded and the response was lost
      if (code === 'already' || code === 'head_moved') return 'elsewhere'
      return code && PERMANENT_REFUSALS.has(code) ? 'refused' : 'later'
    }
  }

  /** Returns the SHA-1 of the first content that the service has of a file, or null if it has none. */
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
    else if (record?.pendingUpload) await this.#deleteCancelled(fileKey, record)
    else {
      const id = this.tracker.unfinishedTransferOf(fileKey)
      if (id) this.tracker.remove(id)
    }
  }

  #startRun(fileKey: string, name: string, isWanted: () => boolean): Run {
    const { tracker, host } = this
    const id = tracker.addOrRestart(
      // a user who has just created a file doesn't expect to see an upload
      { fileKey, name, quiet: host.isNew(fileKey) },
      {
        retry: () =>
          void this.resumeUpload(fileKey).then(
            (finish) => finish === 'done' && this.links.reconnect(fileKey),
          ),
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
      if (this.#closed || !run.isWanted()) throw pausedError()
      try {
        return await request()
      } catch (error) {
        throw run.stop.signal.aborted ? canceled() : error
      }
    }
    return withRetry(
      retryDelays,
      step,
      (attempt) => this.tracker.markRetrying(run.id, attempt, run.landed),
      sleep,
    )
  }

  #sendOptions(run: Run, key: string): Sending {
    return {
      client: this.links.client,
      key,
      retry: (request) => this.#retry(run, request),
      signal: run.stop.signal,
    }
  }

  /**
   * Uploads the first content of a file: first the document's images, then the document. Images that can't be uploaded
   * now follow later.
   */
  async #fill(run: Run, record: LinkRecord, content: Content): Promise<void> {
    const { tracker, host, links } = this
    const { bytes, seq, images } = content
    const { key } = record
    const sending = this.#sendOptions(run, key)
    const missing = images.length > 0 ? await findMissingImages(sending, images) : []
    const found = await this.#retry(run, () =>
      Promise.race([host.imageSizes(missing), rejectOnAbort(run.stop.signal)]),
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
      tracker.setProgress(run.id, sent)
    }
    const left = await sendImages({ ...sending, read: host.image, onSent }, sizes.keys())
    run.lost = [...found, ...left.values()].filter((each) => each === null).length
    const owed = missing.filter((id) => left.has(id) || !sizes.has(id))
    if (owed.length > 0) record.owed = owed
    else delete record.owed
    // save the digest: if the service's response gets lost, it shows whether the content at the service comes from this
    // device
    record.sent = { seq, sha1: await sha1Hex(bytes) }
    await links.saveLinks()
    await this.#retry(run, () =>
      links.client.call('PUT /files/:key/snapshot', {
        params: { key },
        query: { seq: '0' },
        bytes,
        signal: run.stop.signal,
        onSent: (sent) => tracker.setProgress(run.id, run.landed + sent),
      }),
    )
    record.acked = Math.max(record.acked, seq)
  }

  async #noteUploaded(fileKey: string, run: Run, record: LinkRecord): Promise<void> {
    this.#running.delete(fileKey)
    delete record.pendingUpload
    delete record.wasShared
    delete record.sent
    await this.links.saveLinks()
    this.tracker.markDone(run.id, run.lost)
    this.host.onUploaded(fileKey)
  }

  /**
   * Deletes a file at the service, because the user has cancelled its upload. Returns false if it was too late, since
   * the upload is already complete.
   */
  async #deleteCancelled(fileKey: string, record: LinkRecord): Promise<boolean> {
    const { links, tracker, host } = this
    const query = { empty: '1' } as const
    try {
      await links.client.call('DELETE /files/:key', { params: { key: record.key }, query })
    } catch (error) {
      // the upload is complete, and others may already be working on the file, so keep it at the service
      if (refusalCode(error) === 'not_empty') {
        const finish = await this.resumeUpload(fileKey)
        if (finish === 'done') links.connect(fileKey)
        return false
      }
      host.log('warn', 'the server keeps an empty file of an upload that was canceled', error)
    }
    const id = tracker.unfinishedTransferOf(fileKey)
    await this.#unlinkFile(fileKey)
    if (id) tracker.remove(id)
    return true
  }

  async #unlinkFile(fileKey: string): Promise<void> {
    // set the file's owner before its link is removed, since the signed-in account takes over files without an owner
    await this.host.left(fileKey, this.links.record(fileKey)?.uid)
    await this.links.unlink(fileKey)
  }

  /**
   * Uploads something other than a file's content, such as a library. If that fails, it isn't continued automatically.
   */
  async sendParts(
    fileKey: string,
    parts: readonly Part[],
    maxParallel = MAX_PARALLEL_UPLOADS,
  ): Promise<void> {
    const { tracker, host } = this
    const stop = new AbortController()
    const name = host.name(fileKey) ?? t('Library')
    const id = tracker.addOrRestart({ fileKey, name }, { cancel: () => stop.abort() })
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
      tracker.setProgress(
        id,
        [...underWay.values()].reduce((sum, sent) => sum + sent, run.landed),
      )
    try {
      await forEachLimited(parts, maxParallel, async (part) => {
        const onSent = (sent: number) => {
          underWay.set(part, sent)
          tell()
        }
        await this.#retry(run, () => part.send({ signal: stop.signal, onSent }))
        underWay.delete(part)
        run.landed += part.size
        tell()
      })
      tracker.markDone(id)
    } catch (error) {
      if (isCanceled(error)) tracker.remove(id)
      else tracker.markFailed(id, transferErrorMessage(error))
      throw error
    }
  }

  /** Starts no more uploads, and ends running ones before their next request. */
  close(): void {
    this.#closed = true
  }
}

const pausedError = () => new StoreError('offline', t("The upload goes on when you're connected again."))
