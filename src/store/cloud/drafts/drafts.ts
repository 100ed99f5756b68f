import { LONGEST_FILE_NAME } from '../../../shared/cloud/limits.ts'
import type { Draft } from '../../../shared/cloud/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import {
  type CacheInfo,
  type DraftsEvent,
  type DraftsStatus,
  type FileMeta,
  isStoreError,
  StoreError,
} from '../../../shared/store/index.ts'
import { isCanceled } from '../../../shared/store/transfers.ts'
import { truncateText } from '../../../shared/text/truncate.ts'
import { parseHlc } from '../../clock.ts'
import { forEachLimited } from '../../for-each-limited.ts'
import type { DraftsHost } from '../../hosts/drafts-host.ts'
import { SerialQueues } from '../../serial-queue.ts'
import type { CloudHost } from '../cloud-host.ts'
import type { LocalCopies } from '../copies/copies.ts'
import type { FileLabels } from '../file-labels.ts'
import type { TimeSource } from '../link-host.ts'
import type { LinkRecord } from '../link-record.ts'
import type { CloudLinks } from '../links.ts'
import { refusalCode } from '../refusals.ts'
import type { Content, Uploads } from '../transfers/uploads.ts'
import { DraftCache } from './cache.ts'
import {
  type DraftState,
  draftStateOf,
  isLostOrgCopy,
  isRegistered,
  type OrgDestination,
} from './draft-state.ts'
import { LostFileDrafts } from './lost-file-drafts.ts'
import { DraftListUpdate, registrationRetryPatch } from './update-from-list.ts'

/** How often drafts are synchronised with the service while the program runs, in ms. */
const SYNC_INTERVAL = 60_000
/**
 * Time in ms between the download of a draft and the check of the disk limit, which may remove other drafts from this
 * device.
 */
const EVICT_DELAY = 2000
/** Maximum age of the list of drafts when the service can be reached again, in ms. An older list is loaded again. */
const MAX_LIST_AGE = 5000
/**
 * Time in ms after which the list of drafts is checked for a draft that another device is just creating. It doubles
 * with each check.
 */
const FIRST_RECHECK_DELAY = 3000
/** How long documents stay on this device after `pauseEviction` was called, whatever the disk limit is. In ms. */
const KEEP_DOCUMENTS_MS = 15 * 60_000
/**
 * Maximum number of drafts for which requests are sent at the same time, since the user may delete hundreds at once.
 */
const MAX_PARALLEL_REQUESTS = 8

/** Why the service refused to delete a draft. */
export interface DeletionRefused {
  error: unknown
  /** Whether the draft was restored from the trash on another device. */
  isBack: boolean
}

export interface DraftsParts {
  host: DraftsHost
  links: CloudLinks
  labels: FileLabels
  uploads: Uploads
  copies: LocalCopies
  content(fileKey: string): Promise<Content>
  /** Runs a task on a file while no other page of the browser runs one. */
  alone<T>(fileKey: string, task: () => Promise<T>): Promise<T>
  sharing?: CloudHost['sharing']
  /**
   * Called when a file that was created for an organisation's folder has arrived in that folder, or has to stay a
   * draft.
   */
  placed(fileKey: string, into: OrgDestination): void
  /** Adds a message for the user to a file's entry in the list of uploads. */
  addUploadMessage(fileKey: string, text: string): void
  time: TimeSource
  emit(event: DraftsEvent): void
}

/**
 * Manages the signed-in user's drafts. They are stored in the cloud and listed on every device. A draft's document is
 * downloaded when it is needed.
 */
export class PersonalDrafts {
  readonly cache: DraftCache
  readonly #refresh: DraftListUpdate
  readonly #twins: LostFileDrafts
  /** One queue for each file, in which its document is downloaded and removed. */
  readonly #documentQueues = new SerialQueues()
  /** Drafts whose previous link is just being removed. They must not be registered at the service before that. */
  readonly #leaving = new Set<string>()
  /** Drafts that are just being registered at the service. Any other request about them has to wait. */
  readonly #registering = new Map<string, Promise<void>>()
  /** Deleted accounts whose files are just being turned into local files. */
  readonly #releasing = new Map<string, Promise<void>>()
  #status: DraftsStatus = { uid: null, online: false, checked: false, syncedAt: null, migration: null }
  /** Increases when another account signs in, so that tasks for the previous one stop. */
  #generation = 0
  /**
   * When each draft was last renamed or moved on this device. If a list of drafts was requested before that time, its
   * entry for the draft is outdated.
   */
  readonly #changedAt = new Map<string, number>()
  /** The account's drafts, as the service listed them last. */
  #listed: readonly Draft[] | null = null
  #syncing: Promise<void> | null = null
  #again = false
  #closed = false
  #cancelRetry: (() => void) | null = null
  #cancelEvict: (() => void) | null = null
  #keptUntil = 0
  #nextLook = FIRST_RECHECK_DELAY

  constructor(private readonly parts: DraftsParts) {
    const { host, links, labels } = parts
    this.cache = new DraftCache(
      host,
      links,
      (fileKey) => this.#documentQueues.getOrCreateQueue(fileKey),
      () => this.#status.uid,
    )
    this.#refresh = new DraftListUpdate(host, links, labels, (fileKey) => parts.uploads.isSharing(fileKey))
    this.#twins = new LostFileDrafts(
      host,
      links,
      parts.copies,
      (fileKey) => this.#documentQueues.getOrCreateQueue(fileKey),
      () => this.#syncForOtherDevice(),
    )
  }

  get status(): DraftsStatus {
    return { ...this.#status }
  }

  #set(status: Partial<DraftsStatus>): void {
    Object.assign(this.#status, status)
    this.parts.emit({ type: 'status', status: this.status })
  }

  /**
   * Returns a function with which a long task checks whether it may continue. The task must stop when another account
   * has signed in or the store was closed.
   */
  #watch(): () => boolean {
    const generation = this.#generation
    return () => generation === this.#generation && !this.#closed && this.parts.links.signedIn
  }

  /**
   * Called as soon as another account has signed in, or the user has signed out. New files belong to the new account
   * from then on.
   */
  handleAccountChange(): void {
    const { links } = this.parts
    const uid = links.signedIn && !links.isGuest ? links.userId : null
    if (uid === this.#status.uid) return
    this.#generation++
    // don't wait for requests of the previous account
    this.#syncing = null
    this.#listed = null
    this.#set({ uid, online: false, checked: false, migration: null })
  }

  /** Called after each login and logout. Synchronises the drafts of the signed-in account. */
  async sessionChanged(): Promise<void> {
    this.handleAccountChange()
    if (this.#status.uid !== null) await this.sync()
  }

  /**
   * Synchronises drafts with the service. If a synchronisation is already running, another one follows. With
   * `skipEviction`, the disk limit isn't checked afterwards, because the check has to measure all documents.
   */
  sync(skipEviction = false): Promise<void> {
    if (this.#syncing) {
      this.#again = true
      return this.#syncing
    }
    const syncing = this.#syncUntilDone(skipEviction).finally(() => {
      if (this.#syncing === syncing) this.#syncing = null
    })
    this.#syncing = syncing
    return syncing
  }

  async #syncUntilDone(inPassing: boolean): Promise<void> {
    const { log } = this.parts.host
    const isCurrent = this.#watch()
    do {
      this.#again = false
      const { sharing, alone } = this.parts
      const follows = sharing?.followsDrafts !== false
      const listing = [() => this.#turnLocalFilesIntoDrafts(), () => this.refresh()].map(
        (step) => () => alone('drafts', step as () => Promise<unknown>),
      )
      const steps = follows ? listing : [() => this.#resumeRegistration()]
      for (const step of [...steps, () => this.#registerAll()]) {
        if (!isCurrent() || this.#status.uid === null) break
        await step().catch((error) => log('warn', 'cloud: a step of the sync failed', error))
      }
      if (follows && !inPassing) this.#evictSoon(0)
    } while (this.#again && isCurrent())
  }

  #drafts(test: (place: DraftState) => boolean): FileMeta[] {
    const { uid } = this.#status
    return this.parts.host.metas().filter((meta) => {
      const place = draftStateOf(meta)
      return place !== null && place.uid === uid && test(place)
    })
  }

  /**
   * Turns the copy of a file into a draft if the user has changed it after losing access to the file. Earlier versions
   * of the application showed such copies in no list.
   */
  async #keepChangedLostCopy({ fileKey, updatedAt, cloud, _clk }: FileMeta): Promise<void> {
    const leftAt = parseHlc(_clk.cloud ?? '')?.ms ?? 0
    if (updatedAt <= leftAt) return
    const { uid } = cloud!
    await this.parts.host.patchMeta(fileKey, { space: null, cloud: { uid, key: null, pendingCreate: true } })
  }

  /** Turns the files on this device into drafts of an account that signs in here for the first time. */
  async #turnLocalFilesIntoDrafts(): Promise<void> {
    const { host, links, copies, sharing, alone } = this.parts
    const uid = this.#status.uid!
    const isCurrent = this.#watch()
    for (const meta of host.metas()) {
      const { fileKey } = meta
      if (!isCurrent()) return
      if (draftStateOf(meta)?.uid === uid && isLostOrgCopy(meta, links.record(fileKey) !== null))
        await this.#keepChangedLostCopy(meta)
      if (meta.cloud || meta.space || meta.branch || copies.isAboutToBeLinked(fileKey)) continue
      // if another page of the browser is just linking the file with the service, wait until it has finished
      if (sharing && !links.record(fileKey)) await alone(fileKey, async () => {})
      const link = links.record(fileKey)
      const isOthers = link && (link.role !== 'owner' || (link.uid !== undefined && link.uid !== uid))
      if (isOthers || link?.isBranch) continue
      // A published library stays in its folder. Other drafts have no folder, so the folders' names become part of the
      // file's name.
      const isLibrary = host.isLibrary(fileKey)
      const name = isLibrary ? meta.name : [...host.folderPath(meta), meta.name].join(' / ')
      const patch = { name, trashedAt: host.trashedAt(meta), folderId: isLibrary ? meta.folderId : null }
      if (!link) {
        const cloud = { uid, key: links.newRoomKey(fileKey), pendingCreate: true }
        await host.patchMeta(fileKey, { ...patch, cloud })
        continue
      }
      link.uid = uid
      await links.saveLinks()
      await host.patchMeta(fileKey, { ...patch, cloud: { uid, key: link.key } })
      if (name !== meta.name) await this.parts.labels.send(fileKey)
    }
  }

  /**
   * Links drafts with the service again if their link is missing, because a backup was restored that is older than the
   * link. Must be called before anybody edits the drafts.
   */
  async restoreMissingLinks(): Promise<void> {
    const { host, links, copies } = this.parts
    for (const meta of host.metas()) {
      const { fileKey } = meta
      const place = draftStateOf(meta)
      if (!isRegistered(place) || place.remote || place.onlyHere || links.record(fileKey)) continue
      await copies
        .restoreLink(fileKey, { key: place.key, role: 'owner', uid: place.uid, wasShared: true })
        .catch((error) => host.log('warn', `draft ${fileKey} has no room`, error))
    }
  }

  /**
   * Returns the key of a draft that the account already has for this file, or null. Such a draft exists if the file's
   * record was restored from a backup that is older than the draft's registration. The file from which this one was
   * copied (`copyOf`) is ignored, although its key may begin in the same way.
   */
  async #findEarlierDraft({ fileKey, copyOf }: FileMeta, own: string | null): Promise<string | null> {
    const { links } = this.parts
    const drafts = this.#listed ?? (await links.client.call('GET /me/drafts', {})).drafts
    if (drafts.some(({ key }) => key === own)) return null
    const there = drafts.filter(({ key }) => key.startsWith(`${fileKey}-`) && key !== copyOf?.key)
    const newest = there.sort((a, b) => b.updatedAt - a.updatedAt)[0]
    return newest && links.localFileKeyOf(newest.key) === null ? newest.key : null
  }

  async #linkWithDraft(fileKey: string, uid: string, key: string): Promise<void> {
    const { host, copies } = this.parts
    const listed = this.keyOfListedDraft(key)
    await host.patchMeta(fileKey, { cloud: { uid, key } })
    await copies.restoreLink(fileKey, { key, role: 'owner', uid })
    if (listed !== null) await host.deleteDuplicate(listed, fileKey)
  }

  /** Registers a new file at the service. Its record was marked with `createDraftFields`. */
  async created(fileKey: string): Promise<void> {
    await this.#register(fileKey)
    this.#retryPending()
  }

  /**
   * Registers a new file in the organisation's folder for which it was created. Throws if the first attempt fails.
   * Further attempts follow until the file is in the folder, has to stay a draft, or is deleted by the caller.
   */
  async registerInOrg(fileKey: string): Promise<void> {
    try {
      await this.#register(fileKey, true)
    } finally {
      this.#retryPending()
    }
  }

  /**
   * The account that new files belong to. After a session was lost without a logout, this is still the same account.
   */
  get #currentOwner(): string | null {
    return this.#status.uid ?? this.parts.host.absent()
  }

  /** Returns the account, or null if it was deleted, because the files of a deleted account could never be opened. */
  #unlessDeleted(uid: string | null): string | null {
    return uid === null || this.parts.host.isDeleted(uid) ? null : uid
  }

  /**
   * Returns the fields that mark a new file as an account's draft, or null if it belongs to no account. A copy belongs
   * to the owner of its `sourceFileKey`, even while no user is signed in.
   */
  createDraftFields(fileKey: string, sourceFileKey?: string): Pick<FileMeta, 'cloud'> | null {
    const { host, links } = this.parts
    if (links.isGuest) return null
    const uid = this.#unlessDeleted(
      (sourceFileKey === undefined ? null : host.ownerOf(sourceFileKey)) ?? this.#currentOwner,
    )
    return uid === null
      ? null
      : { cloud: { uid, key: this.parts.links.newRoomKey(fileKey), pendingCreate: true } }
  }

  /**
   * Turns a file into a separate draft of its author, because the service doesn't accept its changes.
   * - `leave` removes the file's old link to the service. The owner is saved before that, because the signed-in account
   *   takes over files without an owner.
   * - `lost` is the old link if the user has lost access to the file.
   */
  async keepAsDraft(
    fileKey: string,
    uid: string | undefined,
    leave: () => Promise<void>,
    lost?: LinkRecord,
  ): Promise<void> {
    const { host } = this.parts
    const owner = this.#unlessDeleted(uid ?? host.ownerOf(fileKey) ?? this.#currentOwner)
    const mark = lost && owner !== null ? await this.#twins.fieldsForUnchangedCopy(fileKey, owner, lost) : {}
    const cloud = owner === null ? null : { uid: owner, key: null, pendingCreate: true, ...mark }
    this.#leaving.add(fileKey)
    try {
      await host.patchMeta(fileKey, { space: null, invitedTo: null, branch: null, cloud })
      await leave()
    } finally {
      this.#leaving.delete(fileKey)
    }
    void this.created(fileKey).catch((error) => host.log('warn', "a kept copy didn't become a draft", error))
  }

  /**
   * Turns the files of a deleted account into local files, because users can't log in to the account any more. Files
   * that others shared with the account are handled as if the user had lost access. If this is interrupted, the caller
   * calls it again later.
   */
  releaseFilesOfDeletedAccount(uid: string): Promise<void> {
    const releasing =
      this.#releasing.get(uid) ?? this.#releaseFiles(uid).finally(() => this.#releasing.delete(uid))
    this.#releasing.set(uid, releasing)
    return releasing
  }

  async #releaseFiles(uid: string): Promise<void> {
    const { host, links } = this.parts
    host.deleted(uid)
    const theirs = host.metas().filter((meta) => host.ownerOf(meta.fileKey) === uid)
    await forEachLimited(theirs, MAX_PARALLEL_REQUESTS, async ({ fileKey }) => {
      if (this.#closed) throw new StoreError('unavailable', 'The store is closing')
      // the user has logged in to the account after all
      if (!host.isDeleted(uid)) return
      await links.handleLostAccess(fileKey)
      const meta = host.getMeta(fileKey)
      if (!meta || links.record(fileKey)) return
      if (draftStateOf(meta)?.remote) await host.deleteFile(fileKey)
      else if (meta.cloud) await host.patchMeta(fileKey, { cloud: null })
    })
    // if another account is signed in, the files become its drafts now
    if (this.#status.uid !== null) void this.sync(true)
  }

  /**
   * Registers drafts again if their page was closed after the registration but before their link was saved. In a
   * browser, each editor's page does this for the file that it shows, and the home page for all other drafts.
   */
  async #resumeRegistration(): Promise<void> {
    const { host, links, sharing, alone } = this.parts
    for (const { fileKey } of this.#drafts(isRegistered).filter(({ fileKey }) => sharing?.isMine(fileKey)))
      await alone(fileKey, async () => {
        const meta = host.getMeta(fileKey)
        const again = meta && registrationRetryPatch(meta, links)
        if (again) await host.patchMeta(fileKey, again)
      })
  }

  async #registerAll(): Promise<void> {
    const { sharing } = this.parts
    const isOurs = ({ fileKey }: FileMeta) => !sharing || sharing.followsDrafts || sharing.isMine(fileKey)
    const pending = this.#drafts(({ pendingCreate }) => pendingCreate === true).filter(isOurs)
    if (pending.length === 0) return
    const isCurrent = this.#watch()
    const migration = { total: pending.length, done: 0, failed: 0 }
    this.#set({ migration })
    for (const { fileKey } of pending) {
      const isDone = await this.#register(fileKey)
      if (!isCurrent()) return
      migration[isDone ? 'done' : 'failed']++
      this.#set({ migration: { ...migration } })
      if (!isDone && !this.#status.online) break
    }
    if (migration.done + migration.failed === migration.total) this.#set({ migration: null })
    this.#retryPending()
  }

  /** Whether the service still lacks a draft or its current name. */
  get #hasPending(): boolean {
    return this.#drafts(({ pendingCreate, renamed }) => Boolean(pendingCreate || renamed)).length > 0
  }

  #retryPending(): void {
    if (this.#hasPending) this.#retryLater()
  }

  /**
   * Called when the service can be reached again. Synchronises at once if the service lacks something or the list of
   * drafts is old.
   */
  syncIfDue(): void {
    const sinceList = this.parts.host.now() - (this.#status.syncedAt ?? 0)
    const isListed = this.#syncing !== null || sinceList < MAX_LIST_AGE
    if (this.#hasPending || !isListed) void this.sync(true)
  }

  async #register(fileKey: string, throws = false): Promise<boolean> {
    // Register the device first. Only the device that registers a file may upload its content.
    await this.parts.links.deviceRegistered
    return this.parts.alone(fileKey, () => this.#registerAlone(fileKey, throws))
  }

  async #registerAlone(fileKey: string, throws = false): Promise<boolean> {
    const { host, links, uploads, sharing } = this.parts
    const meta = host.getMeta(fileKey)
    const place = meta && draftStateOf(meta)
    const { uid } = place ?? {}
    // otherwise the service would register the draft for another account
    const isTheirs = () => uid === this.#status.uid && uid === links.userId && links.signedIn
    if (!place?.pendingCreate || !isTheirs() || this.#leaving.has(fileKey)) return false
    const link = links.record(fileKey)
    // a file that was moved to the trash before its registration isn't moved to the organisation, but stays in the
    // user's own trash
    const into = host.trashedAt(meta!) === null ? place.into : undefined
    if (link) {
      if (into) await this.#moveToOrg(fileKey, link.key, into)
      else await host.patchMeta(fileKey, { cloud: { uid, key: link.key } })
      links.connect(fileKey)
      return true
    }
    // Check whether another device has already created a draft of the same unchanged copy. Not in a browser, where
    // another page may have the file open.
    const spare = !sharing && (await this.#twins.isStillUnchanged(fileKey)) ? place.key : null
    const twin = spare && (await this.#twins.findDraftOfOtherDevice(spare))
    if (twin) return this.#twins.replaceWithDraft(fileKey, place, twin)
    try {
      const earlier = sharing || into ? null : await this.#findEarlierDraft(meta!, place.key)
      if (earlier !== null) {
        await this.#linkWithDraft(fileKey, uid!, earlier)
        return true
      }
    } catch (error) {
      host.log('warn', `cloud: whether ${fileKey} is there already is unknown`, error)
      this.#noteOffline(error)
      return false
    }
    const key = place.key ?? links.newRoomKey(fileKey)
    if (place.key === null) await host.patchMeta(fileKey, { cloud: { ...place, key } })
    if (!isTheirs()) return false
    const editorType = meta!.editorType === 'buzz' ? 'buzz' : undefined
    let isRegistered = false
    try {
      await uploads.share(
        fileKey,
        () => this.parts.content(fileKey),
        async (key, name) => {
          const register = async () => {
            if (into) {
              const { orgId, projectId } = into
              await links.client.call('POST /files', {
                body: { key, name, ...(editorType && { editorType }), orgId, projectId },
              })
              isRegistered = true
              return
            }
            const { file } = await links.client.call('POST /me/drafts', {
              body: { key, name, ...(editorType && { editorType }) },
            })
            // the user has lost access to the file on two devices at the same moment, and the other device has created
            // the draft first
            if (spare && (await this.#twins.findDraftOfOtherDevice(spare)))
              await this.#twins.deleteDuplicateAndThrow(key)
            isRegistered = true
            // If the service has another name than this device, mark the current name as unsent. The user may have
            // renamed the draft during the request. Or the service still has the name from an earlier request whose
            // response was lost.
            await host.patchMeta(fileKey, (now) => {
              const isOther = file.name !== truncateText(now.name, LONGEST_FILE_NAME)
              return { cloud: { uid, key, ...(isOther && { renamed: [] }) } }
            })
            // If the draft was renamed or deleted during the request, send that now. Otherwise the service's old state
            // would be applied here.
            const now = host.getMeta(fileKey)
            if (now && truncateText(now.name, LONGEST_FILE_NAME) !== name) await this.sendNewName(fileKey)
            if (now && host.trashedAt(now) !== null)
              await links.client.call('POST /files/:key/trash', { params: { key } }).catch(() => {})
          }
          const registering = register().finally(() => this.#registering.delete(fileKey))
          this.#registering.set(fileKey, registering)
          await registering
        },
        key,
        into && (() => this.#moveToOrg(fileKey, key, into, meta!.name)),
      )
      this.#status.online = true
    } catch (error) {
      if (!isRegistered) {
        if (isStoreError(error) && error.code === 'offline') this.#status.online = false
        // another file has this key, so the next attempt uses a new one
        if (refusalCode(error) === 'taken')
          await host.patchMeta(fileKey, {
            cloud: { uid, key: null, pendingCreate: true, ...(into && { into }) },
          })
        host.log('warn', `cloud: ${fileKey} wasn't registered`, error)
        this.#set({})
        if (throws) throw error
        return into && isRefusedPlace(error) ? this.#keepOutOfOrg(fileKey, place.uid, into) : false
      }
      if (isCanceled(error)) return true
    }
    this.#set({})
    return true
  }

  /**
   * Moves a file from the drafts to its folder in an organisation. By now, the file's link to the service names the
   * owner, so `cloud` isn't needed any more.
   */
  async #moveToOrg(fileKey: string, key: string, into: OrgDestination, named?: string): Promise<void> {
    const { host, labels, placed } = this.parts
    const space = { ...into, key }
    await host.patchMeta(fileKey, { cloud: null, folderId: null, trashedAt: null, space })
    placed(fileKey, into)
    // the user may have renamed the file while it was being registered
    if (host.getMeta(fileKey)?.name !== named) void labels.send(fileKey)
  }

  /**
   * Keeps a file as a draft, because its folder in the organisation is gone or the user may not add files there any
   * more.
   */
  async #keepOutOfOrg(fileKey: string, uid: string, into: OrgDestination): Promise<boolean> {
    const { host, addUploadMessage, placed } = this.parts
    // use a new key, since the service may have registered the old one in the organisation although its response was
    // lost
    await host.patchMeta(fileKey, { cloud: { uid, key: null, pendingCreate: true } })
    placed(fileKey, into)
    const isDone = await this.#registerAlone(fileKey)
    addUploadMessage(fileKey, t('It can’t go where you made it any more. It’s kept in your drafts.'))
    return isDone
  }

  /** Loads the list of the account's drafts and updates their records on this device. */
  async refresh(): Promise<DraftsStatus> {
    const { uid } = this.#status
    if (uid === null) return this.status
    const { client } = this.parts.links
    const isCurrent = this.#watch()
    const askedAt = this.parts.time.now()
    try {
      const lists = await Promise.all([
        client.call('GET /me/drafts', {}),
        client.call('GET /me/drafts', { query: { trashed: '1' } }),
      ])
      if (!isCurrent()) return this.status
      this.#set({ online: true, checked: true })
      this.#listed = lists[0].drafts
      await this.#refresh.take(
        uid,
        lists.flatMap(({ drafts }) => drafts),
        isCurrent,
        (fileKey) => (this.#changedAt.get(fileKey) ?? Number.NEGATIVE_INFINITY) >= askedAt,
      )
    } catch (error) {
      if (isCurrent()) {
        this.#noteOffline(error)
        this.#retryLater()
      }
      throw error
    }
    if (isCurrent()) {
      this.#set({ syncedAt: this.parts.host.now() })
      // the service doesn't notify devices when a draft is created, renamed or deleted, so check regularly
      this.#retryLater()
    }
    return this.status
  }

  #noteOffline(error: unknown): void {
    const isOffline = isStoreError(error) && error.code === 'offline'
    this.#set({ checked: true, ...(isOffline && { online: false }) })
  }

  /**
   * Returns the local key of a draft whose document isn't on this device, or null. `key` is the draft's key at the
   * service.
   */
  keyOfListedDraft(key: string): string | null {
    return this.#drafts((place) => place.key === key && place.remote === true)[0]?.fileKey ?? null
  }

  /** Downloads a draft's document if it isn't on this device. */
  ensureDownloaded(fileKey: string): Promise<void> {
    return this.#documentQueues.getOrCreateQueue(fileKey).run(async () => {
      const { host, links, copies } = this.parts
      const meta = host.getMeta(fileKey)
      const place = meta && draftStateOf(meta)
      if (!place?.remote) return
      const offline = () =>
        new StoreError(
          'offline',
          t("“{name}” isn't available offline. Connect to the internet to open it.", { name: meta!.name }),
        )
      if (!links.signedIn || place.key === null) throw offline()
      try {
        await copies.downloadListedFile(fileKey, place.key)
      } catch (error) {
        if (!isStoreError(error) || error.code !== 'offline') throw error
        this.#noteOffline(error)
        throw offline()
      }
      const { remote: _, ...here } = place
      await host.patchMeta(fileKey, { cloud: here })
      this.#set({ online: true })
      this.#evictSoon(EVICT_DELAY)
    })
  }

  async #whenRegistered(fileKey: string): Promise<void> {
    await this.#registering.get(fileKey)?.catch(() => {})
  }

  /**
   * Moves drafts to the trash at the service, or restores them from there. Called before the same is done on this
   * device. If the service can't be reached, throws, so that nothing changes on this device either.
   */
  async setTrashedAtService(fileKeys: readonly string[], isTrashed: boolean): Promise<void> {
    const { host, links } = this.parts
    await forEachLimited(fileKeys, MAX_PARALLEL_REQUESTS, async (fileKey) => {
      await this.#whenRegistered(fileKey)
      const meta = host.getMeta(fileKey)
      const place = meta && draftStateOf(meta)
      if (!place || (host.trashedAt(meta!) !== null) === isTrashed) return
      // a draft that was deleted on another device is registered as a new draft when the user restores it
      if (place.onlyHere && !isTrashed)
        await host.patchMeta(fileKey, { cloud: { uid: place.uid, key: null, pendingCreate: true } })
      if (!isRegistered(place)) return
      this.#changedAt.set(fileKey, this.parts.time.now())
      const route = isTrashed ? 'POST /files/:key/trash' : 'POST /files/:key/restore'
      const told = links.client.call(route, { params: { key: place.key }, query: { draft: '1' } })
      const isDraft = await this.#isDraftAfter(meta!, told.catch(ignoreCode('already')))
      this.#changedAt.set(fileKey, this.parts.time.now())
      if (!isDraft)
        throw new StoreError(
          'conflict',
          t('“{name}” isn’t among your drafts any more.', { name: meta!.name }),
        )
    })
  }

  /**
   * Deletes drafts at the service before they are deleted on this device. Returns the drafts that the service refuses
   * to delete, with the reason. Throws if the service can't be reached.
   */
  async deleteAtService(fileKeys: readonly string[]): Promise<Map<string, DeletionRefused>> {
    const { host, links } = this.parts
    const refused = new Map<string, DeletionRefused>()
    await forEachLimited(fileKeys, MAX_PARALLEL_REQUESTS, async (fileKey) => {
      await this.#whenRegistered(fileKey)
      const meta = host.getMeta(fileKey)
      const place = meta && draftStateOf(meta)
      if (!isRegistered(place)) return
      const told = links.client.call('DELETE /files/:key', {
        params: { key: place.key },
        query: { draft: '1' },
      })
      try {
        await this.#isDraftAfter(meta!, told.catch(ignoreCode('gone')))
      } catch (error) {
        if (isStoreError(error) && error.code === 'offline') throw error
        const isBack = refusalCode(error) === 'not_trashed'
        const { name } = meta!
        refused.set(fileKey, {
          isBack,
          error: isBack
            ? new StoreError('conflict', t('“{name}” was taken out of the trash meanwhile.', { name }))
            : error,
        })
      }
    })
    return refused
  }

  /**
   * Waits for a request about a draft. Returns false if the file isn't the user's draft any more, because it was given
   * to another user or moved to an organisation.
   */
  async #isDraftAfter(meta: FileMeta, told: Promise<unknown>): Promise<boolean> {
    const { fileKey } = meta
    try {
      await told
      return true
    } catch (error) {
      if (isStoreError(error) && error.code === 'offline') throw error
      await this.#refresh.handleMissingDraft(meta)
      const now = this.parts.host.getMeta(fileKey)
      if (now?.cloud?.key === meta.cloud!.key) throw error
      return Boolean(now?.cloud)
    }
  }

  async sendNewName(fileKey: string): Promise<void> {
    const meta = this.parts.host.getMeta(fileKey)
    if (!meta || !isRegistered(draftStateOf(meta))) return
    this.#changedAt.set(fileKey, this.parts.time.now())
    await this.parts.labels.send(fileKey)
    this.#changedAt.set(fileKey, this.parts.time.now())
  }

  /**
   * Keeps a file only on this device, because the user has cancelled its upload. Otherwise the next synchronisation
   * would start it again.
   */
  async markAsLocalOnly(fileKey: string, fallbackUserId: string | undefined): Promise<void> {
    const { host } = this.parts
    const meta = host.getMeta(fileKey)
    const uid = (meta && draftStateOf(meta)?.uid) ?? fallbackUserId
    if (!meta || meta.branch || uid === undefined) return
    await host.patchMeta(fileKey, {
      cloud: { uid, key: null, onlyHere: true },
      // the organisation never received the file, so its lists can't show it
      ...(meta.space && { space: null }),
    })
  }

  /**
   * Called when a file was deleted at the service. If this device has changes that the service lacked, they become a
   * new draft.
   */
  async handleDeletedAtService(fileKey: string): Promise<void> {
    const meta = this.parts.host.getMeta(fileKey)
    const place = meta && draftStateOf(meta)
    if (isRegistered(place)) await this.#refresh.handleMissingDraft(meta!)
    else await this.parts.links.handleLostAccess(fileKey, { code: 'gone' })
  }

  async setCacheLimit(bytes: number): Promise<CacheInfo> {
    await this.cache.setLimit(bytes)
    return this.#emitCacheInfo()
  }

  async clearCache(): Promise<CacheInfo> {
    await this.cache.evict(true)
    return this.#emitCacheInfo()
  }

  async #emitCacheInfo(): Promise<CacheInfo> {
    const cache = await this.cache.getUsage()
    this.parts.emit({ type: 'cache', cache })
    return cache
  }

  /** Keeps all documents on this device for a while, whatever the disk limit is. */
  pauseEviction(): void {
    this.#keptUntil = this.parts.time.now() + KEEP_DOCUMENTS_MS
    this.#cancelEvict?.()
    this.#cancelEvict = null
  }

  #evictSoon(delay: number): void {
    if (this.#closed || this.parts.time.now() < this.#keptUntil) return
    this.#cancelEvict ??= this.parts.time.after(delay, () => {
      this.#cancelEvict = null
      this.cache
        .evict()
        .then(async (count) => {
          if (count > 0) await this.#emitCacheInfo()
        })
        .catch((error) => this.parts.host.log('warn', 'cloud: eviction failed', error))
    })
  }

  #syncForOtherDevice(): void {
    // later on, the regular synchronisation is enough
    if (this.#closed || this.#nextLook >= SYNC_INTERVAL) return
    this.parts.time.after(this.#nextLook, () => void this.sync(true))
    this.#nextLook *= 2
  }

  #retryLater(): void {
    if (this.#closed) return
    this.#cancelRetry ??= this.parts.time.after(SYNC_INTERVAL, () => {
      this.#cancelRetry = null
      void this.sync(true)
    })
  }

  /** Starts no further synchronisation. */
  close(): void {
    this.#closed = true
    this.#cancelRetry?.()
    this.#cancelEvict?.()
  }
}

/**
 * Whether the service permanently refuses to store a file in a folder. Other refusals may be temporary, for example
 * because of an access rule or a limit.
 */
const isRefusedPlace = (error: unknown): boolean =>
  isStoreError(error) &&
  (refusalCode(error) === 'not_found' || (error.code === 'forbidden' && refusalCode(error) === undefined))

/**
 * Returns an error handler that ignores errors with this code. The code means that the requested change had already
 * been made.
 */
const ignoreCode = (code: string) => (error: unknown) => {
  if (refusalCode(error) !== code) throw error
}
