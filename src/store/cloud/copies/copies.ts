import { NodeTable } from '../../../shared/document/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { Message } from '../../../shared/schema/index.ts'
import {
  type DownloadState,
  type EditorType,
  type FileMeta,
  type ReplacementReason,
  StoreError,
} from '../../../shared/store/index.ts'
import type { Log } from '../../log.ts'
import type { LinkEnd, TimeSource } from '../link-host.ts'
import type { LinkRecord } from '../link-record.ts'
import type { CloudLinks } from '../links.ts'
import { refusalCode, transferErrorMessage } from '../refusals.ts'
import type { Access } from './access.ts'
import { type EditSessions, readEditSessions } from './edit-sessions.ts'
import { type FileLocation, locationOf } from './file-location.ts'
import { findLastEqualChange } from './last-equal-change.ts'
import { downloadAndApplyChanges } from './room-changes.ts'
import { downloadSnapshot, type RoomSnapshot } from './room-snapshot.ts'

/** The parts of a file's record that a new local copy of the file takes over. */
interface CopiedRecord extends FileLocation {
  name: string
  editorType?: EditorType
  branch?: FileMeta['branch']
}

/** The parts of an older link that a new link to the same shared file takes over. */
type CopiedLink = Pick<
  LinkRecord,
  'role' | 'isBranch' | 'prototypeOnly' | 'canExport' | 'viewersCanCopy' | 'invited' | 'renamed'
>

/** A document that was downloaded from the service, and the account that was signed in at the time. */
type DownloadedDocument = RoomSnapshot & Pick<LinkRecord, 'uid'>

/**
 * A point at which the local copy and the service had the same document. `since` is the number of the last change at
 * the service before that point. `acked` is the number of the last entry in the local journal.
 */
type CommonPoint = Pick<LinkRecord, 'since' | 'acked'>

export interface CopiesHost {
  newFileKey(): string
  /** Runs a task on a file while no other page of the browser runs one. */
  alone<T>(fileKey: string, task: () => Promise<T>): Promise<T>
  /**
   * Creates a local file with a document from the service. Its layers keep their ids, because later changes refer to
   * them.
   */
  create(file: CopiedRecord & { fileKey: string; snapshot: Uint8Array; message: Message }): Promise<unknown>
  /** Whether a file's document is on this device. It isn't if the download was interrupted. */
  hasDocument(fileKey: string): Promise<boolean>
  /** Replaces the document of a file that isn't open with one from the service. */
  fill(fileKey: string, snapshot: Uint8Array, message: Message): Promise<void>
  /**
   * Replaces the document of an open file as if another user had changed it. `seq` is the number of the last change
   * from the service that the new document contains. Local changes after the journal entry `after` are applied again on
   * top. Returns the number of the journal entry before them.
   */
  replaceOpenDocument(fileKey: string, message: Message, seq: number, after?: number): Promise<number>
  headSeq(fileKey: string): Promise<number>
  /**
   * Returns the document without the changes that were made on this device after the journal entry `after`. Returns
   * null if the journal doesn't reach back that far.
   */
  documentWithoutOwnChanges(fileKey: string, after: number): Promise<NodeTable | null>
  /**
   * Finds the last journal entry that another copy of the document also contains. `drawn` contains the last change of
   * each edit session in that copy. Returns null if the journal isn't enough to find out.
   */
  lastCommonEntry(fileKey: string, drawn: EditSessions): Promise<number | null>
  /**
   * Returns the changes that were made on this device after the journal entry `after`, or null if the journal doesn't
   * reach back that far.
   */
  ownChangesAfter(fileKey: string, after: number): Promise<Uint8Array[] | null>
  /** Returns null if the file isn't on this device any more. */
  name(fileKey: string): string | null
  /** Returns the parts of a file's record that a new local copy takes over. */
  kept(fileKey: string): CopiedRecord
  isOpen(fileKey: string): Promise<boolean>
  /** Starts to download the images that a new local copy lacks. The file can already be used during the download. */
  follow(fileKey: string, document: Message): Promise<void>
  /** Notifies a file's tab of the download's progress. */
  reportProgress(fileKey: string, opening: DownloadState): void
  /**
   * Turns an outdated copy with unsent changes into a draft, so that the user doesn't lose them. The new copy `to`
   * replaces it. `link` is called to move the link to the service from the old copy to the new one.
   */
  keepOldCopyAsDraft(fileKey: string, to: string, link: () => Promise<void>): Promise<void>
  /** Called when a new copy has replaced a copy that can't be synchronised any more. */
  onReplaced(fileKey: string, by: string, why: ReplacementReason): Promise<void>
  unpack(bytes: Uint8Array): Promise<Uint8Array>
  time: TimeSource
  log: Log
}

/** Time in ms until the next attempt to replace a copy that can't be synchronised any more. */
const REPLACE_RETRY = 60_000

/** Creates the local copies of shared files, and replaces copies that can't be synchronised any more. */
export class LocalCopies {
  /** Copies that are being created, by the file's key at the service. */
  readonly #underWay = new Map<string, { fileKey: string; copy: Promise<void> }>()
  /**
   * Files whose document is already on this device but whose link isn't saved yet. Until the link is saved, they have
   * no owner.
   */
  readonly #unlinked = new Set<string>()
  readonly #replacing = new Set<string>()

  constructor(
    private readonly links: CloudLinks,
    private readonly access: Access,
    private readonly host: CopiesHost,
  ) {}

  /**
   * Opens a shared file and returns the key of its local copy, which is created if needed.
   * - With `early`, returns before the copy is complete. `host.reportProgress` then notifies the file's tab of the
   *   progress.
   * - With `fresh`, first updates an existing copy from the service.
   */
  async open(
    key: string,
    { password, early = false, fresh = false }: { password?: string; early?: boolean; fresh?: boolean } = {},
  ): Promise<string> {
    const { links, host } = this
    await links.records()
    const known = links.localFileKeyOf(key)
    if (known !== null && host.name(known) === null) await links.unlink(known)
    else if (known !== null) {
      if (!(await host.hasDocument(known))) await this.downloadListedFile(known, key, links.record(known)!)
      if (fresh)
        await this.updateUnchangedCopy(known).catch((error) =>
          host.log('warn', "couldn't refresh a shared copy", error),
        )
      // the file's tab may show that the file is closed, so try to connect it again
      links.retryClosedFiles((fileKey) => fileKey === known)
      return known
    }
    const other = this.#underWay.get(key)
    if (other) {
      if (!early) await other.copy
      return other.fileKey
    }
    const fileKey = host.newFileKey()
    // register the copy before the first request, so that opening the file twice at once doesn't create two copies
    const file = this.access.unlockAndLoadInfo(key, password)
    const copy = file.then((info) => {
      const { name, editorType, role, branch } = info
      const link: CopiedLink = branch ? { role, isBranch: true } : { role }
      return this.#make(fileKey, key, { name, editorType, ...locationOf(info) }, link)
    })
    this.#underWay.set(key, { fileKey, copy })
    copy
      .then(
        () => host.reportProgress(fileKey, { done: true }),
        (error) => host.reportProgress(fileKey, { error: transferErrorMessage(error) }),
      )
      .finally(() => this.#underWay.delete(key))
    await (early ? file : copy)
    return fileKey
  }

  /**
   * Waits until a local copy is complete, if a tab has opened the file before that. Doesn't throw if the download
   * fails, because the tab itself shows the error.
   */
  async whenComplete(fileKey: string): Promise<void> {
    for (const each of this.#underWay.values()) if (each.fileKey === fileKey) await each.copy.catch(() => {})
  }

  /**
   * Downloads a shared file's document. It belongs to the account that is signed in now, even if another one logs in
   * before the download is complete.
   */
  async #read(key: string, fileKey?: string, before?: number): Promise<DownloadedDocument> {
    const { links, host } = this
    const report =
      fileKey === undefined ? undefined : (opening: DownloadState) => host.reportProgress(fileKey, opening)
    const uid = links.userId ?? undefined
    return { ...(await downloadSnapshot(links.client, key, host.unpack, host.time, report, before)), uid }
  }

  async #make(
    fileKey: string,
    key: string,
    kept: CopiedRecord,
    link: CopiedLink,
    replaces?: string,
  ): Promise<void> {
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

  /**
   * Whether a file is about to get its link to the service. Until then it has no owner, but must not become a draft of
   * the signed-in account.
   */
  isAboutToBeLinked(fileKey: string): boolean {
    return this.#unlinked.has(fileKey)
  }

  async #link(
    fileKey: string,
    key: string,
    { role, isBranch, prototypeOnly, canExport, viewersCanCopy, invited, renamed }: CopiedLink,
    { seq: since, document, uid }: DownloadedDocument,
    replaces?: string,
  ): Promise<void> {
    const acked = await this.host.headSeq(fileKey)
    const rights = { role, isBranch, prototypeOnly, canExport, viewersCanCopy, invited }
    const link = () => this.links.link(fileKey, { key, since, acked, uid, renamed, ...rights }, replaces)
    await (replaces === undefined ? link() : this.host.keepOldCopyAsDraft(replaces, fileKey, link))
    // save which images are still missing, so that a copy of the file can wait for them
    await this.host.follow(fileKey, document)
  }

  /**
   * Downloads the document of a file that was only listed on this device. After the download, `inPlace` receives a
   * function that stores the document. It can check first whether that is still allowed.
   */
  async downloadListedFile(
    fileKey: string,
    key: string,
    link: CopiedLink = { role: 'owner' },
    inPlace = (fill: () => Promise<void>) => fill(),
  ): Promise<void> {
    const read = await this.#read(key, fileKey).catch((error) => {
      // Don't create an empty document. Otherwise the device that is still uploading the file would assume that its
      // upload is finished.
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
   * Downloads the document again if the local copy has no unsent changes. Otherwise, or if the copy is open in an
   * editor, returns false. With `isViewer`, the copy may be open, because the user only views it.
   */
  async updateUnchangedCopy(fileKey: string, { isViewer = false } = {}): Promise<boolean> {
    const { links, host } = this
    const record = links.record(fileKey)
    const isFree = async () =>
      !(await links.hasUnsentChanges(fileKey)) && (isViewer || !(await host.isOpen(fileKey)))
    if (!record || !(await isFree())) return false
    const read = await this.#read(record.key)
    const { seq, message, document } = read
    const isOlder = record.since > seq && !record.isShort && !isViewer
    // the file may have been opened or changed during the download
    if (links.record(fileKey) !== record || isOlder || !(await isFree())) return false
    links.disconnect(fileKey)
    try {
      if (await host.isOpen(fileKey)) await host.replaceOpenDocument(fileKey, document, seq)
      else await host.fill(fileKey, message, document)
    } catch (error) {
      links.connect(fileKey)
      throw error
    }
    // Create a new link. The service may still deliver changes that were sent under the old one, and the new link must
    // not take them for acknowledgements.
    await this.#link(fileKey, record.key, record, read)
    return true
  }

  /** Called when a file's connection has ended for good. Replaces the copy unless the user has lost access. */
  async handleLinkEnd(fileKey: string, { why }: LinkEnd): Promise<void> {
    if (why !== 'unshared' && why !== 'closed') await this.updateOrReplaceCopy(fileKey, why)
  }

  /**
   * Replaces a local copy that can't be synchronised any more with a new copy. If the old copy has unsent changes, it
   * is kept as a separate file. Nothing changes until the new copy is complete.
   */
  async updateOrReplaceCopy(fileKey: string, replacementReason: ReplacementReason): Promise<void> {
    const { links, host } = this
    const record = links.record(fileKey)
    // only replace copies of the signed-in account, since the service would return another document or none for a
    // different one
    if (!record || !links.belongsToUser(record) || this.#replacing.has(fileKey)) return
    const earlier = links.replacementOf(fileKey)
    const hasReplacement = earlier !== null && host.name(earlier) !== null
    const replacement = hasReplacement ? earlier : host.newFileKey()
    this.#replacing.add(fileKey)
    try {
      if (record.pendingUpload && (await this.#continueExistingFile(fileKey, record))) return
      // If the old copy has no unsent changes, just update it. Otherwise a user who was offline for weeks would get a
      // second copy of each file, and a user who may not copy the file would get a separate copy.
      const isViewer = record.role === 'viewer'
      const isBehind = replacementReason === 'too-old' || (replacementReason === 'parted' && isViewer)
      const hasNothing = isBehind && (await host.ownChangesAfter(fileKey, record.acked))?.length === 0
      if (hasNothing && (await this.updateUnchangedCopy(fileKey, { isViewer }))) return
      if (hasReplacement) await host.keepOldCopyAsDraft(fileKey, replacement, () => links.unlink(fileKey))
      else await this.#make(replacement, record.key, host.kept(fileKey), record, fileKey)
    } catch (error) {
      if (refusalCode(error) === 'no_snapshot' && record.role !== 'viewer')
        return await this.#uploadAgain(fileKey, record)
      host.log('error', 'no fresh copy of a shared file could be had', error)
      // Connect the file again later. The service will then refuse the connection for the same reason, which starts
      // another attempt to replace the copy.
      host.time.after(REPLACE_RETRY, () => links.connect(fileKey))
      return
    } finally {
      this.#replacing.delete(fileKey)
    }
    await host.onReplaced(fileKey, replacement, replacementReason)
  }

  /** Links a local file with its file at the service again, because a restored backup doesn't contain the link. */
  async restoreLink(
    fileKey: string,
    link: Pick<LinkRecord, 'key' | 'role' | 'uid' | 'wasShared'>,
  ): Promise<void> {
    const { links, host } = this
    const { key, uid } = link
    const isCopy = (record: LinkRecord) => record.key === key && (record.uid ?? uid) === uid
    if (links.record(fileKey) || (await links.records()).some(([, record]) => isCopy(record))) return
    // It's unknown which changes the service has. With `pendingUpload`, the documents are compared before anything is
    // sent.
    const acked = await host.headSeq(fileKey)
    await links.link(fileKey, { ...link, since: 0, acked, pendingUpload: true })
    links.connect(fileKey)
  }

  /**
   * Called when a file should be uploaded for the first time but the service already has content for it. This happens
   * if a restored backup doesn't contain the file's link. Links the file again, so that only the local changes are sent
   * that the service lacks. Returns false if these changes can't be determined.
   */
  async #continueExistingFile(fileKey: string, record: LinkRecord): Promise<boolean> {
    const { links } = this
    const newest = await this.#read(record.key)
    const merged = record.wasShared ? null : await this.#mergeWithOtherCopy(fileKey, record, newest)
    const common = merged ?? (await this.#findEqualPoint(fileKey, record, newest))
    if (!common || links.record(fileKey) !== record) return false
    const { copy: _, texts: _1, pendingUpload: _2, sent: _3, wasShared: _4, ...kept } = record
    await links.link(fileKey, { ...kept, ...common, uid: newest.uid })
    await this.host.follow(fileKey, newest.document)
    return true
  }

  /** Finds the last point at which the local document was equal to the one at the service. */
  async #findEqualPoint(
    fileKey: string,
    { key, acked }: LinkRecord,
    newest: DownloadedDocument,
  ): Promise<CommonPoint | null> {
    const { links, host } = this
    const document = await host.documentWithoutOwnChanges(fileKey, acked)
    const readBefore = (seq: number) => this.#read(key, undefined, seq)
    const since = document && (await findLastEqualChange(document, links, key, newest, readBefore))
    return since === null ? null : { since, acked }
  }

  /**
   * Links a file whose first content at the service came from another copy of the same file. Uses the service's current
   * document, and applies the local changes that the other copy lacked on top.
   */
  async #mergeWithOtherCopy(
    fileKey: string,
    { key }: LinkRecord,
    newest: DownloadedDocument,
  ): Promise<CommonPoint | null> {
    const { links, host } = this
    const first = newest.seq === 0 ? newest : await this.#read(key, undefined, 1).catch(() => null)
    const drawn = first?.seq === 0 ? readEditSessions(first.bytes) : null
    const last = drawn && (await host.lastCommonEntry(fileKey, drawn))
    if (last === null) return null
    const table = NodeTable.fromMessage(newest.document)
    const since = await downloadAndApplyChanges(links, key, table, newest.seq)
    return { since, acked: await host.replaceOpenDocument(fileKey, table.toMessage(), since, last) }
  }

  /** Uploads a file's content again, because the service was restored from a backup that doesn't contain it. */
  async #uploadAgain(fileKey: string, record: LinkRecord): Promise<void> {
    const { links, host } = this
    const { copy: _, texts: _1, last: _2, partial: _3, returned: _4, isShort: _5, ...kept } = record
    const acked = await host.headSeq(fileKey)
    await links.link(fileKey, { ...kept, since: 0, acked, pendingUpload: true, wasShared: true })
    links.connect(fileKey)
  }
}
