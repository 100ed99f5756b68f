import { t, tp } from '../../../shared/i18n/index.ts'
import type { Log } from '../../log.ts'
import { SerialQueue } from '../../serial-queue.ts'
import type { TimeSource } from '../link-host.ts'
import type { CloudLinks } from '../links.ts'
import { transferErrorMessage } from '../refusals.ts'
import { type Delays, type Sleep, withRetry } from '../retry.ts'
import {
  findMissingImages,
  MAX_PARALLEL_UPLOADS,
  type ReadImage,
  readUndamagedImage,
  type Sending,
  sendImage,
} from './send-images.ts'
import type { TransferList } from './transfer-list.ts'
import { UPLOAD_RETRY_DELAYS } from './uploads.ts'

/** How long a change waits for its images to be uploaded, in ms. */
const MAX_CHANGE_DELAY = 1000
/** Time until a failed upload is tried again, in ms. It doubles with each attempt. */
const FIRST_RETRY_DELAY = 60_000
/** Maximum time until a failed upload is tried again, in ms. */
const MAX_RETRY_DELAY = 60 * 60_000
/** Time limit for a request without data, in ms. */
const REQUEST_TIMEOUT = 60_000
/** The slowest connection that is supported, in bytes per ms. Larger images get more time accordingly. */
const MIN_BYTES_PER_MS = 10

export interface OwedHost {
  /** Returns null if the file isn't on this device any more. */
  name(fileKey: string): string | null
  image: ReadImage
  /** Returns the images that the current document uses. */
  imagesOf(fileKey: string): Promise<readonly string[]>
  /**
   * Waits for an image that has to be uploaded but isn't on this device. Returns false if the image can't be found
   * anywhere. Throws if the service can't be reached.
   */
  waitForImage(id: string, fileKey: string): Promise<boolean>
  /** Replaces an image that is damaged on this device with the one at the service. */
  replaceDamaged(key: string, id: string): Promise<void>
  time: TimeSource
  log: Log
}

/** Creates the queues in which images are uploaded, one for each simultaneous upload. */
const createUploadQueues = () => Array.from({ length: MAX_PARALLEL_UPLOADS }, () => new SerialQueue())

/** The state of those images of a file that the service still lacks. */
interface UnsentImages {
  /** Images that the service certainly has. */
  there: Set<string>
  /** Images that are being uploaded. */
  underWay: Set<string>
  /** Images whose upload has failed, with the reason as shown to the user. */
  refused: Map<string, string>
  /** Images that are missing or damaged on this device, too. */
  lost: Set<string>
  /**
   * Images that the document doesn't use any more, because their layers were deleted or undone. The user isn't notified
   * if their upload fails.
   */
  unseen: Set<string>
  /** Whether the file's saved link lists images to upload. */
  isSaved: boolean
  tries: number
  /** Number of changes so far whose images had to be uploaded. */
  sends: number
  cancelAgain: (() => void) | null
  /** Id of the file's entry in the list of transfers. */
  row: string
  /** The message that this entry shows. */
  told: string | null
}

/**
 * Uploads images that the service still lacks. Changes wait only briefly for their images. Images that take longer are
 * listed in the file's link and are uploaded later, even after a restart.
 */
export class ImageUploads {
  /** The state of each file's images, by the file's key at the service. */
  readonly #debts = new Map<string, UnsentImages>()
  #lines = createUploadQueues()
  #next = 0
  #closed = false

  constructor(
    private readonly links: CloudLinks,
    private readonly tracker: TransferList,
    private readonly host: OwedHost,
    private readonly options: { retryDelays?: Delays; sleep?: Sleep } = {},
  ) {}

  /**
   * Uploads the images of a change before the change itself is sent, so that all clients can draw them at once. If that
   * takes too long, the change is sent first.
   */
  async uploadChangeImages(fileKey: string, imageIds: string[]): Promise<void> {
    const { links, host } = this
    const record = links.record(fileKey)
    if (!record) return
    const debt = this.#stateOf(record.key)
    const owed = imageIds.filter((id) => !debt.there.has(id))
    if (owed.length === 0) return
    // if earlier images are still being uploaded, don't wait for these either
    const isBehind = debt.underWay.size > 0
    record.owed = [...new Set([...(record.owed ?? []), ...owed])]
    debt.sends++
    for (const id of owed) debt.unseen.delete(id)
    const settled = this.#uploadImages(fileKey, owed, { isNew: true })
    if (!isBehind)
      await Promise.race([settled, new Promise<void>((late) => void host.time.after(MAX_CHANGE_DELAY, late))])
    // save the list before the change is sent, since nothing else records that these images are still missing
    if (owed.some((id) => record.owed?.includes(id))) await this.#save(fileKey, debt)
  }

  /**
   * Tries again to upload all images of a file that the service lacks. The service may be reachable now, or have free
   * space again.
   */
  async retryMissingUploads(fileKey: string): Promise<void> {
    const record = this.links.record(fileKey)
    if (!record) return
    const debt = this.#stateOf(record.key)
    debt.there.clear()
    debt.isSaved = record.owed !== undefined
    if (record.owed) await this.#uploadImages(fileKey, record.owed)
  }

  /** Continues all uploads after signing in. */
  async resume(): Promise<void> {
    this.#resetAll()
    for (const [fileKey, { owed }] of await this.links.records())
      if (owed) void this.retryMissingUploads(fileKey)
  }

  /** Called when an image has arrived on this device, since it may have to be uploaded to other files. */
  async noteArrived(id: string): Promise<void> {
    for (const [fileKey, { owed }] of await this.links.records())
      if (owed?.includes(id)) await this.#uploadImages(fileKey, [id])
  }

  /** Called when the service has got an image of a file, perhaps from a colleague. It needn't be uploaded any more. */
  async noteUploaded(fileKey: string, id: string): Promise<void> {
    if (this.links.record(fileKey)?.owed?.includes(id)) await this.#uploadImages(fileKey, [id])
  }

  close(): void {
    this.#closed = true
    this.#resetAll()
  }

  #resetAll(): void {
    for (const { cancelAgain } of this.#debts.values()) cancelAgain?.()
    this.#debts.clear()
    // the next session's uploads must not wait for those of the previous one
    this.#lines = createUploadQueues()
  }

  #stateOf(key: string): UnsentImages {
    let debt = this.#debts.get(key)
    if (!debt) {
      debt = {
        there: new Set(),
        underWay: new Set(),
        refused: new Map(),
        lost: new Set(),
        unseen: new Set(),
        isSaved: false,
        tries: 0,
        sends: 0,
        cancelAgain: null,
        row: '',
        told: '',
      }
      this.#debts.set(key, debt)
    }
    return debt
  }

  async #save(fileKey: string, debt: UnsentImages): Promise<void> {
    debt.isSaved = this.links.record(fileKey)?.owed !== undefined
    // save nothing after closing, because a newly started instance of the program may already be using the folder
    if (this.#closed) return
    await this.links
      .saveLinks()
      .catch((error) => this.host.log('error', "images that a room lacks weren't noted", error))
  }

  /**
   * Uploads images and records which ones fail. Never throws. `isNew` means that the user has just added the images. In
   * this case, the user is notified if any are missing.
   */
  async #uploadImages(
    fileKey: string,
    images: string[],
    { isNew = false, mayWait = true } = {},
  ): Promise<void> {
    const { links } = this
    const record = links.record(fileKey)
    if (
      !record ||
      this.#closed ||
      !links.signedIn ||
      !links.belongsToUser(record) ||
      record.role === 'viewer'
    )
      return
    const { key } = record
    const debt = this.#stateOf(key)
    const due = images.filter((id) => record.owed?.includes(id) && !debt.underWay.has(id))
    if (due.length === 0) return
    for (const id of due) debt.underWay.add(id)
    links.setUploadingImages(fileKey, true)
    const arrived = (ids: string[]) => {
      for (const id of ids) debt.there.add(id)
      this.#removeFromUnsent(fileKey, key, ids)
    }
    const send = async (id: string) => {
      const bytes = await readUndamagedImage(this.host.image, id)
      if (!bytes) {
        if (mayWait) void this.#waitThenUpload(fileKey, key, id, isNew)
        return
      }
      const signal = AbortSignal.timeout(REQUEST_TIMEOUT + Math.ceil(bytes.length / MIN_BYTES_PER_MS))
      await sendImage(this.#sendOptions(key, signal), id, bytes)
      arrived([id])
      debt.tries = 0
    }
    const refuse = (id: string, error: unknown) => {
      this.host.log('warn', `image ${id} didn't reach its room`, error)
      debt.refused.set(id, transferErrorMessage(error))
    }
    try {
      const missing = await findMissingImages(
        this.#sendOptions(key, AbortSignal.timeout(REQUEST_TIMEOUT)),
        due,
      )
      const there = due.filter((id) => !missing.includes(id))
      arrived(there)
      if (!isNew) void this.#replaceDamagedImages(key, there)
      await Promise.all(
        missing.map((id) => this.#runWhenFree(() => send(id)).catch((error) => refuse(id, error))),
      )
    } catch (error) {
      for (const id of due) refuse(id, error)
    }
    for (const id of due) debt.underWay.delete(id)
    if (debt.underWay.size === 0) links.setUploadingImages(fileKey, false)
    if (debt.isSaved) await this.#save(fileKey, debt)
    if (!isNew && debt.refused.size > 0) await this.#findUnusedImages(fileKey, debt)
    this.#reportProblems(fileKey, debt)
    if (debt.refused.size > 0) this.#tryAgain(fileKey, debt)
  }

  /** Removes images from the list of images that a file has to upload. */
  #removeFromUnsent(fileKey: string, key: string, ids: string[]): void {
    const { refused, lost, unseen } = this.#stateOf(key)
    for (const id of ids) for (const each of [refused, lost, unseen]) each.delete(id)
    // a new local copy may have taken over the shared file
    const record = this.links.record(fileKey)
    if (record?.key !== key || !record.owed || !this.links.ownsLink(fileKey)) return
    record.owed = record.owed.filter((id) => !ids.includes(id))
    if (record.owed.length === 0) delete record.owed
  }

  #sendOptions(key: string, signal: AbortSignal): Sending {
    const { retryDelays = UPLOAD_RETRY_DELAYS, sleep } = this.options
    return {
      client: this.links.client,
      key,
      retry: (request) => withRetry(retryDelays, request, undefined, sleep),
      signal,
    }
  }

  /** Runs an upload as soon as one of the upload queues is free. All files share these queues. */
  #runWhenFree(task: () => Promise<void>): Promise<void> {
    const free = this.#lines.find((line) => !line.busy)
    return (free ?? this.#lines[this.#next++ % MAX_PARALLEL_UPLOADS]!).run(task)
  }

  /** Replaces images that are damaged on this device with the intact ones that another user has uploaded. */
  async #replaceDamagedImages(key: string, images: string[]): Promise<void> {
    const { host } = this
    for (const id of images)
      if (!(await readUndamagedImage(host.image, id)))
        await host
          .replaceDamaged(key, id)
          .catch((error) => host.log('warn', `image ${id} stays damaged`, error))
  }

  /** Waits for an image that isn't on this device or is damaged, since it may just be arriving for another file. */
  async #waitThenUpload(fileKey: string, key: string, id: string, isNew: boolean): Promise<void> {
    const debt = this.#stateOf(key)
    // null means that the service can't be reached; the next connection tries again
    const comes = await this.host.waitForImage(id, fileKey).catch(() => null)
    if (comes) return this.#uploadImages(fileKey, [id], { isNew, mayWait: false })
    if (comes === null) return
    if (isNew) debt.lost.add(id)
    else await this.#findUnusedImages(fileKey, debt)
    // only drop the image while connected, because a change that hasn't arrived yet may use it
    if (debt.unseen.has(id) && this.links.connectionOf(fileKey)?.connection === 'live') {
      this.#removeFromUnsent(fileKey, key, [id])
      await this.#save(fileKey, debt)
    } else this.#tryAgain(fileKey, debt)
    this.#reportProblems(fileKey, debt)
  }

  /**
   * Finds out which of the missing images the document doesn't use any more. They still have to be uploaded, for older
   * versions and for undo, but the user isn't told about them.
   */
  async #findUnusedImages(fileKey: string, debt: UnsentImages): Promise<void> {
    const { sends } = debt
    const shown = await this.host.imagesOf(fileKey).catch(() => null)
    const owed = this.links.record(fileKey)?.owed
    if (shown && owed && debt.sends === sends) debt.unseen = new Set(owed.filter((id) => !shown.includes(id)))
  }

  #tryAgain(fileKey: string, debt: UnsentImages): void {
    if (this.#closed || debt.cancelAgain) return
    const wait = Math.min(MAX_RETRY_DELAY, FIRST_RETRY_DELAY * 2 ** debt.tries++)
    debt.cancelAgain = this.host.time.after(wait, () => {
      debt.cancelAgain = null
      void this.retryMissingUploads(fileKey)
    })
  }

  /** Shows the user in the list of transfers why images don't reach others. */
  #reportProblems(fileKey: string, debt: UnsentImages): void {
    const { tracker } = this
    if (!this.links.record(fileKey)) return tracker.remove(debt.row)
    const { unseen } = debt
    const refused = [...debt.refused].filter(([id]) => !unseen.has(id))
    const lost = [...debt.lost].filter((id) => !unseen.has(id))
    const texts: string[] = []
    if (refused[0])
      texts.push(
        tp(refused.length, '{n} image couldn’t upload.', '{n} images couldn’t upload.'),
        refused[0][1],
      )
    if (lost.length > 0)
      texts.push(
        tp(
          lost.length,
          '{n} image is missing or damaged on this computer. Add it again.',
          '{n} images are missing or damaged on this computer. Add them again.',
        ),
      )
    const text = texts.join(' ')
    if (text === debt.told) return
    debt.told = text
    // unused images weren't uploaded, so the entry is removed instead of reporting success
    if (!text) return unseen.size > 0 ? tracker.remove(debt.row) : tracker.markDone(debt.row)
    const about = { fileKey, name: this.host.name(fileKey) ?? t('Untitled'), quiet: true }
    const retry = () => {
      debt.told = null
      tracker.addOrRestart(about)
      void this.retryMissingUploads(fileKey).then(() => this.#reportProblems(fileKey, debt))
    }
    debt.row = tracker.addOrRestart(about, { retry, cancel: () => tracker.remove(debt.row) })
    tracker.markFailed(debt.row, text)
  }
}
