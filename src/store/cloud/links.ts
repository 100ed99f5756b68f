import { generateRoomKey } from '../../shared/cloud/keys.ts'
import type { FromRoom, IceServer, RoomPolicy } from '../../shared/cloud/room.ts'
import { isExportForbidden } from '../../shared/store/export-access.ts'
import { type AccessRejection, isStoreError, type SharedFileState } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import { CloudClient, type CloudClientParts, type CloudSession, type SessionEnd } from './client.ts'
import type { LinkEnd, LinkHost, TimeSource } from './link-host.ts'
import { type LinkRecord, parseLinkRecord } from './link-record.ts'
import { RoomLink } from './room-link.ts'
import { Schemas } from './schemas.ts'

/** Everything that is saved about the connection with the cloud service. */
export interface CloudState {
  /** Identifies this installation of the application to the service. */
  installationId: string
  /**
   * Identifies where the workspace's folder was when it got its `installationId`. In a copy of the folder it no longer
   * matches.
   */
  place?: string
  /** By the file's local key. */
  links: Record<string, LinkRecord>
}

/** Access to a file's journal, images and uploads for its connection. */
export type FileHost = Pick<
  LinkHost,
  | 'readJournalTail'
  | 'addToJournal'
  | 'finishUpload'
  | 'sendImages'
  | 'fetchImages'
  | 'savepoint'
  | 'sendSnapshot'
  | 'checkAccess'
  | 'renders'
> & {
  /** Whether the journal has changes that were made on this device after the entry `after`. */
  hasOwn(after: number): Promise<boolean>
  /** Whether any of these images is on this device. With `isShown`, the current document must also use it. */
  hasImage?(ids: string[], isShown: boolean): Promise<boolean>
}

export interface CloudLinksHost {
  /**
   * Whether this page may connect a file. All pages of a browser share the files, but each file is connected by only
   * one page.
   */
  isMine?(fileKey: string): boolean
  load(): Promise<unknown>
  /** Identifies where the workspace's folder is. A copy of the folder has another value. */
  place?: string
  save(state: CloudState): Promise<void>
  /** Returns random letters and digits that can't be guessed. */
  randomText(length: number): string
  /** Called with the number that the service gave this device. The ids of new layers contain it. */
  setDeviceOrdinal(ordinal: number): Promise<void>
  file(fileKey: string): FileHost
  /**
   * Returns which shared files to connect after signing in. These are the files that are open, were opened recently or
   * have unsent changes.
   */
  filesToConnect(fileKeys: string[]): Promise<string[]>
  connect: LinkHost['connect']
  time: TimeSource
  log: Log
  changed(fileKey: string, state: SharedFileState, isPresence?: true): void
  onMessage(fileKey: string, message: FromRoom): void
  /**
   * Called when a file's connection has ended for good. If the user has lost access, the file is already closed or
   * unlinked by then.
   */
  onLinkEnd(fileKey: string, end: LinkEnd): void
  /**
   * Whether a local copy closes when the user loses access to the file. True for all copies of a guest, and for copies
   * of an organisation's files. A copy with unsent changes is kept as a draft instead.
   */
  closesWithAccess?(fileKey: string): boolean
  /**
   * Whether lists on this device show an account's files. They still do after the account's session has ended without a
   * logout.
   */
  isHere?(uid: string | null): boolean
  /**
   * Turns a local copy into a draft of its user, because the service has no file for it any more. `leave`
   * removes the link.
   */
  keep?(fileKey: string, record: LinkRecord, leave: () => Promise<void>): Promise<void>
  onSessionEnd(reason: SessionEnd): void
  /** Called when the service can be reached again, after the first successful request. */
  serviceBack?(): void
  /** Called when an organisation's rules refuse a request or the connection of a file. */
  refused?(refusal: AccessRejection & { fileKey: string | null }): void
}

/**
 * Reasons that end the user's access to a file for good. Other reasons may be temporary: for example, the user may
 * fulfil an organisation's rule or change the network.
 */
const PERMANENT_REASONS: ReadonlySet<unknown> = new Set(['unshared', 'gone', 'guest_expired'])

/** Length of the random id of the running program. */
const CLIENT_ID_LENGTH = 20
/** Saved installation ids that are shorter count as damaged. */
const MIN_INSTALLATION_ID_LENGTH = 16
/** How often closed files are tried again, in ms. */
const CLOSED_RETRY = 5 * 60_000
/**
 * Maximum number of files that are tried again at a time after the user has lost access to them. A user who has left an
 * organisation may have hundreds of them.
 */
const MAX_LOST_RETRIES = 8
/** Time in ms during which changes to links are collected before they are saved, unless they are urgent. */
const SAVE_DELAY = 1000
/**
 * Time in ms during which other people's typing is collected before pages receive it. For each update, a page has to
 * lay out and paint the whole text.
 */
const GATHER_MS = 50

/** Connects the local copies of shared files with the service, while an account is signed in. */
export class CloudLinks {
  readonly client: CloudClient
  userId: string | null = null
  /**
   * Whether the user is a guest without an account. Guests only view files, so this device isn't registered for them.
   */
  isGuest = false
  /** Resolves when this device is registered at the service, or the service couldn't be reached. */
  deviceRegistered: Promise<void> = Promise.resolve()
  readonly #schemas: Schemas
  readonly #clientId: string
  readonly #connections = new Map<string, RoomLink>()
  /** Files that were fully synchronised at least once since the program started. */
  readonly #synchronisedFiles = new Set<string>()
  /**
   * Files that the service doesn't open for the user, with the reason. The reason is null if only a password is
   * missing. These files are tried again only from time to time.
   */
  readonly #closed = new Map<string, AccessRejection | null>()
  /**
   * Files that the user may no longer edit although they have unsent changes. They stay editable until a separate copy
   * has taken over the changes.
   */
  readonly #filesLosingEditRights = new Set<string>()
  /**
   * Links of files that another page of the browser keeps connected, as that page last saved them. Null for a file that
   * it unlinked.
   */
  readonly #elsewhere = new Map<string, LinkRecord | null>()
  /** Number of people who request edit access, by file. */
  readonly #requests = new Map<string, number>()
  /** Files whose images are being uploaded. */
  readonly #sendingImages = new Set<string>()
  readonly #policies = new Map<string, RoomPolicy>()
  readonly #ice = new Map<string, IceServer[]>()
  #state: Promise<CloudState> | null = null
  #links: Record<string, LinkRecord> = {}
  /**
   * Local copies that newer copies had replaced, until a restored backup brought them back. The values are the local
   * keys of the newer copies.
   */
  #replacements = new Map<string, string>()
  /**
   * The running task that handles the end of the user's access to a file, by file. Another task for the same file waits
   * for it.
   */
  readonly #accessLossTasks = new Map<string, Promise<void>>()
  #cancelRetry: (() => void) | null = null
  #cancelSave: (() => void) | null = null

  constructor(
    private readonly host: CloudLinksHost,
    parts: Pick<CloudClientParts, 'fetch' | 'streams' | 'readDelays' | 'sleep'> = {},
  ) {
    this.client = new CloudClient({
      ...parts,
      log: host.log,
      onEnded: (reason) => {
        this.#disconnectAll()
        host.onSessionEnd(reason)
      },
      onClosed: ({ code, gate, roomKey }) =>
        host.refused?.({ code, gate, fileKey: roomKey === undefined ? null : this.localFileKeyOf(roomKey) }),
      onBack: () => {
        this.noteServiceReachable()
        host.serviceBack?.()
      },
    })
    this.#schemas = new Schemas(this.client)
    this.#clientId = host.randomText(CLIENT_ID_LENGTH)
  }

  get signedIn(): boolean {
    return this.client.session !== null
  }

  /** Signs an account in, or out with null. After signing out, files keep their links but are disconnected. */
  async setSession(session: CloudSession | null): Promise<{ signedIn: boolean }> {
    const old = this.client.session
    if (old?.server === session?.server && old?.token === session?.token) return { signedIn: this.signedIn }
    this.#disconnectAll()
    this.client.setSession(session)
    if (!session) return { signedIn: false }
    this.userId = session.userId ?? null
    this.isGuest = session.isGuest === true
    const isCurrent = () => this.client.session === session
    const loading = this.#load()
    const introduced = this.#registerDevice(isCurrent, loading)
    this.deviceRegistered = introduced.then(
      () => {},
      () => {},
    )
    const [state, isMember] = await Promise.all([loading, introduced])
    if (!isCurrent() || !isMember) return { signedIn: this.signedIn }
    const fileKeys = Object.keys(state.links)
    // also resume interrupted uploads
    const wanted = new Set([
      ...(await this.host.filesToConnect(fileKeys)),
      ...fileKeys.filter((fileKey) => state.links[fileKey]!.pendingUpload),
    ])
    for (const fileKey of wanted) if (isCurrent()) this.connect(fileKey)
    return { signedIn: this.signedIn }
  }

  /**
   * Registers this device at the service and finds out which account is signed in. Returns false for a guest, or if
   * another user has signed in during the request.
   */
  async #registerDevice(isCurrent: () => boolean, loading: Promise<CloudState>): Promise<boolean> {
    const { installationId } = await loading
    try {
      const { id, email } = await this.client.call('GET /me', {})
      if (!isCurrent()) return false
      this.userId = id
      this.isGuest = email === ''
      if (this.isGuest) return false
      const { ordinal } = await this.client.call('POST /devices', { body: { installationId } })
      if (isCurrent()) await this.host.setDeviceOrdinal(ordinal)
    } catch (error) {
      this.host.log('warn', "multiplayer: couldn't reach the server", error)
    }
    return true
  }

  #disconnectAll(): void {
    for (const link of this.#connections.values()) link.stop()
    const left = [...this.#connections.keys(), ...this.#closed.keys()]
    this.#connections.clear()
    this.#closed.clear()
    this.#requests.clear()
    this.#sendingImages.clear()
    this.#policies.clear()
    this.#ice.clear()
    this.#cancelRetry?.()
    this.#cancelRetry = null
    this.userId = null
    this.isGuest = false
    for (const fileKey of left) this.notifyPages(fileKey)
  }

  #load(): Promise<CloudState> {
    this.#state ??= this.#read().catch((error) => {
      // forget the failure, since a later attempt may be able to read the disk
      this.#state = null
      throw error
    })
    return this.#state
  }

  async #read(): Promise<CloudState> {
    const { host } = this
    const saved = ((await host.load()) ?? {}) as Partial<Record<keyof CloudState, unknown>>
    const links = Object.entries(saved.links ?? {}).flatMap(([fileKey, value]) => {
      const record = parseLinkRecord(value, () => host.randomText(24))
      return record ? [[fileKey, record] as const] : []
    })
    this.#links = Object.fromEntries(links)
    this.#replacements = findReplacements(links)
    const { place = '' } = host
    const isHere = (saved.place ?? '') === place
    // a copied folder, for example from a backup, counts as another device, so its files need new ids as copies
    if (!isHere) for (const { 1: record } of links) record.copy = host.randomText(24)
    const known =
      isHere &&
      typeof saved.installationId === 'string' &&
      saved.installationId.length >= MIN_INSTALLATION_ID_LENGTH
    const installationId = known ? (saved.installationId as string) : `i_${place || host.randomText(24)}`
    const state = { installationId, links: this.#links, ...(place && { place }) }
    if (!known)
      // files must open even if the disk is full
      await host.save(state).catch((error) => host.log('warn', "the cloud's state wasn't saved", error))
    return state
  }

  /**
   * Returns a new random key under which a local file can be registered at the service. It begins with the file's local
   * key.
   */
  newRoomKey(fileKey: string): string {
    return generateRoomKey(fileKey, (bytes) => crypto.getRandomValues(bytes))
  }

  /** Saves all links. Needed after other code has changed a file's record. */
  saveLinks(): Promise<void> {
    return this.#save()
  }

  async #save(): Promise<void> {
    this.#cancelSave?.()
    this.#cancelSave = null
    await this.host.save(await this.#load())
  }

  /** Saves all links after a short delay, together with further changes. */
  saveLinksSoon(): void {
    this.#cancelSave ??= this.host.time.after(SAVE_DELAY, () => {
      this.#save().catch((error) => this.host.log('error', "the cloud's state wasn't saved", error))
    })
  }

  /** Disconnects all files and saves their links. */
  async close(): Promise<void> {
    this.#disconnectAll()
    this.client.setSession(null)
    if (this.#cancelSave) await this.#save()
  }

  record(fileKey: string): LinkRecord | null {
    return this.#links[fileKey] ?? null
  }

  /**
   * Whether this page may change a file's link. If several pages of a browser share the files, only the page that has
   * the file open knows the current link.
   */
  ownsLink(fileKey: string): boolean {
    return this.host.isMine?.(fileKey) !== false
  }

  /** Returns the links of all shared files, with the files' local keys. */
  async records(): Promise<[fileKey: string, record: LinkRecord][]> {
    return Object.entries((await this.#load()).links)
  }

  /** Returns the service's keys for all shared files whose local copies lack the image `sha1`. */
  async roomKeysAwaitingImage(sha1: string): Promise<string[]> {
    const { links } = await this.#load()
    // also read the links that other pages of this browser have saved
    const saved = this.host.isMine ? ((await this.host.load()) as CloudState | null)?.links : null
    const records = [...Object.values(links), ...Object.values(saved ?? {})]
    const waiting = records.filter((record) => record.images?.includes(sha1) && this.belongsToUser(record))
    return [...new Set(waiting.map(({ key }) => key))]
  }

  /**
   * Called when a file's journal is shorter than its link says, because it was damaged or restored from a backup. The
   * service has everything that is left in the journal. New changes get the numbers of the lost entries, so these
   * numbers must not count as sent any more.
   */
  markJournalShortened(fileKey: string, lastSeq: number): void {
    const record = this.record(fileKey)
    if (record) Object.assign(record, { acked: lastSeq, isShort: true })
    this.saveLinksSoon()
  }

  /** Whether a file has changes that the service doesn't have yet. */
  async hasUnsentChanges(fileKey: string): Promise<boolean> {
    const record = this.record(fileKey)
    if (!record) return false
    return record.pendingUpload === true || this.host.file(fileKey).hasOwn(record.acked)
  }

  /**
   * Whether a file has changes or images that the service doesn't have yet. With `includePastImages`, this includes
   * images that only older versions of the file use.
   */
  async hasUnsentChangesOrImages(fileKey: string, includePastImages = false): Promise<boolean> {
    if (await this.hasUnsentChanges(fileKey)) return true
    const owed = this.record(fileKey)?.owed
    return owed !== undefined && (await this.host.file(fileKey).hasImage?.(owed, !includePastImages)) === true
  }

  /**
   * Whether a link belongs to the signed-in account, or to none yet. Copies of other accounts contain those users'
   * unsent changes.
   */
  belongsToUser({ uid }: Pick<LinkRecord, 'uid'>): boolean {
    if (uid === undefined) return true
    // the service may not have said yet which account is signed in
    return this.userId === null ? !this.signedIn : uid === this.userId
  }

  /** Returns the signed-in user's local copy of a shared file, or null. `roomKey` is the file's key at the service. */
  localFileKeyOf(roomKey: string): string | null {
    const copies = Object.entries(this.#links).filter(
      ([, record]) => record.key === roomKey && this.belongsToUser(record),
    )
    // while no user is signed in, copies of several accounts match: prefer the copy that is shown in lists
    const found = copies.find(([, { uid = null }]) => this.host.isHere?.(uid)) ?? copies[0]
    return found?.[0] ?? null
  }

  /**
   * Returns the newer copy that had replaced this one before a restored backup brought this one back, or null. Both
   * copies stay linked with the shared file, so that no unsent change in them gets lost.
   */
  replacementOf(fileKey: string): string | null {
    const by = this.#replacements.get(fileKey)
    const record = this.record(fileKey)
    // after either copy has lost its link, both are separate files
    return by !== undefined && record && this.record(by)?.key === record.key ? by : null
  }

  /** Loads a file's link again, because another page of this browser may have created it or continued the upload. */
  async reloadLink(fileKey: string): Promise<void> {
    await this.#load()
    const own = this.#links[fileKey]
    if (own && !own.pendingUpload) return
    const saved = ((await this.host.load()) as CloudState | null)?.links?.[fileKey]
    const record = saved && parseLinkRecord(saved, () => this.host.randomText(24))
    if (!record) return
    if (!own) this.#links[fileKey] = record
    else if (own.key === record.key) {
      const { pendingUpload, sent, acked, since } = record
      Object.assign(own, { acked, since })
      if (sent) own.sent = sent
      else delete own.sent
      if (!pendingUpload) delete own.pendingUpload
    }
  }

  /**
   * Called when another page of this browser has saved a file's link. If the service has changed the user's access,
   * this page then shows it, too.
   */
  storeLinkOfOtherPage(fileKey: string, savedLink: unknown): void {
    if (this.ownsLink(fileKey)) return
    const before = JSON.stringify(this.state(fileKey))
    this.#elsewhere.set(
      fileKey,
      parseLinkRecord(savedLink, () => ''),
    )
    if (JSON.stringify(this.state(fileKey)) !== before) this.notifyPages(fileKey)
  }

  /**
   * Returns a file's link. If another page of this browser has the file open, returns the link as that page last saved
   * it.
   */
  #heard(fileKey: string): LinkRecord | null {
    const elsewhere = this.ownsLink(fileKey) ? undefined : this.#elsewhere.get(fileKey)
    return elsewhere === undefined ? this.record(fileKey) : elsewhere
  }

  /**
   * Connects a file that another page of this browser kept connected until now. Continues with the link that the other
   * page saved.
   */
  async takeOverConnection(fileKey: string): Promise<void> {
    await this.#load()
    const saved = ((await this.host.load()) as CloudState | null)?.links?.[fileKey]
    const record = saved && parseLinkRecord(saved, () => this.host.randomText(24))
    if (record && !this.#connections.has(fileKey)) this.#links[fileKey] = record
    this.connect(fileKey)
  }

  /** Disconnects a file and saves its link, so that another page of this browser can connect it. */
  async handOverToPage(fileKey: string): Promise<void> {
    this.disconnect(fileKey)
    await this.#save()
  }

  /**
   * Links a local file with a shared file at the service, and connects it. If the file replaces another local copy,
   * `replacedFileKey`, that copy loses its link.
   */
  async link(
    fileKey: string,
    record: Omit<LinkRecord, 'copy' | 'texts'>,
    replacedFileKey?: string,
  ): Promise<void> {
    await this.#load()
    this.#dropConnection(fileKey)
    const before = this.#links[replacedFileKey ?? fileKey]
    // keep the list of images that the service still lacks, since they may exist only on this device
    const owed = before?.key === record.key ? before.owed : undefined
    this.#links[fileKey] = {
      ...record,
      unsharedUntil: record.acked,
      copy: this.host.randomText(24),
      texts: {},
      ...(owed && { owed }),
    }
    if (replacedFileKey !== undefined) {
      this.#dropConnection(replacedFileKey)
      delete this.#links[replacedFileKey]
      this.#replaceOlderCopies(replacedFileKey, fileKey)
    }
    await this.#save()
    if (replacedFileKey !== undefined) this.notifyPages(replacedFileKey)
    // the file is connected after its first content was uploaded
    if (record.pendingUpload) return
    // the document was just downloaded, so it has all changes
    this.#synchronisedFiles.add(fileKey)
    this.connect(fileKey)
  }

  /**
   * Lets `newestFileKey` replace all older copies that `replacedFileKey` had replaced. Moves their links to the end of
   * the list, since the first copy in the list replaces the others after a restart.
   */
  #replaceOlderCopies(replacedFileKey: string, newestFileKey: string): void {
    for (const [fileKey, replacement] of this.#replacements) {
      const link = this.#links[fileKey]
      if (replacement !== replacedFileKey || !link) continue
      this.#replacements.set(fileKey, newestFileKey)
      delete this.#links[fileKey]
      this.#links[fileKey] = link
    }
  }

  /** Whether a file was fully synchronised at least once since the program started. */
  wasSynchronised(fileKey: string): boolean {
    return this.#synchronisedFiles.has(fileKey)
  }

  /** Removes a file's link to the service. The file stays on this device as a local one. */
  async unlink(fileKey: string): Promise<void> {
    await this.#load()
    this.#dropConnection(fileKey)
    delete this.#links[fileKey]
    await this.#save()
    this.notifyPages(fileKey)
  }

  /**
   * Handles the end of a user's access to a file. If the local copy has unsent changes, or the user was allowed to copy
   * the file, it becomes a draft of the user. Any other copy closes, even if it is open in an editor. `closed` is the
   * reason, or null if a password would open the file again.
   */
  async handleLostAccess(
    fileKey: string,
    closed: AccessRejection | null = { code: 'unshared' },
  ): Promise<void> {
    const record = this.record(fileKey)
    if (!record) return
    const before = this.#accessLossTasks.get(fileKey)
    const losing = (async () => {
      await before?.catch(() => {})
      // the local file may have been linked with another shared file since
      if (this.record(fileKey)?.key === record.key) await this.#closeOrKeepCopy(fileKey, closed)
    })()
    this.#accessLossTasks.set(fileKey, losing)
    try {
      await losing
    } finally {
      if (this.#accessLossTasks.get(fileKey) === losing) this.#accessLossTasks.delete(fileKey)
    }
  }

  async #closeOrKeepCopy(fileKey: string, closed: AccessRejection | null): Promise<void> {
    const record = this.record(fileKey)!
    const holdsWork = () => this.hasUnsentChangesOrImages(fileKey).catch(() => true)
    // the copy must close if the file's owner doesn't allow copies; the user's own files always stay
    const isKeptByOthers =
      record.role !== 'owner' && (record.viewersCanCopy === false || isExportForbidden(this.state(fileKey)))
    const closes = isKeptByOthers || this.host.closesWithAccess?.(fileKey) === true
    // if the service gives a more specific reason than 'unshared', it knows the file
    const mayBeUnknown = closed?.code === 'unshared' && !isKeptByOthers && !this.isGuest
    const isOnlyHere = async () => mayBeUnknown && (await this.#isUnknownToService(record.key))
    if (closes && !(await holdsWork()) && !(await isOnlyHere())) {
      if (closed) this.closeForReason(fileKey, closed)
      else this.closeUntilPassword(fileKey)
      // the page may have sent another change before it learned that the file is closed
      if (!(await holdsWork())) return
    }
    const leave = () => this.unlink(fileKey)
    await (this.host.keep?.(fileKey, record, leave) ?? leave())
  }

  /**
   * Whether the service has never heard of a file. After it was restored from a backup, it lacks newer files, which
   * then exist only as local copies.
   */
  #isUnknownToService(key: string): Promise<boolean> {
    return this.client.call('GET /files/:key', { params: { key } }).then(
      () => false,
      (error) => isStoreError(error) && (error.detail as { unknown?: unknown } | undefined)?.unknown === true,
    )
  }

  /** Whether the user's access to a file has ended for good. */
  hasLostAccess(fileKey: string): boolean {
    const record = this.record(fileKey)
    if (record?.locked && record.invited) return true
    return PERMANENT_REASONS.has((this.#closed.get(fileKey) ?? record?.closed)?.code)
  }

  #dropConnection(fileKey: string): void {
    this.#connections.get(fileKey)?.stop()
    this.#connections.delete(fileKey)
    this.#filesLosingEditRights.delete(fileKey)
    this.#closed.delete(fileKey)
    this.#policies.delete(fileKey)
    this.#ice.delete(fileKey)
  }

  /** Closes a file until the user enters the link's new password. */
  closeUntilPassword(fileKey: string): void {
    this.#close(fileKey, null)
    this.#saveClosedState(fileKey, { locked: true })
  }

  reconnectAfterUnlock(fileKey: string): void {
    // another page keeps the file connected and also receives the password
    if (!this.ownsLink(fileKey)) return
    this.#closed.delete(fileKey)
    this.reconnect(fileKey)
    this.#saveClosedState(fileKey, { locked: undefined })
  }

  #close(fileKey: string, closed: AccessRejection | null): void {
    this.#dropConnection(fileKey)
    this.#closed.set(fileKey, closed)
    this.#retryLater()
  }

  #retryLater(): void {
    this.#cancelRetry ??= this.host.time.after(CLOSED_RETRY, () => {
      this.#cancelRetry = null
      this.retryClosedFiles()
    })
  }

  /**
   * Saves why a file is closed. The file then stays closed until the service opens it again, even if the program is
   * restarted without a connection.
   */
  #saveClosedState(fileKey: string, said: Pick<LinkRecord, 'closed' | 'locked'>): void {
    const record = this.record(fileKey)
    if (record) Object.assign(record, said)
    this.saveLinksSoon()
    this.notifyPages(fileKey)
  }

  setTrashState(fileKey: string, trashState: { trashed: boolean; mainTrashed: boolean }): void {
    const record = this.record(fileKey)
    const changed = (['trashed', 'mainTrashed'] as const).filter(
      (which) => trashState[which] !== (record?.[which] === true),
    )
    if (!record || changed.length === 0) return
    for (const which of changed)
      if (trashState[which]) record[which] = true
      else delete record[which]
    this.saveLinksSoon()
    this.notifyPages(fileKey)
  }

  /**
   * Handles that the service refuses to open a file for the user. If the reason is permanent, the user's access has
   * ended. Otherwise the file is only closed for now.
   */
  async handleRefusal(fileKey: string, closed: AccessRejection): Promise<void> {
    if (PERMANENT_REASONS.has(closed.code)) await this.handleLostAccess(fileKey, closed)
    else this.closeForReason(fileKey, closed)
  }

  /** Closes a file without unlinking it, for example because of an organisation's rule. */
  closeForReason(fileKey: string, rejection: AccessRejection): void {
    this.#close(fileKey, rejection)
    // don't save this reason: on another network or after a logout, the file opens again
    if (rejection.code === 'network_restricted') this.notifyPages(fileKey)
    else this.#saveClosedState(fileKey, { closed: rejection })
  }

  /** Connects a shared file with the service, unless it is connected already or can't be. */
  connect(fileKey: string): void {
    const record = this.record(fileKey)
    if (this.#connections.get(fileKey)?.refused) this.disconnect(fileKey)
    if (!record || !this.signedIn || this.#connections.has(fileKey) || this.#closed.has(fileKey)) return
    // one account's changes must not be sent in another account's name
    if (!this.belongsToUser(record) || !this.ownsLink(fileKey)) return
    // from now on, this page receives the file's state itself
    this.#elsewhere.delete(fileKey)
    const { host } = this
    const link: RoomLink = new RoomLink({
      ...host.file(fileKey),
      record,
      save: async (isUrgent) => (isUrgent ? this.#save() : this.saveLinksSoon()),
      address: () => this.client.roomSocketUrl(record.key),
      connect: host.connect,
      time: host.time,
      gatherMs: GATHER_MS,
      log: host.log,
      client: this.#clientId,
      uploadSchema: async () => (this.isGuest ? undefined : this.#schemas.uploadOwn()),
      schemaLost: () => this.#schemas.forgetUpload(),
      schemaConverter: (sha1) => this.#schemas.converterFrom(sha1),
      changed: (isPresence) => {
        if (this.#connections.get(fileKey) !== link) return
        if (link.connection === 'live') this.#synchronisedFiles.add(fileKey)
        this.notifyPages(fileKey, isPresence)
      },
      onMessage: (message) => this.#handleMessage(fileKey, message),
      onEnd: (end) =>
        void this.#handleLinkEnd(fileKey, end).catch((error) => host.log('error', 'a link', error)),
    })
    this.#connections.set(fileKey, link)
    link.start()
  }

  /** Disconnects a file. It stays linked, so it can be connected again. */
  disconnect(fileKey: string): void {
    this.#connections.get(fileKey)?.stop()
    this.#connections.delete(fileKey)
    this.notifyPages(fileKey)
  }

  /** Connects a file again at once, instead of waiting for the next attempt. */
  reconnect(fileKey: string): void {
    this.#connections.get(fileKey)?.stop()
    this.#connections.delete(fileKey)
    this.connect(fileKey)
  }

  /**
   * Called when the service has responded to any request. Connects disconnected files at once, instead of waiting for
   * their next attempt.
   */
  noteServiceReachable(): void {
    for (const link of this.#connections.values()) link.reconnectNow()
  }

  /** Connects all disconnected files at once, because the network is available again. */
  reconnectOfflineFiles(): void {
    for (const [fileKey, link] of [...this.#connections]) {
      if (link.connection === 'live') continue
      // don't replace the connection of a file that is being uploaded, because the upload would start from the
      // beginning
      if (this.record(fileKey)?.pendingUpload) link.reconnectNow()
      else this.reconnect(fileKey)
    }
  }

  /**
   * Replaces all connections, because the device has changed its network. The old ones are dead, although they look
   * open.
   */
  reconnectAll(): void {
    this.client.abortRequests()
    const live = [...this.#connections.values()].filter(({ connection }) => connection === 'live')
    this.reconnectOfflineFiles()
    for (const link of live) link.rehello()
  }

  /** Uploads the schema in which this client encodes changes, and returns its SHA-1. */
  uploadSchema(): Promise<string> {
    return this.#schemas.uploadOwn()
  }

  /** Returns a function that converts messages of other clients from the given schema to this client's. */
  schemaConverter(sha1: string): Promise<(message: Uint8Array) => Uint8Array> {
    return this.#schemas.converterFrom(sha1)
  }

  /** Returns a file's connection, or null if it has none. The connection must be notified of each local change. */
  connectionOf(fileKey: string): RoomLink | null {
    return this.#connections.get(fileKey) ?? null
  }

  #handleMessage(fileKey: string, message: FromRoom): void {
    const record = this.record(fileKey)
    if (record && (message.t === 'welcome' || message.t === 'label')) {
      const { viewersCanCopy, invited } = message.label
      const isSame = viewersCanCopy === record.viewersCanCopy && invited === record.invited
      Object.assign(record, { viewersCanCopy, invited })
      if (!isSame) this.saveLinksSoon()
    }
    if (message.t === 'welcome') {
      this.#filesLosingEditRights.delete(fileKey)
      this.#ice.set(fileKey, message.ice ?? [])
      // Links of earlier versions don't name the account. Without it, the next account that logs in would continue this
      // user's work.
      if (record && this.userId !== null) record.uid ??= this.userId
    }
    if (message.t === 'welcome' || message.t === 'policy') {
      const { policy } = message
      if (policy)
        this.#policies.set(fileKey, {
          cursorChat: policy.cursorChat !== false,
          audio: policy.audio !== false,
        })
      else this.#policies.delete(fileKey)
      this.notifyPages(fileKey)
    }
    this.host.onMessage(fileKey, message)
  }

  async #handleLinkEnd(fileKey: string, end: LinkEnd): Promise<void> {
    this.#connections.delete(fileKey)
    if (end.why === 'read-only') this.#filesLosingEditRights.add(fileKey)
    if (end.why === 'closed') {
      const { code, gate } = end
      await this.handleRefusal(fileKey, { code, gate })
      this.host.refused?.({ code, gate, fileKey })
    } else if (end.why === 'unshared') await this.handleLostAccess(fileKey)
    else this.notifyPages(fileKey)
    this.host.onLinkEnd(fileKey, end)
  }

  /**
   * Tries to connect closed files again, because the user may have got access. They still count as closed until the
   * service accepts the connection.
   */
  retryClosedFiles(isWanted: (fileKey: string) => boolean = () => true): void {
    const wanted = [...this.#closed.keys()].filter(isWanted)
    const later = new Set(wanted.filter((fileKey) => this.hasLostAccess(fileKey)).slice(MAX_LOST_RETRIES))
    for (const fileKey of wanted.filter((fileKey) => !later.has(fileKey))) {
      this.retryConnection(fileKey)
      this.notifyPages(fileKey)
    }
    if (later.size > 0) this.#retryLater()
  }

  /** Connects a file even if the service refused it last time. */
  retryConnection(fileKey: string): void {
    this.#closed.delete(fileKey)
    this.connect(fileKey)
  }

  /** Sets the number of people who request edit access to a file. */
  setEditRequestCount(fileKey: string, count: number): void {
    if ((this.#requests.get(fileKey) ?? 0) === count) return
    this.#requests.set(fileKey, count)
    this.notifyPages(fileKey)
  }

  setUploadingImages(fileKey: string, isUploading: boolean): void {
    if (this.#sendingImages.has(fileKey) === isUploading) return
    if (isUploading) this.#sendingImages.add(fileKey)
    else this.#sendingImages.delete(fileKey)
    this.notifyPages(fileKey)
  }

  /** Whether the service doesn't let the user open a file, or only its prototype. Uses its last known decision. */
  isClosed(fileKey: string): boolean {
    const { closed, locked, prototypeOnly } = this.#heard(fileKey) ?? {}
    return this.#closed.has(fileKey) || Boolean(closed || locked || prototypeOnly)
  }

  /** Notifies the pages that a file's state has changed. */
  notifyPages(fileKey: string, isPresence?: true): void {
    this.host.changed(fileKey, this.state(fileKey), isPresence)
  }

  state(fileKey: string): SharedFileState {
    const record = this.#heard(fileKey)
    const link = this.connectionOf(fileKey)
    // While unsent changes are moved to a separate copy, the user can go on editing, so that no typed character gets
    // lost.
    const isLeaving = this.#filesLosingEditRights.has(fileKey) || link?.hasLostEditRights === true
    const role = isLeaving ? 'editor' : (record?.role ?? null)
    return {
      shared: record !== null,
      key: record?.key ?? null,
      role: link?.limited ? 'viewer' : role,
      ...(link?.limited && { limited: 'editors' }),
      ...(link?.cursorHidden && { cursorHidden: true }),
      ...(record?.prototypeOnly !== undefined && { prototypeOnly: record.prototypeOnly }),
      ...(record?.canExport !== undefined && { canExport: record.canExport }),
      ...(record?.trashed && { trashed: true }),
      ...(record?.mainTrashed && { mainTrashed: true }),
      connection: link?.connection ?? 'offline',
      peers: [...(link?.peers.values() ?? [])],
      me: link?.sessionID || null,
      policy: this.#policies.get(fileKey) ?? null,
      ice: this.#ice.get(fileKey) ?? [],
      blocked: this.#closed.get(fileKey) ?? record?.closed ?? null,
      requests: this.#requests.get(fileKey) ?? 0,
      locked: record?.locked === true,
      ...(record?.locked && record.invited && { uninvited: true }),
      ...(link?.wroteOverAt && { wroteOverAt: link.wroteOverAt }),
      unacked: link && { since: link.unackedSince, lastAckAt: link.lastAckAt },
      ...(this.#sendingImages.has(fileKey) && { sendsImages: true }),
    }
  }
}

/**
 * Finds copies of the same shared file that belong to the same account. The first one in the list replaces the others.
 */
function findReplacements(links: readonly (readonly [fileKey: string, record: LinkRecord])[]) {
  const first = new Map<string, string>()
  const replacements = new Map<string, string>()
  for (const [fileKey, { key, uid }] of links) {
    const file = JSON.stringify([key, uid])
    const by = first.get(file)
    if (by === undefined) first.set(file, fileKey)
    else replacements.set(fileKey, by)
  }
  return replacements
}
