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
import { clip } from '../../../shared/text/clip.ts'
import { parseHlc } from '../../clock.ts'
import { eachOf } from '../../each-of.ts'
import type { PersonalHost } from '../../hosts/personal.ts'
import { SerialQueues } from '../../queue.ts'
import type { Copies } from '../copies/copies.ts'
import type { FileLabels } from '../labels.ts'
import type { Time } from '../link-host.ts'
import type { LinkRecord } from '../link-record.ts'
import type { CloudLinks } from '../links.ts'
import { refusalCode } from '../refusals.ts'
import type { Content, Uploads } from '../transfers/uploads.ts'
import type { Workplace } from '../workplace.ts'
import { DraftCache } from './cache.ts'
import { type DraftPlace, isLeftBehind, isRegistered, type OrgDestination, placeOf } from './place.ts'
import { DraftRefresh, registeredAnew } from './refresh.ts'
import { Twins } from './twins.ts'

/** ms until what the service didn't take is tried again, and until a new document may push others out. */
const RETRY = 60_000
const EVICT_DELAY = 2000
/** ms for which nobody reads the list of drafts again by themselves. */
const FRESH = 5000
/** ms until a draft may have arrived that another computer is just making. Each time twice as long. */
const FIRST_LOOK = 3000
/** ms that documents stay here whatever the cache's limit says, once all were asked for. */
const KEEPING = 15 * 60_000
/** Of hundreds that somebody throws away the service is told of so many at once. */
const AT_ONCE = 8

export interface DeletionRefused {
  error: unknown
  /** It was taken out of the trash on another computer. */
  isBack: boolean
}

export interface DraftsParts {
  host: PersonalHost
  links: CloudLinks
  labels: FileLabels
  uploads: Uploads
  copies: Copies
  content(fileKey: string): Promise<Content>
  /** Runs a task on a file while no other page of the browser does. */
  alone<T>(fileKey: string, task: () => Promise<T>): Promise<T>
  sharing?: Workplace['sharing']
  /** A file that was made for that place has arrived there, or stays a draft: lists follow. */
  placed(fileKey: string, into: OrgDestination): void
  /** Something to be read beside a file's upload. */
  noteUpload(fileKey: string, text: string): void
  time: Time
  tell(event: DraftsEvent): void
}

/** A signed-in person's drafts: in the cloud, listed on every device, with the documents that are used kept here. */
export class PersonalDrafts {
  readonly cache: DraftCache
  readonly #refresh: DraftRefresh
  readonly #twins: Twins
  /** A draft's document comes and goes one after the other. */
  readonly #lines = new SerialQueues()
  /** Drafts whose old link is about to end: they have no room yet. */
  readonly #leaving = new Set<string>()
  /** Drafts of which the service hears just now: what becomes of them can be said to it only afterwards. */
  readonly #registering = new Map<string, Promise<void>>()
  /** Accounts whose files are becoming this computer's. */
  readonly #releasing = new Map<string, Promise<void>>()
  #status: DraftsStatus = { uid: null, online: false, checked: false, syncedAt: null, migration: null }
  /** Grows with every change of account: what began before stops. */
  #generation = 0
  /** When drafts got another name or place here: a list that was asked for before knows nothing of it. */
  readonly #changedAt = new Map<string, number>()
  /** The account's drafts, by the service's last word. */
  #listed: readonly Draft[] | null = null
  #syncing: Promise<void> | null = null
  #again = false
  #closed = false
  #cancelRetry: (() => void) | null = null
  #cancelEvict: (() => void) | null = null
  #keptUntil = 0
  #nextLook = FIRST_LOOK

  constructor(private readonly parts: DraftsParts) {
    const { host, links, labels } = parts
    this.cache = new DraftCache(
      host,
      links,
      (fileKey) => this.#lines.of(fileKey),
      () => this.#status.uid,
    )
    this.#refresh = new DraftRefresh(host, links, labels, (fileKey) => parts.uploads.isSharing(fileKey))
    this.#twins = new Twins(
      host,
      links,
      parts.copies,
      (fileKey) => this.#lines.of(fileKey),
      () => this.#lookAgain(),
    )
  }

  get status(): DraftsStatus {
    return { ...this.#status }
  }

  #set(status: Partial<DraftsStatus>): void {
    Object.assign(this.#status, status)
    this.parts.tell({ type: 'status', status: this.status })
  }

  /** Whether nothing changed since that makes a long run pointless. */
  #watch(): () => boolean {
    const generation = this.#generation
    return () => generation === this.#generation && !this.#closed && this.parts.links.signedIn
  }

  /** As soon as somebody else is signed in, or nobody: whatever is made from then on is theirs. */
  accountChanged(): void {
    const { links } = this.parts
    const uid = links.signedIn && !links.isGuest ? links.userId : null
    if (uid === this.#status.uid) return
    this.#generation++
    // nobody waits for what is still on its way for who sat here before
    this.#syncing = null
    this.#listed = null
    this.#set({ uid, online: false, checked: false, migration: null })
  }

  /** After each session that the links took. */
  async sessionChanged(): Promise<void> {
    this.accountChanged()
    if (this.#status.uid !== null) await this.sync()
  }

  /** Whoever asks while a round runs gets one more behind it. One `inPassing` doesn't measure all documents. */
  sync(inPassing = false): Promise<void> {
    if (this.#syncing) {
      this.#again = true
      return this.#syncing
    }
    const syncing = this.#rounds(inPassing).finally(() => {
      if (this.#syncing === syncing) this.#syncing = null
    })
    this.#syncing = syncing
    return syncing
  }

  async #rounds(inPassing: boolean): Promise<void> {
    const { log } = this.parts.host
    const isCurrent = this.#watch()
    do {
      this.#again = false
      const { sharing, alone } = this.parts
      const follows = sharing?.followsDrafts !== false
      const listing = [() => this.#migrate(), () => this.refresh()].map(
        (step) => () => alone('drafts', step as () => Promise<unknown>),
      )
      const steps = follows ? listing : [() => this.#goOnRegistering()]
      for (const step of [...steps, () => this.#registerAll()]) {
        if (!isCurrent() || this.#status.uid === null) break
        await step().catch((error) => log('warn', 'cloud: a step of the sync failed', error))
      }
      if (follows && !inPassing) this.#evictSoon(0)
    } while (this.#again && isCurrent())
  }

  #drafts(test: (place: DraftPlace) => boolean): FileMeta[] {
    const { uid } = this.#status
    return this.parts.host.metas().filter((meta) => {
      const place = placeOf(meta)
      return place !== null && place.uid === uid && test(place)
    })
  }

  /** What was drawn in a copy since it was left behind is its person's own. */
  async #takeLeftBehind({ fileKey, updatedAt, cloud, _clk }: FileMeta): Promise<void> {
    const leftAt = parseHlc(_clk.cloud ?? '')?.ms ?? 0
    if (updatedAt <= leftAt) return
    const { uid } = cloud!
    await this.parts.host.patchMeta(fileKey, { space: null, cloud: { uid, key: null, pendingCreate: true } })
  }

  /** The files of this computer become the account's drafts when it first signs in here. */
  async #migrate(): Promise<void> {
    const { host, links, copies, sharing, alone } = this.parts
    const uid = this.#status.uid!
    const isCurrent = this.#watch()
    for (const meta of host.metas()) {
      const { fileKey } = meta
      if (!isCurrent()) return
      if (placeOf(meta)?.uid === uid && isLeftBehind(meta, links.record(fileKey) !== null))
        await this.#takeLeftBehind(meta)
      if (meta.cloud || meta.space || meta.branch || copies.isComing(fileKey)) continue
      // another page of the browser may be linking the file just now: wait until it has
      if (sharing && !links.record(fileKey)) await alone(fileKey, async () => {})
      const link = links.record(fileKey)
      const isOthers = link && (link.role !== 'owner' || (link.uid !== undefined && link.uid !== uid))
      if (isOthers || link?.isBranch) continue
      // a library is published from its folder
      const isLibrary = host.isLibrary(fileKey)
      const name = isLibrary ? meta.name : [...host.folderPath(meta), meta.name].join(' / ')
      const patch = { name, trashedAt: host.trashedAt(meta), folderId: isLibrary ? meta.folderId : null }
      if (!link) {
        const cloud = { uid, key: links.newRoomKey(fileKey), pendingCreate: true }
        await host.patchMeta(fileKey, { ...patch, cloud })
        continue
      }
      link.uid = uid
      await links.keep()
      await host.patchMeta(fileKey, { ...patch, cloud: { uid, key: link.key } })
      if (name !== meta.name) await this.parts.labels.send(fileKey)
    }
  }

  /** Before anybody draws: a backup that was copied over the folder knows nothing of the rooms of later drafts. */
  async linkAgain(): Promise<void> {
    const { host, links, copies } = this.parts
    for (const meta of host.metas()) {
      const { fileKey } = meta
      const place = placeOf(meta)
      if (!isRegistered(place) || place.remote || place.onlyHere || links.record(fileKey)) continue
      await copies
        .linkAgain(fileKey, { key: place.key, role: 'owner', uid: place.uid, wasShared: true })
        .catch((error) => host.log('warn', `draft ${fileKey} has no room`, error))
    }
  }

  /**
   * The draft that the account has of a file already, where this computer's is out of a backup from before it had one. Work
   * that another file's room didn't take has its key, too.
   */
  async #earlier({ fileKey, copyOf }: FileMeta, own: string | null): Promise<string | null> {
    const { links } = this.parts
    const drafts = this.#listed ?? (await links.client.call('GET /me/drafts', {})).drafts
    if (drafts.some(({ key }) => key === own)) return null
    const there = drafts.filter(({ key }) => key.startsWith(`${fileKey}-`) && key !== copyOf?.key)
    const newest = there.sort((a, b) => b.updatedAt - a.updatedAt)[0]
    return newest && links.copyOf(newest.key) === null ? newest.key : null
  }

  async #goOnIn(fileKey: string, uid: string, key: string): Promise<void> {
    const { host, copies } = this.parts
    const listed = this.listed(key)
    await host.patchMeta(fileKey, { cloud: { uid, key } })
    await copies.linkAgain(fileKey, { key, role: 'owner', uid })
    if (listed !== null) await host.forget(listed)
  }

  /** A file that was made just now; its record comes with `asDraft`. */
  async created(fileKey: string): Promise<void> {
    await this.#register(fileKey)
    this.#retryPending()
  }

  /**
   * The same for a place in an organisation. A failure is thrown; unless the file is gone then, it is tried again until the
   * file lies there or has to stay a draft.
   */
  async createdInto(fileKey: string): Promise<void> {
    try {
      await this.#register(fileKey, true)
    } finally {
      this.#retryPending()
    }
  }

  /** Whose work begins here now: a lost session makes nobody's of it. */
  get #author(): string | null {
    return this.#status.uid ?? this.parts.host.absent()
  }

  /** Nobody could ever open what belongs to a deleted account. */
  #living(uid: string | null): string | null {
    return uid === null || this.parts.host.isDeleted(uid) ? null : uid
  }

  /** What the record of a new file gets. A copy belongs to whom its source does, also while nobody is signed in. */
  asDraft(fileKey: string, source?: string): Pick<FileMeta, 'cloud'> | null {
    const { host, links } = this.parts
    if (links.isGuest) return null
    const uid = this.#living((source === undefined ? null : host.ownerOf(source)) ?? this.#author)
    return uid === null
      ? null
      : { cloud: { uid, key: this.parts.links.newRoomKey(fileKey), pendingCreate: true } }
  }

  /**
   * Work that its room doesn't take becomes a draft of who made it, before `leave` ends its link: at no moment it is a file
   * that whoever is signed in may have. In an organisation's place or as a branch nobody would find it. `lost` is the link to
   * a file that its person lost.
   */
  async keep(
    fileKey: string,
    uid: string | undefined,
    leave: () => Promise<void>,
    lost?: LinkRecord,
  ): Promise<void> {
    const { host } = this.parts
    const owner = this.#living(uid ?? host.ownerOf(fileKey) ?? this.#author)
    const mark = lost && owner !== null ? await this.#twins.mark(fileKey, owner, lost) : {}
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
   * An account is deleted, and nobody can log in as its person again: their files stay theirs as files of this computer.
   * What they had from others ends as access does. Whoever is cut short here is told of the account again.
   */
  release(uid: string): Promise<void> {
    const releasing =
      this.#releasing.get(uid) ?? this.#release(uid).finally(() => this.#releasing.delete(uid))
    this.#releasing.set(uid, releasing)
    return releasing
  }

  async #release(uid: string): Promise<void> {
    const { host, links } = this.parts
    host.deleted(uid)
    const theirs = host.metas().filter((meta) => host.ownerOf(meta.fileKey) === uid)
    await eachOf(theirs, AT_ONCE, async ({ fileKey }) => {
      if (this.#closed) throw new StoreError('unavailable', 'The store is closing')
      // they logged in after all
      if (!host.isDeleted(uid)) return
      await links.lose(fileKey)
      const meta = host.getMeta(fileKey)
      if (!meta || links.record(fileKey)) return
      if (placeOf(meta)?.remote) await host.forget(fileKey)
      else if (meta.cloud) await host.patchMeta(fileKey, { cloud: null })
    })
    // whoever logged in meanwhile gets them as who logs in afterwards
    if (this.#status.uid !== null) void this.sync(true)
  }

  /** The page that made a file may have closed between its registration and its link; home finds that in the list. */
  async #goOnRegistering(): Promise<void> {
    const { host, links, sharing, alone } = this.parts
    for (const { fileKey } of this.#drafts(isRegistered).filter(({ fileKey }) => sharing?.isMine(fileKey)))
      await alone(fileKey, async () => {
        const meta = host.getMeta(fileKey)
        const again = meta && registeredAnew(meta, links)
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

  /** The service lacks something of a draft. */
  get #hasPending(): boolean {
    return this.#drafts(({ pendingCreate, renamed }) => Boolean(pendingCreate || renamed)).length > 0
  }

  #retryPending(): void {
    if (this.#hasPending) this.#retryLater()
  }

  /** The service is there again: what was made meanwhile, here or elsewhere, needn't wait for the next round. */
  reached(): void {
    const sinceList = this.parts.host.now() - (this.#status.syncedAt ?? 0)
    const isListed = this.#syncing !== null || sinceList < FRESH
    if (this.#hasPending || !isListed) void this.sync(true)
  }

  async #register(fileKey: string, throws = false): Promise<boolean> {
    // only the computer that registers a file may fill it: the service has to know which one asks
    await this.parts.links.introduced
    return this.parts.alone(fileKey, () => this.#registerAlone(fileKey, throws))
  }

  async #registerAlone(fileKey: string, throws = false): Promise<boolean> {
    const { host, links, uploads, sharing } = this.parts
    const meta = host.getMeta(fileKey)
    const place = meta && placeOf(meta)
    const { uid } = place ?? {}
    // the service would take it for a draft of whoever asks
    const isTheirs = () => uid === this.#status.uid && uid === links.userId && links.signedIn
    if (!place?.pendingCreate || !isTheirs() || this.#leaving.has(fileKey)) return false
    const link = links.record(fileKey)
    // what was thrown away before it got there stays in its person's own trash
    const into = host.trashedAt(meta!) === null ? place.into : undefined
    if (link) {
      if (into) await this.#arrived(fileKey, link.key, into)
      else await host.patchMeta(fileKey, { cloud: { uid, key: link.key } })
      links.join(fileKey)
      return true
    }
    // in a browser another page may have it open just now
    const spare = !sharing && (await this.#twins.isSpare(fileKey)) ? place.key : null
    const twin = spare && (await this.#twins.find(spare))
    if (twin) return this.#twins.takeOver(fileKey, place, twin)
    try {
      const earlier = sharing || into ? null : await this.#earlier(meta!, place.key)
      if (earlier !== null) {
        await this.#goOnIn(fileKey, uid!, earlier)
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
            // both computers were there when the access ended
            if (spare && (await this.#twins.find(spare))) await this.#twins.giveWay(key)
            isRegistered = true
            // it may have got another name here meanwhile; and after a lost answer the service keeps the one that it got then
            await host.patchMeta(fileKey, (now) => {
              const isOther = file.name !== clip(now.name, LONGEST_FILE_NAME)
              return { cloud: { uid, key, ...(isOther && { renamed: [] }) } }
            })
            // its room will say how it is called and where it lies: here that may have changed meanwhile
            const now = host.getMeta(fileKey)
            if (now && clip(now.name, LONGEST_FILE_NAME) !== name) await this.renamed(fileKey)
            if (now && host.trashedAt(now) !== null)
              await links.client.call('POST /files/:key/trash', { params: { key } }).catch(() => {})
          }
          const registering = register().finally(() => this.#registering.delete(fileKey))
          this.#registering.set(fileKey, registering)
          await registering
        },
        key,
        into && (() => this.#arrived(fileKey, key, into, meta!.name)),
      )
      this.#status.online = true
    } catch (error) {
      if (!isRegistered) {
        if (isStoreError(error) && error.code === 'offline') this.#status.online = false
        // another file has the key: the next try makes a new one
        if (refusalCode(error) === 'taken')
          await host.patchMeta(fileKey, {
            cloud: { uid, key: null, pendingCreate: true, ...(into && { into }) },
          })
        host.log('warn', `cloud: ${fileKey} wasn't registered`, error)
        this.#set({})
        if (throws) throw error
        return into && isRefusedPlace(error) ? this.#staysDraft(fileKey, place.uid, into) : false
      }
      if (isCanceled(error)) return true
    }
    this.#set({})
    return true
  }

  /** The room has its link by now, which says whose the copy is. */
  async #arrived(fileKey: string, key: string, into: OrgDestination, named?: string): Promise<void> {
    const { host, labels, placed } = this.parts
    const space = { ...into, key }
    await host.patchMeta(fileKey, { cloud: null, folderId: null, trashedAt: null, space })
    placed(fileKey, into)
    // it may have got another name while the service heard of it
    if (host.getMeta(fileKey)?.name !== named) void labels.send(fileKey)
  }

  /** Its place is gone, or no longer its person's to fill. */
  async #staysDraft(fileKey: string, uid: string, into: OrgDestination): Promise<boolean> {
    const { host, noteUpload, placed } = this.parts
    // the service may know the old key there, when only its answer was lost
    await host.patchMeta(fileKey, { cloud: { uid, key: null, pendingCreate: true } })
    placed(fileKey, into)
    const isDone = await this.#registerAlone(fileKey)
    noteUpload(fileKey, t('It can’t go where you made it any more. It’s kept in your drafts.'))
    return isDone
  }

  /** Reads which drafts the account has. */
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
      // nobody tells of drafts that are made, renamed or thrown away on another computer
      this.#retryLater()
    }
    return this.status
  }

  #noteOffline(error: unknown): void {
    const isOffline = isStoreError(error) && error.code === 'offline'
    this.#set({ checked: true, ...(isOffline && { online: false }) })
  }

  /** The account's entry for a room's file whose document isn't here yet. */
  listed(key: string): string | null {
    return this.#drafts((place) => place.key === key && place.remote === true)[0]?.fileKey ?? null
  }

  /** Brings a draft's document before anything reads it. */
  ensureLocal(fileKey: string): Promise<void> {
    return this.#lines.of(fileKey).run(async () => {
      const { host, links, copies } = this.parts
      const meta = host.getMeta(fileKey)
      const place = meta && placeOf(meta)
      if (!place?.remote) return
      const offline = () =>
        new StoreError(
          'offline',
          t("“{name}” isn't available offline. Connect to the internet to open it.", { name: meta!.name }),
        )
      if (!links.signedIn || place.key === null) throw offline()
      try {
        await copies.linkInto(fileKey, place.key)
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

  async #registered(fileKey: string): Promise<void> {
    await this.#registering.get(fileKey)?.catch(() => {})
  }

  /** Before drafts go to the trash here, or come back: where the service can't be reached nothing changes. */
  async trashFirst(fileKeys: readonly string[], isTrashed: boolean): Promise<void> {
    const { host, links } = this.parts
    await eachOf(fileKeys, AT_ONCE, async (fileKey) => {
      await this.#registered(fileKey)
      const meta = host.getMeta(fileKey)
      const place = meta && placeOf(meta)
      if (!place || (host.trashedAt(meta!) !== null) === isTrashed) return
      // deleted elsewhere, wanted here: it begins anew
      if (place.onlyHere && !isTrashed)
        await host.patchMeta(fileKey, { cloud: { uid: place.uid, key: null, pendingCreate: true } })
      if (!isRegistered(place)) return
      this.#changedAt.set(fileKey, this.parts.time.now())
      const route = isTrashed ? 'POST /files/:key/trash' : 'POST /files/:key/restore'
      const told = links.client.call(route, { params: { key: place.key }, query: { draft: '1' } })
      const isDraft = await this.#isDraftAfter(meta!, told.catch(unless('already')))
      this.#changedAt.set(fileKey, this.parts.time.now())
      if (!isDraft)
        throw new StoreError(
          'conflict',
          t('“{name}” isn’t among your drafts any more.', { name: meta!.name }),
        )
    })
  }

  /**
   * Before the trash is emptied. What the service refuses to delete stays here too, and keeps nothing else: the answer
   * says why. Where the service can't be reached nothing changes.
   */
  async deleteFirst(fileKeys: readonly string[]): Promise<Map<string, DeletionRefused>> {
    const { host, links } = this.parts
    const refused = new Map<string, DeletionRefused>()
    await eachOf(fileKeys, AT_ONCE, async (fileKey) => {
      await this.#registered(fileKey)
      const meta = host.getMeta(fileKey)
      const place = meta && placeOf(meta)
      if (!isRegistered(place)) return
      const told = links.client.call('DELETE /files/:key', {
        params: { key: place.key },
        query: { draft: '1' },
      })
      try {
        await this.#isDraftAfter(meta!, told.catch(unless('gone')))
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

  /** Where the service refuses, a draft may have become somebody else's file: then it leaves the drafts here, too. */
  async #isDraftAfter(meta: FileMeta, told: Promise<unknown>): Promise<boolean> {
    const { fileKey } = meta
    try {
      await told
      return true
    } catch (error) {
      if (isStoreError(error) && error.code === 'offline') throw error
      await this.#refresh.missing(meta)
      const now = this.parts.host.getMeta(fileKey)
      if (now?.cloud?.key === meta.cloud!.key) throw error
      return Boolean(now?.cloud)
    }
  }

  /** A draft got a new name here. */
  async renamed(fileKey: string): Promise<void> {
    const meta = this.parts.host.getMeta(fileKey)
    if (!meta || !isRegistered(placeOf(meta))) return
    this.#changedAt.set(fileKey, this.parts.time.now())
    await this.parts.labels.send(fileKey)
    this.#changedAt.set(fileKey, this.parts.time.now())
  }

  /** The person canceled the upload: the next round doesn't begin it again. */
  async left(fileKey: string, author: string | undefined): Promise<void> {
    const { host } = this.parts
    const meta = host.getMeta(fileKey)
    const uid = (meta && placeOf(meta)?.uid) ?? author
    if (!meta || meta.branch || uid === undefined) return
    await host.patchMeta(fileKey, {
      cloud: { uid, key: null, onlyHere: true },
      // an organisation that never got it lists it nowhere
      ...(meta.space && { space: null }),
    })
  }

  /** The service has a file no more. What only this computer has of it becomes a draft of its own. */
  async gone(fileKey: string): Promise<void> {
    const meta = this.parts.host.getMeta(fileKey)
    const place = meta && placeOf(meta)
    if (isRegistered(place)) await this.#refresh.missing(meta!)
    else await this.parts.links.lose(fileKey, { code: 'gone' })
  }

  async setCacheLimit(bytes: number): Promise<CacheInfo> {
    await this.cache.setLimit(bytes)
    return this.#tellCache()
  }

  async clearCache(): Promise<CacheInfo> {
    await this.cache.evict(true)
    return this.#tellCache()
  }

  async #tellCache(): Promise<CacheInfo> {
    const cache = await this.cache.info()
    this.parts.tell({ type: 'cache', cache })
    return cache
  }

  /** No document leaves this computer for a while. */
  keepDocuments(): void {
    this.#keptUntil = this.parts.time.now() + KEEPING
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
          if (count > 0) await this.#tellCache()
        })
        .catch((error) => this.parts.host.log('warn', 'cloud: eviction failed', error))
    })
  }

  #lookAgain(): void {
    // from then on the usual rounds do
    if (this.#closed || this.#nextLook >= RETRY) return
    this.parts.time.after(this.#nextLook, () => void this.sync(true))
    this.#nextLook *= 2
  }

  #retryLater(): void {
    if (this.#closed) return
    this.#cancelRetry ??= this.parts.time.after(RETRY, () => {
      this.#cancelRetry = null
      void this.sync(true)
    })
  }

  /** Nothing new starts. */
  close(): void {
    this.#closed = true
    this.#cancelRetry?.()
    this.#cancelEvict?.()
  }
}

/** Whether the service refuses a place for good. Rules of an organisation, limits and sessions may be met later. */
const isRefusedPlace = (error: unknown): boolean =>
  isStoreError(error) &&
  (refusalCode(error) === 'not_found' || (error.code === 'forbidden' && refusalCode(error) === undefined))

/** Passes over one refusal: what was asked for had happened already. */
const unless = (code: string) => (error: unknown) => {
  if (refusalCode(error) !== code) throw error
}
