import { NodeTable } from '../../../shared/document/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { Message } from '../../../shared/schema/index.ts'
import {
  type EditorType,
  type FileMeta,
  type Opening,
  type ReplacedWhy,
  StoreError,
} from '../../../shared/store/index.ts'
import type { Log } from '../../log.ts'
import type { LinkEnd, Time } from '../link-host.ts'
import type { LinkRecord } from '../link-record.ts'
import type { CloudLinks } from '../links.ts'
import { reasonOf, refusalCode } from '../refusals.ts'
import type { Access } from './access.ts'
import { lastFrameWith } from './common.ts'
import { type Drawn, drawnIn } from './drawn.ts'
import { applyFrames } from './room-frames.ts'
import { type RoomSnapshot, readRoomSnapshot } from './room-snapshot.ts'
import { type Standing, standingOf } from './standing.ts'

interface Kept extends Standing {
  name: string
  editorType?: EditorType
  branch?: FileMeta['branch']
}

/** What a link takes over from an older one of the same file. */
type Linked = Pick<
  LinkRecord,
  'role' | 'isBranch' | 'prototypeOnly' | 'canExport' | 'viewersCanCopy' | 'invited' | 'renamed'
>

/** A room's document, and whose copy it becomes. */
type Read = RoomSnapshot & Pick<LinkRecord, 'uid'>

/** Where a copy and its room had the same document: after a frame of the room, and an entry of the copy's journal. */
type Common = Pick<LinkRecord, 'since' | 'acked'>

export interface CopiesHost {
  newFileKey(): string
  /** Runs a task on a file while no other page of the browser does. */
  alone<T>(fileKey: string, task: () => Promise<T>): Promise<T>
  /** A new file with a room's document as it is: the room's changes name its layers. */
  create(file: Kept & { fileKey: string; snapshot: Uint8Array; message: Message }): Promise<unknown>
  /** False where bringing it was interrupted. */
  hasDocument(fileKey: string): Promise<boolean>
  /** Puts a room's document in the place of a file's own. */
  fill(fileKey: string, snapshot: Uint8Array, message: Message): Promise<void>
  /**
   * The same where somebody has it open: it comes as a colleague's change, with the number of the room's last frame. What
   * was done here `after` an entry of the journal follows it. Answers the number of the last entry before that.
   */
  turnInto(fileKey: string, message: Message, seq: number, after?: number): Promise<number>
  headSeq(fileKey: string): Promise<number>
  /** The document without what was done here after an entry of its journal; null where the journal can't tell. */
  documentAt(fileKey: string, after: number): Promise<NodeTable | null>
  /** The last entry of the journal that is in a document of which only its sessions are known; null where that can't tell. */
  lastEntryIn(fileKey: string, drawn: Drawn): Promise<number | null>
  /** What was done here to a file after an entry of its journal; null where the journal can't tell. */
  ownAfter(fileKey: string, after: number): Promise<Uint8Array[] | null>
  /** Null for a file that isn't here any more. */
  name(fileKey: string): string | null
  /** What a fresh copy of a file takes over from the old one's record. */
  kept(fileKey: string): Kept
  isOpen(fileKey: string): Promise<boolean>
  /** The images of a new copy come behind it. */
  follow(fileKey: string, document: Message): Promise<void>
  /** A tab may wait for the copy already. */
  opening(fileKey: string, opening: Opening): void
  /** Before `link` lets a fresh copy take over the room of one: that one goes on as a draft of its author. */
  giveWay(fileKey: string, to: string, link: () => Promise<void>): Promise<void>
  /** A fresh copy is in the place of one that can't go on. */
  replaced(fileKey: string, by: string, why: ReplacedWhy): Promise<void>
  unpack(bytes: Uint8Array): Promise<Uint8Array>
  time: Time
  log: Log
}

/** ms until a copy that can't go on is replaced, when the fresh one didn't come. */
const REPLACE_RETRY = 60_000

/** The copies of shared files on this computer: how they come, and what follows when one can't go on. */
export class Copies {
  readonly #underWay = new Map<string, { fileKey: string; copy: Promise<void> }>()
  /** Files that are here already, and nobody's until their link is. */
  readonly #unlinked = new Set<string>()
  readonly #replacing = new Set<string>()

  constructor(
    private readonly links: CloudLinks,
    private readonly access: Access,
    private readonly host: CopiesHost,
  ) {}

  /** `early` answers before the copy is made: `host.opening` tells its tab. `fresh` gets what fonts drew elsewhere. */
  async open(
    key: string,
    { password, early = false, fresh = false }: { password?: string; early?: boolean; fresh?: boolean } = {},
  ): Promise<string> {
    const { links, host } = this
    await links.records()
    const known = links.copyOf(key)
    if (known !== null && host.name(known) === null) await links.unlink(known)
    else if (known !== null) {
      if (!(await host.hasDocument(known))) await this.linkInto(known, key, links.record(known)!)
      if (fresh)
        await this.refill(known).catch((error) => host.log('warn', "couldn't refresh a shared copy", error))
      // its tab may stand there closed
      links.retryClosed((fileKey) => fileKey === known)
      return known
    }
    const other = this.#underWay.get(key)
    if (other) {
      if (!early) await other.copy
      return other.fileKey
    }
    const fileKey = host.newFileKey()
    // noted before anything is asked: whoever opens it at the same time gets the same copy
    const file = this.access.enter(key, password)
    const copy = file.then((info) => {
      const { name, editorType, role, branch } = info
      const link: Linked = branch ? { role, isBranch: true } : { role }
      return this.#make(fileKey, key, { name, editorType, ...standingOf(info) }, link)
    })
    this.#underWay.set(key, { fileKey, copy })
    copy
      .then(
        () => host.opening(fileKey, { done: true }),
        (error) => host.opening(fileKey, { error: reasonOf(error) }),
      )
      .finally(() => this.#underWay.delete(key))
    await (early ? file : copy)
    return fileKey
  }

  /** Waits for a copy that a tab opened early; its failure is the tab's to show. */
  async settled(fileKey: string): Promise<void> {
    for (const each of this.#underWay.values()) if (each.fileKey === fileKey) await each.copy.catch(() => {})
  }

  /** Somebody else may log in before it is here: it stays that of the account that asked. */
  async #read(key: string, fileKey?: string, before?: number): Promise<Read> {
    const { links, host } = this
    const report = fileKey === undefined ? undefined : (opening: Opening) => host.opening(fileKey, opening)
    const uid = links.userId ?? undefined
    return { ...(await readRoomSnapshot(links.client, key, host.unpack, host.time, report, before)), uid }
  }

  async #make(fileKey: string, key: string, kept: Kept, link: Linked, replaces?: string): Promise<void> {
    const read = await this.#read(key, fileKey)
    this.#unlinked.add(fileKey)
    try {
      await this.host.alone(fileKey, async () => {
        await this.host.create({ ...kept, fileKey, snapshot: read.message, message: read.document })
        await this.#link(fileKey, key, link, read, replaces)
      })
    } finally {
      this.#unlinked.delete(fileKey)
    }
  }

  /** Whether a file that has no link yet is about to get one: it is no file of whoever is signed in. */
  isComing(fileKey: string): boolean {
    return this.#unlinked.has(fileKey)
  }

  async #link(
    fileKey: string,
    key: string,
    { role, isBranch, prototypeOnly, canExport, viewersCanCopy, invited, renamed }: Linked,
    { seq: since, document, uid }: Read,
    replaces?: string,
  ): Promise<void> {
    const acked = await this.host.headSeq(fileKey)
    const rights = { role, isBranch, prototypeOnly, canExport, viewersCanCopy, invited }
    const link = () => this.links.link(fileKey, { key, since, acked, uid, renamed, ...rights }, replaces)
    await (replaces === undefined ? link() : this.host.giveWay(replaces, fileKey, link))
    // whoever copies the file next has to know what is still coming
    await this.host.follow(fileKey, document)
  }

  /**
   * Brings the document of a file that this computer only lists. What linked it before counts until that is here: then
   * `inPlace` puts it there.
   */
  async linkInto(
    fileKey: string,
    key: string,
    link: Linked = { role: 'owner' },
    inPlace = (fill: () => Promise<void>) => fill(),
  ): Promise<void> {
    const read = await this.#read(key, fileKey).catch((error) => {
      // an empty document in its place would make the other computer believe that its own had arrived
      if (refusalCode(error) === 'no_snapshot')
        throw new StoreError('unavailable', t('This file is still being uploaded on another device.'), {
          code: 'no_snapshot',
        })
      throw error
    })
    await inPlace(async () => {
      await this.host.fill(fileKey, read.message, read.document)
      await this.#link(fileKey, key, link, read)
    })
  }

  /**
   * Takes the room's document for a copy that has nothing of its own. False where it has, or is in use. Whoever only views
   * draws nothing meanwhile, nor can they have what the room lacks.
   */
  async refill(fileKey: string, { isViewer = false } = {}): Promise<boolean> {
    const { links, host } = this
    const record = links.record(fileKey)
    const isFree = async () =>
      !(await links.hasUnsent(fileKey)) && (isViewer || !(await host.isOpen(fileKey)))
    if (!record || !(await isFree())) return false
    const read = await this.#read(record.key)
    const { seq, message, document } = read
    const isOlder = record.since > seq && !record.isShort && !isViewer
    // somebody may have opened it meanwhile
    if (links.record(fileKey) !== record || isOlder || !(await isFree())) return false
    links.part(fileKey)
    try {
      if (await host.isOpen(fileKey)) await host.turnInto(fileKey, document, seq)
      else await host.fill(fileKey, message, document)
    } catch (error) {
      links.join(fileKey)
      throw error
    }
    // linked anew: its earlier sessions wrote frames that the document may still lack
    await this.#link(fileKey, record.key, record, read)
    return true
  }

  /** A link that is over for another reason than the connection. */
  async ended(fileKey: string, { why }: LinkEnd): Promise<void> {
    if (why !== 'unshared' && why !== 'closed') await this.replace(fileKey, why)
  }

  /** A fresh copy takes over; the old one stays beside it with all its own work, but only once the fresh one is there. */
  async replace(fileKey: string, why: ReplacedWhy): Promise<void> {
    const { links, host } = this
    const record = links.record(fileKey)
    // by another account its room would give another copy, or none
    if (!record || !links.isOwn(record) || this.#replacing.has(fileKey)) return
    const fresh = host.newFileKey()
    this.#replacing.add(fileKey)
    try {
      if (record.pendingUpload && (await this.#goOn(fileKey, record))) return
      // whoever was away for weeks would find a second copy of every file, and who may not copy it would get one
      const isViewer = record.role === 'viewer'
      const isBehind = why === 'too-old' || (why === 'parted' && isViewer)
      const hasNothing = isBehind && (await host.ownAfter(fileKey, record.acked))?.length === 0
      if (hasNothing && (await this.refill(fileKey, { isViewer }))) return
      await this.#make(fresh, record.key, host.kept(fileKey), record, fileKey)
    } catch (error) {
      if (refusalCode(error) === 'no_snapshot' && record.role !== 'viewer')
        return await this.#bringAnew(fileKey, record)
      host.log('error', 'no fresh copy of a shared file could be had', error)
      // the room says the same again, and so it comes back here
      host.time.after(REPLACE_RETRY, () => links.join(fileKey))
      return
    } finally {
      this.#replacing.delete(fileKey)
    }
    await host.replaced(fileKey, fresh, why)
  }

  /** A file of this computer goes on in its room, of which a backup that came here knows nothing. */
  async linkAgain(
    fileKey: string,
    link: Pick<LinkRecord, 'key' | 'role' | 'uid' | 'wasShared'>,
  ): Promise<void> {
    const { links, host } = this
    const { key, uid } = link
    const isCopy = (record: LinkRecord) => record.key === key && (record.uid ?? uid) === uid
    if (links.record(fileKey) || (await links.records()).some(([, record]) => isCopy(record))) return
    // until the room's content was seen, all that is here may be missing there
    const acked = await host.headSeq(fileKey)
    await links.link(fileKey, { ...link, since: 0, acked, pendingUpload: true })
    links.join(fileKey)
  }

  /**
   * A file that should go into its room, which has it already: a backup of this computer knows nothing of their link. It
   * goes on with what was drawn here since both were one. False where nobody can tell that.
   */
  async #goOn(fileKey: string, record: LinkRecord): Promise<boolean> {
    const { links } = this
    const newest = await this.#read(record.key)
    const merged = record.wasShared ? null : await this.#merged(fileKey, record, newest)
    const common = merged ?? (await this.#alike(fileKey, record, newest))
    if (!common || links.record(fileKey) !== record) return false
    const { copy: _, texts: _1, pendingUpload: _2, sent: _3, wasShared: _4, ...kept } = record
    await links.link(fileKey, { ...kept, ...common, uid: newest.uid })
    await this.host.follow(fileKey, newest.document)
    return true
  }

  /** Where the document was the same here and there. */
  async #alike(fileKey: string, { key, acked }: LinkRecord, newest: Read): Promise<Common | null> {
    const { links, host } = this
    const document = await host.documentAt(fileKey, acked)
    const readBefore = (seq: number) => this.#read(key, undefined, seq)
    const since = document && (await lastFrameWith(document, links, key, newest, readBefore))
    return since === null ? null : { since, acked }
  }

  /** The room began with another copy of the file: what that lacked is done to the room's document once more. */
  async #merged(fileKey: string, { key }: LinkRecord, newest: Read): Promise<Common | null> {
    const { links, host } = this
    const first = newest.seq === 0 ? newest : await this.#read(key, undefined, 1).catch(() => null)
    const drawn = first?.seq === 0 ? drawnIn(first.bytes) : null
    const last = drawn && (await host.lastEntryIn(fileKey, drawn))
    if (last === null) return null
    const table = NodeTable.fromMessage(newest.document)
    const since = await applyFrames(links, key, table, newest.seq)
    return { since, acked: await host.turnInto(fileKey, table.toMessage(), since, last) }
  }

  /** The service came back from a backup of the moment before the file's content arrived: this copy brings it. */
  async #bringAnew(fileKey: string, record: LinkRecord): Promise<void> {
    const { links, host } = this
    const { copy: _, texts: _1, last: _2, partial: _3, returned: _4, isShort: _5, ...kept } = record
    const acked = await host.headSeq(fileKey)
    await links.link(fileKey, { ...kept, since: 0, acked, pendingUpload: true, wasShared: true })
    links.join(fileKey)
  }
}
