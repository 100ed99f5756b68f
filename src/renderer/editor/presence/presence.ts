import type { Peer } from '../../../../engine/index.ts'
import { isLooking, type RoomPeer, type RoomPolicy, type RoomRole } from '../../../shared/cloud/room.ts'
import { sameValue } from '../../../shared/document/index.ts'
import type { Point } from '../../../shared/geometry/matrix.ts'
import { Emitter } from '../../../shared/store/emitter.ts'
import type { ReplacedWhy } from '../../../shared/store/index.ts'
import { Store } from '../controller/store.ts'
import { AudioCall, type AudioDevices, type AudioState } from './audio-call.ts'
import { Cursors } from './cursors.ts'
import { cleanChat, type PresenceData, tidyPresence, type ViewPoint } from './data.ts'
import { dedupePeers, type PresencePerson, personOf } from './people.ts'
import {
  asked,
  declineOffer,
  FREE,
  follow,
  nextMoment,
  peopleChanged,
  spotlight,
  stopFollowing,
  timePassed,
  type Watching,
} from './watching.ts'

/** What presence reads of the file's state in the store. */
export interface RoomState {
  shared: boolean
  role: RoomRole | null
  /** Only until one of the file's many editors leaves. */
  limited?: 'editors'
  connection: string
  peers: readonly RoomPeer[]
  /** This session's number in the room. */
  me: number | null
  policy: RoomPolicy | null
  /** What calls to other networks go through. */
  ice?: RTCIceServer[]
  /** Why an organisation's rules keep the file closed. */
  blocked?: { code: string; gate?: unknown } | null
  /** How many people wait to be allowed to edit. */
  requests?: number
  /** The link has a new password, and waits for it. */
  locked?: boolean
  /** Somebody threw the file away. */
  trashed?: boolean
  /** Of a branch: its main file. */
  mainTrashed?: boolean
}

export interface RoomEvent {
  state: RoomState
  signal?: { from: number; data: unknown }
  /** The file that took this one's place. */
  replacedBy?: string
  replacedWhy?: ReplacedWhy
}

/** The store's repository "multiplayer", for the open file. */
export interface RoomLine {
  fileState(): Promise<RoomState>
  watch(listener: (event: RoomEvent) => void): () => void
  presence(data: PresenceData): Promise<unknown>
  signal(to: number, data: unknown): Promise<unknown>
}

/** The canvas that this person looks at, and what they chose for it. */
export interface PresenceScreen {
  page(): string
  selection(): readonly string[]
  view(): ViewPoint | null
  show(page: string, view: ViewPoint | null): void
  draw(people: Peer[]): void
  showsCursors(): boolean
  /** Offers of a spotlight turn into following by themselves. */
  followsSpotlight(): boolean
}

export interface PresenceState extends Required<Omit<RoomState, 'peers' | 'me' | 'ice' | 'limited'>> {
  limited: boolean
  /** Without their pointers, which never rest: the canvas alone shows those. A person in whom nothing changed stays the same object. */
  peers: readonly PresencePerson[]
  /** 0 without a connection. */
  me: number
  followers: number
  following: PresencePerson | null
  spotlightSince: number | null
  offer: { person: PresencePerson; switching: boolean; at: number | null } | null
  askedBy: PresencePerson | null
  replaced: { by: string; why: NonNullable<RoomEvent['replacedWhy']> } | null
  audio: AudioState
}

const ALONE: Omit<PresenceState, 'audio'> = {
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

export const SEND_EVERY_MS = 50
/** So long somebody whose connection broke still counts as there: most come right back. */
const KEEP_MS = 5000

/** Who else is in the file, what they do, and what this person lets them see. */
export class Presence {
  readonly audio: AudioCall
  readonly #state: Store<PresenceState>
  readonly #cursors = new Cursors()
  #room: RoomState | null = null
  #watching: Watching = FREE
  /** Until when people count who were in the room before. */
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
    private readonly room: RoomLine,
    private readonly screen: PresenceScreen,
    devices: AudioDevices,
  ) {
    this.audio = new AudioCall(devices, (to, data) => void room.signal(to, data).catch(() => {}))
    this.#state = new Store<PresenceState>({ ...ALONE, audio: this.audio.get() })
    this.audio.subscribe(() => {
      this.#state.set({ audio: this.audio.get() })
      this.#connect()
      this.changed()
    })
  }

  readonly get = (): PresenceState => this.#state.get()
  readonly subscribe = (listener: () => void): (() => void) => this.#state.subscribe(listener)
  /** Emits when somebody may look different on the canvas. */
  readonly moved = new Emitter<void>()

  start(): void {
    if (this.#unwatch) return
    let heard = false
    const unwatch = this.room.watch(({ state, signal, replacedBy, replacedWhy = 'too-old' }) => {
      heard = true
      if (replacedBy) this.#state.set({ replaced: { by: replacedBy, why: replacedWhy } })
      if (signal) this.#hear(signal.from, signal.data)
      this.#take(state)
    })
    this.#unwatch = unwatch
    this.room.fileState().then(
      // an event that came first is newer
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
    this.#watching = FREE
    this.#kept.clear()
    this.#chat = null
    this.#state.set(ALONE)
    this.#draw([])
  }

  // ---------------------------------------------------------------- what the others see

  /** On the page; null off the canvas. */
  pointAt(point: Point | null): void {
    this.#pointer = point
    this.changed()
  }

  /** The selection, the page or the view may be another one. Everything within one interval goes in one message. */
  changed(): void {
    if (!this.#room?.shared || this.#sending !== undefined) return
    const wait = Math.max(0, this.#sentAt + SEND_EVERY_MS - Date.now())
    this.#sending = setTimeout(() => {
      this.#sending = undefined
      const data = this.#snapshot()
      const text = JSON.stringify(data)
      if (text === this.#sent) return
      this.#sent = text
      this.#sentAt = Date.now()
      this.room.presence(data).catch(() => {})
    }, wait)
  }

  #snapshot(): PresenceData {
    const { following, spotlightSince, audio } = this.get()
    return tidyPresence({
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

  /** Empty for a chat that was just opened; null closes it. */
  setChat(text: string | null): void {
    if (text !== null && !this.chatAllowed) return
    this.#chat = text === null ? null : cleanChat(text)
    this.changed()
  }

  get audioAllowed(): boolean {
    return this.#room?.policy?.audio !== false
  }

  async joinAudio(): Promise<void> {
    if (this.#room && this.audioAllowed) await this.audio.join()
    // the rules may have changed while the browser asked for the microphone
    if (!this.audioAllowed) this.audio.leave()
  }

  /** With everybody who is in the call. */
  #connect(): void {
    const { me, peers } = this.get()
    this.audio.sync(
      me,
      peers.filter(({ presence }) => presence?.audio).map(({ id }) => id),
    )
  }

  // ---------------------------------------------------------------- following

  follow(id: number): void {
    const person = this.get().peers.find((each) => each.id === id)
    if (person) this.#watch(follow(this.#watching, person.who, this.get().peers))
  }

  /** By the button, or by a press or a wheel on the canvas. */
  stopFollowing(): void {
    this.#watch(stopFollowing(this.#watching, this.get().peers))
  }

  declineSpotlight(): void {
    this.#watch(declineOffer(this.#watching))
  }

  spotlight(on: boolean): void {
    this.#watch(spotlight(this.#watching, on, Date.now()))
    // whoever is there already is offered to the next who is free
    if (!on) this.#refresh()
  }

  askToSpotlight(id: number): void {
    this.room.signal(id, { kind: 'ask-spotlight' }).catch(() => {})
  }

  dismissAsk(): void {
    this.#watch({ ...this.#watching, ask: null })
  }

  /** Shows what the followed person sees. */
  followNow(): void {
    const { page, view } = this.get().following?.presence ?? {}
    if (page !== undefined) this.screen.show(page, view ?? null)
  }

  zoomDiffers(): boolean {
    const theirs = this.get().following?.presence?.view
    const own = this.screen.view()
    return !!theirs && !!own && Math.abs(theirs.zoom - own.zoom) > 0.001
  }

  // ---------------------------------------------------------------- what the others do

  #hear(from: number, data: unknown): void {
    const kind = (data as { kind?: unknown } | null)?.kind
    if (kind === 'rtc' && (this.audioAllowed || this.get().audio.inCall)) this.audio.signal(from, data)
    const person = this.get().peers.find(({ id }) => id === from)
    if (person && kind === 'ask-spotlight') this.#watch(asked(this.#watching, person.who, Date.now()))
  }

  #take(room: RoomState): void {
    const old = this.#room
    this.#room = room
    this.audio.servers = room.ice ?? []
    // the room may have lost what was sent before
    if (old?.me !== room.me || old?.connection !== room.connection) this.#sent = ''
    if (!this.chatAllowed) this.#chat = null
    if (!this.audioAllowed) this.audio.leave()
    this.#refresh()
    if (room.shared) this.changed()
  }

  #refresh(): void {
    if (!this.#room) return
    const now = Date.now()
    const here = dedupePeers(this.#room.peers).filter(isLooking).map(personOf)
    const kept = new Map(here.map((person) => [person.who, { person, until: Number.POSITIVE_INFINITY }]))
    for (const [who, { person, until }] of this.#kept) {
      const end = Math.min(until, now + KEEP_MS)
      if (!kept.has(who) && end > now) kept.set(who, { person, until: end })
    }
    this.#kept = kept
    const people = [...kept.values()].map(({ person }) => person)
    this.#cursors.hear(people, now)
    const peers = this.#withoutPointers(people)
    this.#watch(peopleChanged(this.#watching, peers, now, this.screen.followsSpotlight()), peers)
    this.#connect()
  }

  #withoutPointers(people: readonly PresencePerson[]): readonly PresencePerson[] {
    const before = this.get().peers
    const known = new Map(before.map((person) => [person.who, person]))
    const peers = people.map((person) => {
      const { presence } = person
      return asBefore(known.get(person.who), {
        ...person,
        presence: presence && { ...presence, cursor: null },
      })
    })
    return peers.length === before.length && peers.every((person, i) => person === before[i]) ? before : peers
  }

  #watch(watching: Watching, peers = this.get().peers): void {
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
      policy: asBefore(this.get().policy, policy),
      blocked: asBefore(this.get().blocked, blocked),
      followers: me ? peers.filter(({ presence }) => presence?.observing === me).length : 0,
      following: find(watching.following),
      spotlightSince: watching.spotlightSince,
      offer: watching.offer && offered && { ...watching.offer, person: offered },
      askedBy: find(watching.ask?.who),
    })
    this.#wake()
    this.changed()
    this.moved.emit()
    const { following } = this.get()
    if (following && (following.who !== before?.who || looksElsewhere(following, before))) this.followNow()
  }

  /** For the next moment at which something happens by itself. */
  #wake(): void {
    clearTimeout(this.#waking)
    const ends = [...this.#kept.values()].map(({ until }) => until)
    const at = Math.min(nextMoment(this.#watching) ?? Number.POSITIVE_INFINITY, ...ends)
    if (at === Number.POSITIVE_INFINITY) return
    this.#waking = setTimeout(
      () => {
        this.#watching = timePassed(this.#watching, this.get().peers, Date.now())
        this.#refresh()
      },
      Math.max(0, at - Date.now()),
    )
  }

  /** One frame. Answers after how many ms the next one looks different by itself: never in a still room. */
  draw(): number {
    const scene = {
      page: this.screen.page(),
      followed: this.#watching.following,
      showsCursors: this.screen.showsCursors(),
      showsChat: this.chatAllowed,
    }
    const now = Date.now()
    this.#draw(this.#cursors.draw(this.get().peers, scene, now))
    return this.#cursors.due - now
  }

  #draw(people: Peer[]): void {
    if (sameValue(people, this.#drawn)) return
    this.#drawn = people
    this.screen.draw(people)
  }
}

/** The old object where nothing in it changed: screens compare them by identity. */
const asBefore = <T>(old: T | undefined, next: T): T =>
  old !== undefined && sameValue(old, next) ? old : next

const looksElsewhere = ({ presence: now }: PresencePerson, { presence: then }: PresencePerson) =>
  now?.page !== then?.page || !sameValue(now?.view, then?.view)
