import { newRoomKey } from '../../shared/cloud/keys.ts'
import type { FromRoom, IceServer, RoomPolicy } from '../../shared/cloud/room.ts'
import { isKept } from '../../shared/store/export-access.ts'
import { type Block, isStoreError, type Together } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import { CloudClient, type CloudClientParts, type CloudSession, type SessionEnd } from './client.ts'
import type { LinkEnd, LinkHost, Time } from './link-host.ts'
import { type LinkRecord, readLinkRecord } from './link-record.ts'
import { RoomLink } from './room-link.ts'
import { Schemas } from './schemas.ts'

/** Kept with the workspace. */
export interface CloudState {
  /** Names this installation to the service. */
  installationId: string
  /** Where the workspace's folder stood when it got that. */
  place?: string
  /** By the key of the local file. */
  links: Record<string, LinkRecord>
}

/** What a link needs of its file. */
export type FileHost = Pick<
  LinkHost,
  | 'kept'
  | 'journal'
  | 'finishUpload'
  | 'sendImages'
  | 'fetchImages'
  | 'savepoint'
  | 'sendSnapshot'
  | 'checkAccess'
  | 'renders'
> & {
  /** Whether `kept` would answer any change of this copy. */
  hasOwn(after: number): Promise<boolean>
  /** Whether any of these images is on this computer; `isShown`: and in the file as it is now. */
  hasImage?(ids: string[], isShown: boolean): Promise<boolean>
}

export interface CloudLinksHost {
  /** Of the pages of a browser one alone joins a file's room. */
  isMine?(fileKey: string): boolean
  load(): Promise<unknown>
  /** Names where the workspace's folder stands; another one in a copy of it. */
  place?: string
  save(state: CloudState): Promise<void>
  /** Letters and digits that nobody can guess. */
  randomText(length: number): string
  /** The service gave this installation another number. */
  setDeviceOrdinal(ordinal: number): Promise<void>
  file(fileKey: string): FileHost
  /** Which of the linked files are worth a connection: open ones, those with unsent changes, the last ones opened. */
  wanted(fileKeys: string[]): Promise<string[]>
  connect: LinkHost['connect']
  time: Time
  log: Log
  changed(fileKey: string, state: Together, isPresence?: true): void
  hear(fileKey: string, message: FromRoom): void
  /** The copy needs more than a connection. An unshared one is a local file by now. */
  ended(fileKey: string, end: LinkEnd): void
  /** Whether a copy closes with its person's access unless it has work of theirs: an organisation's does. */
  closesWithAccess?(fileKey: string): boolean
  /** Whether a person's files are in reach of whoever sits here, also while their session is lost. */
  isHere?(uid: string | null): boolean
  /** Makes a copy that no room has any more a draft of its person, and of nobody else. `leave` ends its link. */
  keep?(fileKey: string, record: LinkRecord, leave: () => Promise<void>): Promise<void>
  sessionEnded(reason: SessionEnd): void
  /** The service answers again after it was out of reach. */
  serviceBack?(): void
  /** An organisation's rules refused a call, or a file's room. */
  refused?(refusal: Block & { fileKey: string | null }): void
}

/** Nobody can open the file any more as the person that they are: no rule or network changes that. */
const IS_OVER: ReadonlySet<unknown> = new Set(['unshared', 'gone', 'guest_expired'])

const CLIENT_LETTERS = 20
const LEAST_ID = 16
/** ms until closed files are tried again. */
const CLOSED_RETRY = 5 * 60_000
/** Whoever left an organisation may have hundreds of files that stay closed: so many knock at a time, in turn. */
const LOST_AT_ONCE = 8
/** ms that what isn't urgent waits for more. */
const SAVE_DELAY = 1000
/** ms in which typed characters are collected, since a page lays out and paints the whole text for each update. */
const GATHER_MS = 50

/** Who is signed in, and the shared files that are kept in step with their rooms meanwhile. */
export class CloudLinks {
  readonly client: CloudClient
  userId: string | null = null
  /** Reads only, and has no number of its own. */
  isGuest = false
  /** Resolves once the service knows this computer, or couldn't be reached. */
  introduced: Promise<void> = Promise.resolve()
  readonly #schemas: Schemas
  readonly #clientId: string
  readonly #live = new Map<string, RoomLink>()
  /** Files that have had all changes of their room at some time since the program started. */
  readonly #inStepOnce = new Set<string>()
  /** Files that the service closed to this person, and why: null for a password. They don't knock for a while. */
  readonly #closed = new Map<string, Block | null>()
  /** Copies that leave their room with work it doesn't take, until another one has their place. */
  readonly #leaving = new Set<string>()
  /** As other pages of a browser saved the links of files that they keep in step. */
  readonly #elsewhere = new Map<string, LinkRecord | null>()
  readonly #requests = new Map<string, number>()
  /** Files whose images are on their way to their rooms. */
  readonly #sendingImages = new Set<string>()
  readonly #policies = new Map<string, RoomPolicy>()
  readonly #ice = new Map<string, IceServer[]>()
  #state: Promise<CloudState> | null = null
  #links: Record<string, LinkRecord> = {}
  /** What becomes of a copy is settled one after the other. */
  readonly #losing = new Map<string, Promise<void>>()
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
        this.#leave()
        host.sessionEnded(reason)
      },
      onClosed: ({ code, gate, roomKey }) =>
        host.refused?.({ code, gate, fileKey: roomKey === undefined ? null : this.copyOf(roomKey) }),
      onBack: () => {
        this.serviceHeard()
        host.serviceBack?.()
      },
    })
    this.#schemas = new Schemas(this.client)
    this.#clientId = host.randomText(CLIENT_LETTERS)
  }

  get signedIn(): boolean {
    return this.client.session !== null
  }

  /** Null signs out: the links stay, their connections end. */
  async setSession(session: CloudSession | null): Promise<{ signedIn: boolean }> {
    const old = this.client.session
    if (old?.server === session?.server && old?.token === session?.token) return { signedIn: this.signedIn }
    this.#leave()
    this.client.use(session)
    if (!session) return { signedIn: false }
    this.userId = session.userId ?? null
    this.isGuest = session.isGuest === true
    const isCurrent = () => this.client.session === session
    const loading = this.#load()
    const introduced = this.#introduce(isCurrent, loading)
    this.introduced = introduced.then(
      () => {},
      () => {},
    )
    const [state, isMember] = await Promise.all([loading, introduced])
    if (!isCurrent() || !isMember) return { signedIn: this.signedIn }
    const fileKeys = Object.keys(state.links)
    // an interrupted upload goes on by itself
    const wanted = new Set([
      ...(await this.host.wanted(fileKeys)),
      ...fileKeys.filter((fileKey) => state.links[fileKey]!.pendingUpload),
    ])
    for (const fileKey of wanted) if (isCurrent()) this.join(fileKey)
    return { signedIn: this.signedIn }
  }

  /** Tells the service of this computer, and learns who is signed in. False for a guest, who has no files here. */
  async #introduce(isCurrent: () => boolean, loading: Promise<CloudState>): Promise<boolean> {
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

  #leave(): void {
    for (const link of this.#live.values()) link.stop()
    const left = [...this.#live.keys(), ...this.#closed.keys()]
    this.#live.clear()
    this.#closed.clear()
    this.#requests.clear()
    this.#sendingImages.clear()
    this.#policies.clear()
    this.#ice.clear()
    this.#cancelRetry?.()
    this.#cancelRetry = null
    this.userId = null
    this.isGuest = false
    for (const fileKey of left) this.tell(fileKey)
  }

  #load(): Promise<CloudState> {
    this.#state ??= this.#read().catch((error) => {
      // a disk that couldn't be read may be back later
      this.#state = null
      throw error
    })
    return this.#state
  }

  async #read(): Promise<CloudState> {
    const { host } = this
    const saved = ((await host.load()) ?? {}) as Partial<Record<keyof CloudState, unknown>>
    const links = Object.entries(saved.links ?? {}).flatMap(([fileKey, value]) => {
      const record = readLinkRecord(value, () => host.randomText(24))
      return record ? [[fileKey, record] as const] : []
    })
    this.#links = Object.fromEntries(links)
    const { place = '' } = host
    const isHere = (saved.place ?? '') === place
    // a copy of the folder is another installation with copies of its own, and so is one out of a backup
    if (!isHere) for (const { 1: record } of links) record.copy = host.randomText(24)
    const known =
      isHere && typeof saved.installationId === 'string' && saved.installationId.length >= LEAST_ID
    const installationId = known ? (saved.installationId as string) : `i_${place || host.randomText(24)}`
    const state = { installationId, links: this.#links, ...(place && { place }) }
    if (!known)
      // files open on a full disk too
      await host.save(state).catch((error) => host.log('warn', "the cloud's state wasn't saved", error))
    return state
  }

  /** A new key in the cloud for a file of this computer. */
  newRoomKey(fileKey: string): string {
    return newRoomKey(fileKey, (bytes) => crypto.getRandomValues(bytes))
  }

  /** Saves what others changed in a record. */
  keep(): Promise<void> {
    return this.#save()
  }

  async #save(): Promise<void> {
    this.#cancelSave?.()
    this.#cancelSave = null
    await this.host.save(await this.#load())
  }

  /** The same, once more of it came together. */
  keepSoon(): void {
    this.#cancelSave ??= this.host.time.after(SAVE_DELAY, () => {
      this.#save().catch((error) => this.host.log('error', "the cloud's state wasn't saved", error))
    })
  }

  /** Ends all connections, with everything saved. */
  async close(): Promise<void> {
    this.#leave()
    this.client.use(null)
    if (this.#cancelSave) await this.#save()
  }

  record(fileKey: string): LinkRecord | null {
    return this.#links[fileKey] ?? null
  }

  /** Of a browser's pages only the one that has a file open knows its record as it is. */
  mayChange(fileKey: string): boolean {
    return this.host.isMine?.(fileKey) !== false
  }

  /** All files that are copies of a room's, by their keys here. */
  async records(): Promise<[fileKey: string, record: LinkRecord][]> {
    return Object.entries((await this.#load()).links)
  }

  /** The rooms of files that still wait for an image. */
  async waitingFor(sha1: string): Promise<string[]> {
    const { links } = await this.#load()
    // other pages of this browser open files, too
    const saved = this.host.isMine ? ((await this.host.load()) as CloudState | null)?.links : null
    const records = [...Object.values(links), ...Object.values(saved ?? {})]
    const waiting = records.filter((record) => record.images?.includes(sha1) && this.isOwn(record))
    return [...new Set(waiting.map(({ key }) => key))]
  }

  /**
   * A file's journal ends before what its record speaks of: it was damaged, or a backup was made while somebody worked. The
   * room has all that is left of it, but not what comes next under the same numbers.
   */
  noteShort(fileKey: string, lastSeq: number): void {
    const record = this.record(fileKey)
    if (record) Object.assign(record, { acked: lastSeq, isShort: true })
    this.keepSoon()
  }

  /** Whether a file has work that its room lacks. */
  async hasUnsent(fileKey: string): Promise<boolean> {
    const record = this.record(fileKey)
    if (!record) return false
    return record.pendingUpload === true || this.host.file(fileKey).hasOwn(record.acked)
  }

  /**
   * The same with pictures that wait behind their changes: nobody else may have either. `withPast`: also those that only
   * older versions show.
   */
  async holdsWork(fileKey: string, withPast = false): Promise<boolean> {
    if (await this.hasUnsent(fileKey)) return true
    const owed = this.record(fileKey)?.owed
    return owed !== undefined && (await this.host.file(fileKey).hasImage?.(owed, !withPast)) === true
  }

  /** Whether a link is the signed-in person's, or nobody's yet. Somebody else's copy has their rights and their work. */
  isOwn({ uid }: Pick<LinkRecord, 'uid'>): boolean {
    if (uid === undefined) return true
    // the service may still have to say who logged in
    return this.userId === null ? !this.signedIn : uid === this.userId
  }

  /** The signed-in person's local copy of a room's file. */
  copyOf(roomKey: string): string | null {
    const copies = Object.entries(this.#links).filter(
      ([, record]) => record.key === roomKey && this.isOwn(record),
    )
    // without a session several people's count as own
    const found = copies.find(([, { uid = null }]) => this.host.isHere?.(uid)) ?? copies[0]
    return found?.[0] ?? null
  }

  /** Another page of this browser may have linked a file, or gone on with its upload. */
  async reread(fileKey: string): Promise<void> {
    await this.#load()
    const own = this.#links[fileKey]
    if (own && !own.pendingUpload) return
    const saved = ((await this.host.load()) as CloudState | null)?.links?.[fileKey]
    const record = saved && readLinkRecord(saved, () => this.host.randomText(24))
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

  /** Another page of this browser saved a file's link: what its room says of the person counts here, too. */
  hearElsewhere(fileKey: string, saved: unknown): void {
    if (this.mayChange(fileKey)) return
    const before = JSON.stringify(this.state(fileKey))
    this.#elsewhere.set(
      fileKey,
      readLinkRecord(saved, () => ''),
    )
    if (JSON.stringify(this.state(fileKey)) !== before) this.tell(fileKey)
  }

  /** A file's link by the last word of its room, whoever of a browser's pages heard that. */
  #heard(fileKey: string): LinkRecord | null {
    const elsewhere = this.mayChange(fileKey) ? undefined : this.#elsewhere.get(fileKey)
    return elsewhere === undefined ? this.record(fileKey) : elsewhere
  }

  /** Another page of this browser kept the file in step until now: this one goes on from where that one came. */
  async takeOver(fileKey: string): Promise<void> {
    await this.#load()
    const saved = ((await this.host.load()) as CloudState | null)?.links?.[fileKey]
    const record = saved && readLinkRecord(saved, () => this.host.randomText(24))
    if (record && !this.#live.has(fileKey)) this.#links[fileKey] = record
    this.join(fileKey)
  }

  /** Another page of this browser goes on with the file, from what is saved. */
  async leaveToOthers(fileKey: string): Promise<void> {
    this.part(fileKey)
    await this.#save()
  }

  /** From now on a file is a copy of a shared one; one that it `replaces` is none any more. */
  async link(fileKey: string, record: Omit<LinkRecord, 'copy' | 'texts'>, replaces?: string): Promise<void> {
    await this.#load()
    this.#leaveRoom(fileKey)
    const before = this.#links[replaces ?? fileKey]
    // nobody else may have the pictures that the room still lacks
    const owed = before?.key === record.key ? before.owed : undefined
    this.#links[fileKey] = {
      ...record,
      unsharedUntil: record.acked,
      copy: this.host.randomText(24),
      texts: {},
      ...(owed && { owed }),
    }
    if (replaces !== undefined) {
      this.#leaveRoom(replaces)
      delete this.#links[replaces]
    }
    await this.#save()
    if (replaces !== undefined) this.tell(replaces)
    // whoever uploads its content joins it afterwards
    if (record.pendingUpload) return
    // the file's document has just come from its room
    this.#inStepOnce.add(fileKey)
    this.join(fileKey)
  }

  /** Whether a file has had all changes of its room at some time since the program started. */
  wasInStep(fileKey: string): boolean {
    return this.#inStepOnce.has(fileKey)
  }

  /** The file stays as a local one. */
  async unlink(fileKey: string): Promise<void> {
    await this.#load()
    this.#leaveRoom(fileKey)
    delete this.#links[fileKey]
    await this.#save()
    this.tell(fileKey)
  }

  /**
   * The file is gone, or closed to its person for good. Work of theirs that never arrived goes on as a draft of theirs, and
   * so does what they could have copied; everything else closes. Who has it open makes no difference. `closed` is null where
   * the link's password opens it again.
   */
  async lose(fileKey: string, closed: Block | null = { code: 'unshared' }): Promise<void> {
    const record = this.record(fileKey)
    if (!record) return
    const before = this.#losing.get(fileKey)
    const losing = (async () => {
      await before?.catch(() => {})
      // it may have a room of its own by now
      if (this.record(fileKey)?.key === record.key) await this.#lose(fileKey, closed)
    })()
    this.#losing.set(fileKey, losing)
    try {
      await losing
    } finally {
      if (this.#losing.get(fileKey) === losing) this.#losing.delete(fileKey)
    }
  }

  async #lose(fileKey: string, closed: Block | null): Promise<void> {
    const record = this.record(fileKey)!
    const holdsWork = () => this.holdsWork(fileKey).catch(() => true)
    // what others let nobody copy; one's own file stays, whatever it says of viewers
    const isKeptByOthers =
      record.role !== 'owner' && (record.viewersCanCopy === false || isKept(this.state(fileKey)))
    const closes = isKeptByOthers || this.host.closesWithAccess?.(fileKey) === true
    // whoever says more of a file than that nobody shares it knows it
    const mayBeUnknown = closed?.code === 'unshared' && !isKeptByOthers && !this.isGuest
    const isOnlyHere = async () => mayBeUnknown && (await this.#isUnknown(record.key))
    if (closes && !(await holdsWork()) && !(await isOnlyHere())) {
      if (closed) this.block(fileKey, closed)
      else this.lock(fileKey)
      // its page goes on until it hears of that
      if (!(await holdsWork())) return
    }
    const leave = () => this.unlink(fileKey)
    await (this.host.keep?.(fileKey, record, leave) ?? leave())
  }

  /** A service that was restored from a backup lacks what was made since: nobody has that but those with a copy. */
  #isUnknown(key: string): Promise<boolean> {
    return this.client.call('GET /files/:key', { params: { key } }).then(
      () => false,
      (error) => isStoreError(error) && (error.detail as { unknown?: unknown } | undefined)?.unknown === true,
    )
  }

  /** Whether its person's access to a copy ended for good. */
  isLost(fileKey: string): boolean {
    const record = this.record(fileKey)
    if (record?.locked && record.invited) return true
    return IS_OVER.has((this.#closed.get(fileKey) ?? record?.closed)?.code)
  }

  #leaveRoom(fileKey: string): void {
    this.#live.get(fileKey)?.stop()
    this.#live.delete(fileKey)
    this.#leaving.delete(fileKey)
    this.#closed.delete(fileKey)
    this.#policies.delete(fileKey)
    this.#ice.delete(fileKey)
  }

  /** The link has another password: the file waits for it. */
  lock(fileKey: string): void {
    this.#close(fileKey, null)
    this.#note(fileKey, { locked: true })
  }

  unlock(fileKey: string): void {
    // the page that keeps it in step hears of the password, too
    if (!this.mayChange(fileKey)) return
    this.#closed.delete(fileKey)
    this.rejoin(fileKey)
    this.#note(fileKey, { locked: undefined })
  }

  #close(fileKey: string, closed: Block | null): void {
    this.#leaveRoom(fileKey)
    this.#closed.set(fileKey, closed)
    this.#retryLater()
  }

  #retryLater(): void {
    this.#cancelRetry ??= this.host.time.after(CLOSED_RETRY, () => {
      this.#cancelRetry = null
      this.retryClosed()
    })
  }

  /** What the service said of a file stays true until it says otherwise, also after a start without a connection. */
  #note(fileKey: string, said: Pick<LinkRecord, 'closed' | 'locked'>): void {
    const record = this.record(fileKey)
    if (record) Object.assign(record, said)
    this.keepSoon()
    this.tell(fileKey)
  }

  noteTrashed(fileKey: string, said: { trashed: boolean; mainTrashed: boolean }): void {
    const record = this.record(fileKey)
    const changed = (['trashed', 'mainTrashed'] as const).filter(
      (which) => said[which] !== (record?.[which] === true),
    )
    if (!record || changed.length === 0) return
    for (const which of changed)
      if (said[which]) record[which] = true
      else delete record[which]
    this.keepSoon()
    this.tell(fileKey)
  }

  /** The service keeps a file from its person, for now or for good. */
  async refuse(fileKey: string, closed: Block): Promise<void> {
    if (IS_OVER.has(closed.code)) await this.lose(fileKey, closed)
    else this.block(fileKey, closed)
  }

  /** An organisation's rules refuse the file for now, or nobody shares it with this person any more. */
  block(fileKey: string, closed: Block): void {
    this.#close(fileKey, closed)
    // that is said of where somebody sits: elsewhere, or once they are logged out, their own files open again
    if (closed.code === 'network_restricted') this.tell(fileKey)
    else this.#note(fileKey, { closed })
  }

  /** Connects a file with its room, unless it is or can't be. */
  join(fileKey: string): void {
    const record = this.record(fileKey)
    if (this.#live.get(fileKey)?.refused) this.part(fileKey)
    if (!record || !this.signedIn || this.#live.has(fileKey) || this.#closed.has(fileKey)) return
    // work of one account must not reach the room as another's
    if (!this.isOwn(record) || !this.mayChange(fileKey)) return
    // from here on this page hears it itself
    this.#elsewhere.delete(fileKey)
    const { host } = this
    const link: RoomLink = new RoomLink({
      ...host.file(fileKey),
      record,
      save: async (isUrgent) => (isUrgent ? this.#save() : this.keepSoon()),
      address: () => this.client.roomAddress(record.key),
      connect: host.connect,
      time: host.time,
      gatherMs: GATHER_MS,
      log: host.log,
      client: this.#clientId,
      schema: async () => (this.isGuest ? undefined : this.#schemas.own()),
      schemaLost: () => this.#schemas.forgetOwn(),
      reader: (sha1) => this.#schemas.reader(sha1),
      changed: (isPresence) => {
        if (this.#live.get(fileKey) !== link) return
        if (link.connection === 'live') this.#inStepOnce.add(fileKey)
        this.tell(fileKey, isPresence)
      },
      hear: (message) => this.#hear(fileKey, message),
      ended: (end) => void this.#ended(fileKey, end).catch((error) => host.log('error', 'a link', error)),
    })
    this.#live.set(fileKey, link)
    link.start()
  }

  /** Leaves a file's room; the file stays linked. */
  part(fileKey: string): void {
    this.#live.get(fileKey)?.stop()
    this.#live.delete(fileKey)
    this.tell(fileKey)
  }

  /** Connects at once instead of waiting for the next try. */
  rejoin(fileKey: string): void {
    this.#live.get(fileKey)?.stop()
    this.#live.delete(fileKey)
    this.join(fileKey)
  }

  /** Where one line gets through, the others needn't wait for their next try. */
  serviceHeard(): void {
    for (const link of this.#live.values()) link.hurry()
  }

  /** The network is back: no file waits for its next try. */
  hurry(): void {
    for (const [fileKey, link] of [...this.#live]) {
      if (link.connection === 'live') continue
      // its first content is on its way, or was refused: it would only be sent once more
      if (this.record(fileKey)?.pendingUpload) link.hurry()
      else this.rejoin(fileKey)
    }
  }

  /** The network is another one: what looks connected isn't. */
  renew(): void {
    this.client.renew()
    const live = [...this.#live.values()].filter(({ connection }) => connection === 'live')
    this.hurry()
    for (const link of live) link.rehello()
  }

  /** What changes of this build are written under, by its name at the service. */
  schema(): Promise<string> {
    return this.#schemas.own()
  }

  /** What reads changes that were written under another schema. */
  reader(sha1: string): Promise<(message: Uint8Array) => Uint8Array> {
    return this.#schemas.reader(sha1)
  }

  /** A file's link while it is joined: it has to hear of each change of this copy. */
  live(fileKey: string): RoomLink | null {
    return this.#live.get(fileKey) ?? null
  }

  #hear(fileKey: string, message: FromRoom): void {
    const record = this.record(fileKey)
    if (record && (message.t === 'welcome' || message.t === 'label')) {
      const { viewersCanCopy, invited } = message.label
      const isSame = viewersCanCopy === record.viewersCanCopy && invited === record.invited
      Object.assign(record, { viewersCanCopy, invited })
      if (!isSame) this.keepSoon()
    }
    if (message.t === 'welcome') {
      this.#leaving.delete(fileKey)
      this.#ice.set(fileKey, message.ice ?? [])
      // earlier builds named nobody: whoever logs in next mustn't go on with this person's work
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
      this.tell(fileKey)
    }
    this.host.hear(fileKey, message)
  }

  async #ended(fileKey: string, end: LinkEnd): Promise<void> {
    this.#live.delete(fileKey)
    if (end.why === 'read-only') this.#leaving.add(fileKey)
    if (end.why === 'closed') {
      const { code, gate } = end
      await this.refuse(fileKey, { code, gate })
      this.host.refused?.({ code, gate, fileKey })
    } else if (end.why === 'unshared') await this.lose(fileKey)
    else this.tell(fileKey)
    this.host.ended(fileKey, end)
  }

  /** Somebody may have been let in again, or some time went by. The files stay closed until their rooms let them in. */
  retryClosed(isWanted: (fileKey: string) => boolean = () => true): void {
    const wanted = [...this.#closed.keys()].filter(isWanted)
    const later = new Set(wanted.filter((fileKey) => this.isLost(fileKey)).slice(LOST_AT_ONCE))
    for (const fileKey of wanted.filter((fileKey) => !later.has(fileKey))) {
      this.knock(fileKey)
      this.tell(fileKey)
    }
    if (later.size > 0) this.#retryLater()
  }

  /** Connects a file also if it was closed when it last tried. */
  knock(fileKey: string): void {
    this.#closed.delete(fileKey)
    this.join(fileKey)
  }

  /** People who ask to edit a file. */
  noteRequests(fileKey: string, count: number): void {
    if ((this.#requests.get(fileKey) ?? 0) === count) return
    this.#requests.set(fileKey, count)
    this.tell(fileKey)
  }

  noteSendsImages(fileKey: string, sends: boolean): void {
    if (this.#sendingImages.has(fileKey) === sends) return
    if (sends) this.#sendingImages.add(fileKey)
    else this.#sendingImages.delete(fileKey)
    this.tell(fileKey)
  }

  /** By the service's last word: to this person, or but for its prototype. */
  isClosed(fileKey: string): boolean {
    const { closed, locked, prototypeOnly } = this.#heard(fileKey) ?? {}
    return this.#closed.has(fileKey) || Boolean(closed || locked || prototypeOnly)
  }

  /** A file's state is another by now. */
  tell(fileKey: string, isPresence?: true): void {
    this.host.changed(fileKey, this.state(fileKey), isPresence)
  }

  state(fileKey: string): Together {
    const record = this.#heard(fileKey)
    const link = this.live(fileKey)
    // whoever writes on goes on in a copy of their own: no word may get lost until that is one
    const isLeaving = this.#leaving.has(fileKey) || link?.isLeaving === true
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
