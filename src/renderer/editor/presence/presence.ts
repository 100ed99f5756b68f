import type { Peer } from '../../../../engine/index.ts'
import { hasFileOpen, type RoomPeer, type RoomPolicy, type RoomRole } from '../../../shared/cloud/room.ts'
import { deepEqual } from '../../../shared/document/index.ts'
import type { Point } from '../../../shared/geometry/matrix.ts'
import { Emitter } from '../../../shared/store/emitter.ts'
import type { ReplacementReason } from '../../../shared/store/index.ts'
import { Store } from '../controller/store.ts'
import { AudioCall, type AudioDevices, type AudioState } from './audio-call.ts'
import {
  applyExpiredCountdowns,
  declineFollowOffer,
  type FollowState,
  NOT_FOLLOWING,
  nextDeadline,
  setPresenting,
  startFollowing,
  stopFollowing,
  storePresentRequest,
  updateFollowState,
} from './following.ts'
import { PeerCursors } from './peer-cursors.ts'
import { type PresencePerson, removeOutdatedSessions, toPresencePerson } from './people.ts'
import { compactPresence, limitChatText, type PresenceData, type ViewPoint } from './presence-data.ts'

/** The state of a file's room, which is its live session at the service, as far as presence needs it. */
export interface RoomState {
  shared: boolean
  role: RoomRole | null
  /** Set if the user can only view the file for now, because it has reached its maximum number of editors. */
  limited?: 'editors'
  connection: string
  peers: readonly RoomPeer[]
  /** The user's own session number in the room, or null while there is no connection. */
  me: number | null
  policy: RoomPolicy | null
  /** Servers that relay audio calls between different networks. */
  ice?: RTCIceServer[]
  /** Why an organisation's access rules don't let the user open the file, or null if they do. */
  blocked?: { code: string; gate?: unknown } | null
  /** Number of people who have asked for permission to edit. */
  requests?: number
  /** Whether the file's link has a new password, which the user hasn't entered yet. */
  locked?: boolean
  /** Whether the file is in the trash. */
  trashed?: boolean
  /** For a branch: whether its main file is in the trash. */
  mainTrashed?: boolean
}

export interface RoomEvent {
  state: RoomState
  signal?: { from: number; data: unknown }
  /** Key of a newer local copy of the shared file, which replaces this one. */
  replacedBy?: string
  replacedWhy?: ReplacementReason
}

/** The open file's connection to its room. The store process maintains it. */
export interface RoomConnection {
  fileState(): Promise<RoomState>
  watch(listener: (event: RoomEvent) => void): () => void
  sendPresence(data: PresenceData): Promise<unknown>
  signal(to: number, data: unknown): Promise<unknown>
}

/** The user's own canvas, and which parts of presence they want to see on it. */
export interface PresenceCanvas {
  page(): string
  selection(): readonly string[]
  view(): ViewPoint | null
  show(page: string, view: ViewPoint | null): void
  drawPeople(people: Peer[]): void
  showsCursors(): boolean
  /** Whether the user follows presenters automatically, after a countdown. */
  followsSpotlight(): boolean
}

export interface PresenceState extends Required<Omit<RoomState, 'peers' | 'me' | 'ice' | 'limited'>> {
  limited: boolean
  /**
   * The other people in the file, without their pointers. Pointers change all the time and only the canvas shows them.
   * A person in whom nothing else changed stays the same object.
   */
  peers: readonly PresencePerson[]
  /** The user's own session number, or 0 while there is no connection. */
  me: number
  followers: number
  following: PresencePerson | null
  spotlightSince: number | null
  offer: { person: PresencePerson; switching: boolean; at: number | null } | null
  askedBy: PresencePerson | null
  replaced: { by: string; why: NonNullable<RoomEvent['replacedWhy']> } | null
  audio: AudioState
}

const INITIAL_STATE: Omit<PresenceState, 'audio'> = {
  shared: false,
  role: null,
  limited: false,
  connection: 'offline',
  policy: null,
  blocked: null,
  requests: 0,
  locked: false,
  trashed: false,
  mainTrashed: false,
  peers: [],
  me: 0,
  followers: 0,
  following: null,
  spotlightSince: null,
  offer: null,
  askedBy: null,
  replaced: null,
}

/** Minimum time between two messages about this user, in ms. */
export const SEND_EVERY_MS = 50
/** How long a person whose connection broke is still shown, in ms. Most people reconnect within that time. */
const RECONNECT_GRACE_MS = 5000

/**
 * Tracks which other people have the file open, and where their pointers, selections and views are. Sends them the same
 * information about this user.
 */
export class Presence {
  readonly audio: AudioCall
  readonly #state: Store<PresenceState>
  readonly #cursors = new PeerCursors()
  #room: RoomState | null = null
  #watching: FollowState = NOT_FOLLOWING
  /**
   * All people who are shown as being in the file. `until` is when a disconnected person will be removed, in ms since
   * the epoch. It is Infinity for connected people.
   */
  #kept = new Map<string, { person: PresencePerson; until: number }>()
  #pointer: Point | null = null
  #chat: string | null = null
  #sent = ''
  #sentAt = Number.NEGATIVE_INFINITY
  #sending: ReturnType<typeof setTimeout> | undefined
  #waking: ReturnType<typeof setTimeout> | undefined
  #drawn: readonly Peer[] = []
  #unwatch: (() => void) | null = null

  constructor(
    private readonly room: RoomConnection,
    private readonly screen: PresenceCanvas,
    devices: AudioDevices,
  ) {
    this.audio = new AudioCall(devices, (to, data) => void room.signal(to, data).catch(() => {}))
    this.#state = new Store<PresenceState>({ ...INITIAL_STATE, audio: this.audio.get() })
    this.audio.subscribe(() => {
      this.#state.set({ audio: this.audio.get() })
      this.#connect()
      this.scheduleSend()
    })
  }

  readonly get = (): PresenceState => this.#state.get()
  readonly subscribe = (listener: () => void): (() => void) => this.#state.subscribe(listener)
  /** Emits when other people's pointers or selections may have to be redrawn. */
  readonly needsRedraw = new Emitter<void>()

  start(): void {
    if (this.#unwatch) return
    let heard = false
    const unwatch = this.room.watch(({ state, signal, replacedBy, replacedWhy = 'too-old' }) => {
      heard = true
      if (replacedBy) this.#state.set({ replaced: { by: replacedBy, why: replacedWhy } })
      if (signal) this.#receiveSignal(signal.from, signal.data)
      this.#take(state)
    })
    this.#unwatch = unwatch
    this.room.fileState().then(
      // ignore this response if an event has arrived in the meantime, because the event is newer
      (state) => !heard && this.#unwatch === unwatch && this.#take(state),
      () => {},
    )
  }

  stop(): void {
    this.audio.leave()
    this.#unwatch?.()
    this.#unwatch = null
    clearTimeout(this.#sending)
    clearTimeout(this.#waking)
    this.#sending = undefined
    this.#sent = ''
    this.#room = null
    this.#watching = NOT_FOLLOWING
    this.#kept.clear()
    this.#chat = null
    this.#state.set(INITIAL_STATE)
    this.#drawPeople([])
  }

  // ---------------------------------------------------------------- sending what this user does

  /** Tells the others where this user's pointer is, in page units, or null if it has left the canvas. */
  setPointer(point: Point | null): void {
    this.#pointer = point
    this.scheduleSend()
  }

  /**
   * Call this when the selection, page or view may have changed. All changes within `SEND_EVERY_MS` are sent as one
   * message.
   */
  scheduleSend(): void {
    if (!this.#room?.shared || this.#sending !== undefined) return
    const wait = Math.max(0, this.#sentAt + SEND_EVERY_MS - Date.now())
    this.#sending = setTimeout(() => {
      this.#sending = undefined
      const data = this.#snapshot()
      const text = JSON.stringify(data)
      if (text === this.#sent) return
      this.#sent = text
      this.#sentAt = Date.now()
      this.room.sendPresence(data).catch(() => {})
    }, wait)
  }

  #snapshot(): PresenceData {
    const { following, spotlightSince, audio } = this.get()
    return compactPresence({
      cursor: this.#pointer,
      page: this.screen.page(),
      selection: [...this.screen.selection()],
      view: this.screen.view(),
      ...(spotlightSince !== null && { spotlight: true }),
      ...(following && { observing: following.id }),
      ...(this.#chat !== null && this.chatAllowed && { chat: this.#chat }),
      ...(audio.inCall && { audio: { muted: audio.muted } }),
    })
  }

  get chatAllowed(): boolean {
    return this.#room?.policy?.cursorChat !== false
  }

  /** Sets the text of this user's cursor chat. An empty text opens the chat, null closes it. */
  setChatText(text: string | null): void {
    if (text !== null && !this.chatAllowed) return
    this.#chat = text === null ? null : limitChatText(text)
    this.scheduleSend()
  }

  get audioAllowed(): boolean {
    return this.#room?.policy?.audio !== false
  }

  async joinAudio(): Promise<void> {
    if (this.#room && this.audioAllowed) await this.audio.join()
    // the organisation may have forbidden calls while the browser asked for the microphone
    if (!this.audioAllowed) this.audio.leave()
  }

  /** Connects the user's audio call with all other participants. */
  #connect(): void {
    const { me, peers } = this.get()
    this.audio.updateParticipants(
      me,
      peers.filter(({ presence }) => presence?.audio).map(({ id }) => id),
    )
  }

  // ---------------------------------------------------------------- following

  follow(id: number): void {
    const person = this.get().peers.find((each) => each.id === id)
    if (person) this.#watch(startFollowing(this.#watching, person.who, this.get().peers))
  }

  /** Stops following a person. Called by the button, and when the user clicks or scrolls on the canvas. */
  stopFollowing(): void {
    this.#watch(stopFollowing(this.#watching, this.get().peers))
  }

  declineSpotlight(): void {
    this.#watch(declineFollowOffer(this.#watching))
  }

  setSpotlight(presents: boolean): void {
    this.#watch(setPresenting(this.#watching, presents, Date.now()))
    // another person may already be presenting, and this user can follow them now
    if (!presents) this.#refreshPeople()
  }

  askToPresent(id: number): void {
    this.room.signal(id, { kind: 'ask-spotlight' }).catch(() => {})
  }

  dismissPresentRequest(): void {
    this.#watch({ ...this.#watching, ask: null })
  }

  /** Moves the canvas to the page and view that the followed person sees. */
  showFollowedView(): void {
    const { page, view } = this.get().following?.presence ?? {}
    if (page !== undefined) this.screen.show(page, view ?? null)
  }

  differsFromFollowedZoom(): boolean {
    const theirs = this.get().following?.presence?.view
    const own = this.screen.view()
    return !!theirs && !!own && Math.abs(theirs.zoom - own.zoom) > 0.001
  }

  // ---------------------------------------------------------------- receiving what the others do

  #receiveSignal(from: number, data: unknown): void {
    const kind = (data as { kind?: unknown } | null)?.kind
    if (kind === 'rtc' && (this.audioAllowed || this.get().audio.inCall)) this.audio.handleSignal(from, data)
    const person = this.get().peers.find(({ id }) => id === from)
    if (person && kind === 'ask-spotlight')
      this.#watch(storePresentRequest(this.#watching, person.who, Date.now()))
  }

  #take(room: RoomState): void {
    const old = this.#room
    this.#room = room
    this.audio.servers = room.ice ?? []
    // after a reconnection, send everything again even if it hasn't changed, because the room may have lost it
    if (old?.me !== room.me || old?.connection !== room.connection) this.#sent = ''
    if (!this.chatAllowed) this.#chat = null
    if (!this.audioAllowed) this.audio.leave()
    this.#refreshPeople()
    if (room.shared) this.scheduleSend()
  }

  #refreshPeople(): void {
    if (!this.#room) return
    const now = Date.now()
    const here = removeOutdatedSessions(this.#room.peers).filter(hasFileOpen).map(toPresencePerson)
    const kept = new Map(here.map((person) => [person.who, { person, until: Number.POSITIVE_INFINITY }]))
    for (const [who, { person, until }] of this.#kept) {
      const end = Math.min(until, now + RECONNECT_GRACE_MS)
      if (!kept.has(who) && end > now) kept.set(who, { person, until: end })
    }
    this.#kept = kept
    const people = [...kept.values()].map(({ person }) => person)
    this.#cursors.updatePeople(people, now)
    const peers = this.#withoutPointers(people)
    this.#watch(updateFollowState(this.#watching, peers, now, this.screen.followsSpotlight()), peers)
    this.#connect()
  }

  #withoutPointers(people: readonly PresencePerson[]): readonly PresencePerson[] {
    const before = this.get().peers
    const known = new Map(before.map((person) => [person.who, person]))
    const peers = people.map((person) => {
      const { presence } = person
      return keepOldIfEqual(known.get(person.who), {
        ...person,
        presence: presence && { ...presence, cursor: null },
      })
    })
    return peers.length === before.length && peers.every((person, i) => person === before[i]) ? before : peers
  }

  #watch(watching: FollowState, peers = this.get().peers): void {
    const before = this.get().following
    this.#watching = watching
    const find = (who: string | null | undefined) => peers.find((person) => person.who === who) ?? null
    const offered = find(watching.offer?.who)
    const { shared = false, role = null, connection = 'offline', policy = null, me } = this.#room ?? {}
    const { requests = 0, locked = false, trashed = false, mainTrashed = false } = this.#room ?? {}
    const { blocked = null } = this.#room ?? {}
    this.#state.set({
      shared,
      role,
      limited: this.#room?.limited !== undefined,
      connection,
      peers,
      requests,
      locked,
      trashed,
      mainTrashed,
      me: me ?? 0,
      policy: keepOldIfEqual(this.get().policy, policy),
      blocked: keepOldIfEqual(this.get().blocked, blocked),
      followers: me ? peers.filter(({ presence }) => presence?.observing === me).length : 0,
      following: find(watching.following),
      spotlightSince: watching.spotlightSince,
      offer: watching.offer && offered && { ...watching.offer, person: offered },
      askedBy: find(watching.ask?.who),
    })
    this.#scheduleRefresh()
    this.scheduleSend()
    this.needsRedraw.emit()
    const { following } = this.get()
    if (following && (following.who !== before?.who || hasMovedView(following, before)))
      this.showFollowedView()
  }

  /**
   * Sets a timer for the next change that happens without an event: a countdown ends, or a disconnected person is
   * removed.
   */
  #scheduleRefresh(): void {
    clearTimeout(this.#waking)
    const ends = [...this.#kept.values()].map(({ until }) => until)
    const at = Math.min(nextDeadline(this.#watching) ?? Number.POSITIVE_INFINITY, ...ends)
    if (at === Number.POSITIVE_INFINITY) return
    this.#waking = setTimeout(
      () => {
        this.#watching = applyExpiredCountdowns(this.#watching, this.get().peers, Date.now())
        this.#refreshPeople()
      },
      Math.max(0, at - Date.now()),
    )
  }

  /**
   * Draws one frame of other people's pointers. Returns after how many ms the next frame is needed: at once while a
   * pointer moves, and Infinity if nothing will change by itself.
   */
  drawAndGetNextDelay(): number {
    const scene = {
      page: this.screen.page(),
      followed: this.#watching.following,
      showsCursors: this.screen.showsCursors(),
      showsChat: this.chatAllowed,
    }
    const now = Date.now()
    this.#drawPeople(this.#cursors.advanceCursors(this.get().peers, scene, now))
    return this.#cursors.nextFrameAt - now
  }

  #drawPeople(people: Peer[]): void {
    if (deepEqual(people, this.#drawn)) return
    this.#drawn = people
    this.screen.drawPeople(people)
  }
}

/**
 * Returns the old object if the new one has the same content. Components compare objects by identity, so this avoids
 * rendering them again.
 */
const keepOldIfEqual = <T>(old: T | undefined, next: T): T =>
  old !== undefined && deepEqual(old, next) ? old : next

const hasMovedView = ({ presence: now }: PresencePerson, { presence: then }: PresencePerson) =>
  now?.page !== then?.page || !deepEqual(now?.view, then?.view)
