import { t, tp } from '../../../shared/i18n/index.ts'
import type { Log } from '../../log.ts'
import { SerialQueue } from '../../queue.ts'
import type { Time } from '../link-host.ts'
import type { CloudLinks } from '../links.ts'
import { reasonOf } from '../refusals.ts'
import { type Delays, type Sleep, withRetry } from '../retry.ts'
import { AT_ONCE, missingImages, type ReadImage, type Sending, sendImage, soundImage } from './send-images.ts'
import type { UploadTracker } from './tracker.ts'
import { UPLOAD_RETRY_DELAYS } from './uploads.ts'

/** ms that a change waits for its images. */
const SOON = 1000
/** ms until what was refused is tried again by itself: twice as many each time. */
const AGAIN = 60_000
const LONGEST_AGAIN = 60 * 60_000
/** ms that a call may take without any bytes, and bytes that go in each ms on the slowest line. */
const PATIENCE = 60_000
const SLOWEST = 10

export interface OwedHost {
  /** Null for a file that isn't here any more. */
  name(fileKey: string): string | null
  image: ReadImage
  /** The images that a file shows now. */
  shown(fileKey: string): Promise<readonly string[]>
  /** Waits for an image that a file owes. Fails where only the connection is lacking; false: nobody can give it. */
  comes(id: string, fileKey: string): Promise<boolean>
  /** Gets an image that is damaged here out of a room. */
  mend(key: string, id: string): Promise<void>
  time: Time
  log: Log
}

const newLines = () => Array.from({ length: AT_ONCE }, () => new SerialQueue())

/** What one room lacks. */
interface Debt {
  /** Images that the room has for sure. */
  there: Set<string>
  underWay: Set<string>
  /** Why it didn't get others. */
  refused: Map<string, string>
  /** They aren't here either. */
  lost: Set<string>
  /** Nobody sees them any more, and so nobody reads of them: their layers were deleted, or never came to be by Undo. */
  unseen: Set<string>
  /** Some are noted on the disk. */
  isSaved: boolean
  tries: number
  /** Changes whose images weren't there. */
  sends: number
  cancelAgain: (() => void) | null
  /** In the list of transfers, and what stands there. */
  row: string
  told: string | null
}

/**
 * The images that rooms still have to get from here. Nobody's changes wait long for them: what is late is noted with the
 * file's link, and follows, after the next start too.
 */
export class OwedImages {
  /** By room. */
  readonly #debts = new Map<string, Debt>()
  #lines = newLines()
  #next = 0
  #closed = false

  constructor(
    private readonly links: CloudLinks,
    private readonly tracker: UploadTracker,
    private readonly host: OwedHost,
    private readonly options: { retryDelays?: Delays; sleep?: Sleep } = {},
  ) {}

  /** The images of a change go ahead of it, so that whoever gets it can draw them, unless that takes too long. */
  async send(fileKey: string, images: string[]): Promise<void> {
    const { links, host } = this
    const record = links.record(fileKey)
    if (!record) return
    const debt = this.#debtOf(record.key)
    const owed = images.filter((id) => !debt.there.has(id))
    if (owed.length === 0) return
    // once something is late, the next changes don't wait either
    const isBehind = debt.underWay.size > 0
    record.owed = [...new Set([...(record.owed ?? []), ...owed])]
    debt.sends++
    for (const id of owed) debt.unseen.delete(id)
    const settled = this.#settle(fileKey, owed, { isNew: true })
    if (!isBehind)
      await Promise.race([settled, new Promise<void>((late) => void host.time.after(SOON, late))])
    // before the change is gone: nothing else knows of them then
    if (owed.some((id) => record.owed?.includes(id))) await this.#save(fileKey, debt)
  }

  /** Tries everything again that a file's room lacks: there may be a connection now, or storage. */
  async follow(fileKey: string): Promise<void> {
    const record = this.links.record(fileKey)
    if (!record) return
    const debt = this.#debtOf(record.key)
    debt.there.clear()
    debt.isSaved = record.owed !== undefined
    if (record.owed) await this.#settle(fileKey, record.owed)
  }

  /** After signing in. */
  async resume(): Promise<void> {
    this.#forget()
    for (const [fileKey, { owed }] of await this.links.records()) if (owed) void this.follow(fileKey)
  }

  /** An image is here that was missing: rooms may wait for it. */
  async arrived(id: string): Promise<void> {
    for (const [fileKey, { owed }] of await this.links.records())
      if (owed?.includes(id)) await this.#settle(fileKey, [id])
  }

  /** The file's room got an image just now, perhaps from a colleague. */
  async came(fileKey: string, id: string): Promise<void> {
    if (this.links.record(fileKey)?.owed?.includes(id)) await this.#settle(fileKey, [id])
  }

  close(): void {
    this.#closed = true
    this.#forget()
  }

  #forget(): void {
    for (const { cancelAgain } of this.#debts.values()) cancelAgain?.()
    this.#debts.clear()
    // nobody waits behind what a former session still sends
    this.#lines = newLines()
  }

  #debtOf(key: string): Debt {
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

  async #save(fileKey: string, debt: Debt): Promise<void> {
    debt.isSaved = this.links.record(fileKey)?.owed !== undefined
    // the next start may have the folder already
    if (this.#closed) return
    await this.links
      .keep()
      .catch((error) => this.host.log('error', "images that a room lacks weren't noted", error))
  }

  /** Never fails. `isNew`: whoever added them is told of what can't be had. */
  async #settle(fileKey: string, images: string[], { isNew = false, mayWait = true } = {}): Promise<void> {
    const { links } = this
    const record = links.record(fileKey)
    if (!record || this.#closed || !links.signedIn || !links.isOwn(record) || record.role === 'viewer') return
    const { key } = record
    const debt = this.#debtOf(key)
    const due = images.filter((id) => record.owed?.includes(id) && !debt.underWay.has(id))
    if (due.length === 0) return
    for (const id of due) debt.underWay.add(id)
    links.noteSendsImages(fileKey, true)
    const arrived = (ids: string[]) => {
      for (const id of ids) debt.there.add(id)
      this.#strike(fileKey, key, ids)
    }
    const send = async (id: string) => {
      const bytes = await soundImage(this.host.image, id)
      if (!bytes) {
        if (mayWait) void this.#await(fileKey, key, id, isNew)
        return
      }
      const signal = AbortSignal.timeout(PATIENCE + Math.ceil(bytes.length / SLOWEST))
      await sendImage(this.#sending(key, signal), id, bytes)
      arrived([id])
      debt.tries = 0
    }
    const refuse = (id: string, error: unknown) => {
      this.host.log('warn', `image ${id} didn't reach its room`, error)
      debt.refused.set(id, reasonOf(error))
    }
    try {
      const missing = await missingImages(this.#sending(key, AbortSignal.timeout(PATIENCE)), due)
      const there = due.filter((id) => !missing.includes(id))
      arrived(there)
      if (!isNew) void this.#mend(key, there)
      await Promise.all(missing.map((id) => this.#inLine(() => send(id)).catch((error) => refuse(id, error))))
    } catch (error) {
      for (const id of due) refuse(id, error)
    }
    for (const id of due) debt.underWay.delete(id)
    if (debt.underWay.size === 0) links.noteSendsImages(fileKey, false)
    if (debt.isSaved) await this.#save(fileKey, debt)
    if (!isNew && debt.refused.size > 0) await this.#passOver(fileKey, debt)
    this.#tell(fileKey, debt)
    if (debt.refused.size > 0) this.#tryAgain(fileKey, debt)
  }

  /** These are owed no more. */
  #strike(fileKey: string, key: string, ids: string[]): void {
    const { refused, lost, unseen } = this.#debtOf(key)
    for (const id of ids) for (const each of [refused, lost, unseen]) each.delete(id)
    // a fresh copy may have taken over meanwhile
    const record = this.links.record(fileKey)
    if (record?.key !== key || !record.owed || !this.links.mayChange(fileKey)) return
    record.owed = record.owed.filter((id) => !ids.includes(id))
    if (record.owed.length === 0) delete record.owed
  }

  #sending(key: string, signal: AbortSignal): Sending {
    const { retryDelays = UPLOAD_RETRY_DELAYS, sleep } = this.options
    return {
      client: this.links.client,
      key,
      retry: (request) => withRetry(retryDelays, request, undefined, sleep),
      signal,
    }
  }

  /** A few are on their way at once, of all files. */
  #inLine(task: () => Promise<void>): Promise<void> {
    const free = this.#lines.find((line) => !line.busy)
    return (free ?? this.#lines[this.#next++ % AT_ONCE]!).run(task)
  }

  /** What couldn't leave because it is damaged here comes back whole once somebody else sent it. */
  async #mend(key: string, images: string[]): Promise<void> {
    const { host } = this
    for (const id of images)
      if (!(await soundImage(host.image, id)))
        await host.mend(key, id).catch((error) => host.log('warn', `image ${id} stays damaged`, error))
  }

  /** One that isn't here in one piece may be on its way from another file. */
  async #await(fileKey: string, key: string, id: string, isNew: boolean): Promise<void> {
    const debt = this.#debtOf(key)
    // without a connection it is asked for again with the next one
    const comes = await this.host.comes(id, fileKey).catch(() => null)
    if (comes) return this.#settle(fileKey, [id], { isNew, mayWait: false })
    if (comes === null) return
    if (isNew) debt.lost.add(id)
    else await this.#passOver(fileKey, debt)
    // a change that is still on its way here may show it
    if (debt.unseen.has(id) && this.links.live(fileKey)?.connection === 'live') {
      this.#strike(fileKey, key, [id])
      await this.#save(fileKey, debt)
    } else this.#tryAgain(fileKey, debt)
    this.#tell(fileKey, debt)
  }

  /** What nobody sees any more stays owed: an older version may show it, or somebody's Undo. Nobody reads of it. */
  async #passOver(fileKey: string, debt: Debt): Promise<void> {
    const { sends } = debt
    const shown = await this.host.shown(fileKey).catch(() => null)
    const owed = this.links.record(fileKey)?.owed
    if (shown && owed && debt.sends === sends) debt.unseen = new Set(owed.filter((id) => !shown.includes(id)))
  }

  #tryAgain(fileKey: string, debt: Debt): void {
    if (this.#closed || debt.cancelAgain) return
    const wait = Math.min(LONGEST_AGAIN, AGAIN * 2 ** debt.tries++)
    debt.cancelAgain = this.host.time.after(wait, () => {
      debt.cancelAgain = null
      void this.follow(fileKey)
    })
  }

  /** Whoever works on the file reads why its images don't reach the others. */
  #tell(fileKey: string, debt: Debt): void {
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
    // nothing was uploaded that it could tell of
    if (!text) return unseen.size > 0 ? tracker.remove(debt.row) : tracker.done(debt.row)
    const about = { fileKey, name: this.host.name(fileKey) ?? t('Untitled'), quiet: true }
    const retry = () => {
      debt.told = null
      tracker.begin(about)
      void this.follow(fileKey).then(() => this.#tell(fileKey, debt))
    }
    debt.row = tracker.begin(about, { retry, cancel: () => tracker.remove(debt.row) })
    tracker.failed(debt.row, text)
  }
}
