import type { Peer } from '../../../../../engine/index.ts'
import { type Box, type Point, unionBoxes } from '../../../../shared/geometry/matrix.ts'

/** The agent that makes a tool call. All sessions of one program count as one agent. */
export interface AgentActor {
  key: string
  name: string
  kind: 'worker' | 'manager' | 'chat' | 'client'
  detail?: string
}

/** An agent that is working in the file. */
export interface AgentPeer extends AgentActor {
  id: string
  color: string
  /** The page with the layers that the agent touched last. */
  page: string | null
  pageName: string | null
  nodes: readonly string[]
  bounds: Box | null
  /** When the agent's last tool call ended, in ms since 1970. */
  lastAt: number
}

export interface AgentPresenceState {
  agents: readonly AgentPeer[]
  /** Key of the agent that the user follows. */
  following: string | null
}

export interface View extends Point {
  zoom: number
}

/** What `AgentPresence` needs from the editor. */
export interface AgentPresenceHost {
  page(): string
  setPage(page: string): void
  pageOf(id: string): string | null
  pageName(page: string): string | null
  bounds(id: string): Box | null
  /** Returns the zoom, and the page position in the centre of the view. */
  view(): View
  centerOn(x: number, y: number, zoom: number): void
  viewport(): { w: number; h: number }
  draw(peers: readonly Peer[]): void
  cursorsOn(): boolean
  /** Stops following a colleague, because the view can follow only one participant. */
  stopFollowingColleague(): void
  /** Whether the user wants to see agents on the canvas. */
  isAgentsShown(): boolean
}

type Handle = unknown
export interface PresenceClock {
  now(): number
  setTimeout(fn: () => void, ms: number): Handle
  clearTimeout(handle: Handle): void
  frame(fn: () => void): Handle
  cancelFrame(handle: Handle): void
}
const realClock: PresenceClock = {
  now: () => Date.now(),
  setTimeout: (fn, ms) => setTimeout(fn, ms),
  clearTimeout: (handle) => clearTimeout(handle as number),
  frame: (fn) => requestAnimationFrame(fn),
  cancelFrame: (handle) => cancelAnimationFrame(handle as number),
}

export const EMPTY_PRESENCE: AgentPresenceState = { agents: [], following: null }

const AGENT_COLORS = ['#8e4ec6', '#0c8ce9', '#14a44d', '#f76b15', '#e5484d', '#0d9488']
/** How many layers of one tool call are outlined at most. */
const MAX_OUTLINED = 50
const FLASH_MS = 1500
const CURSOR_SHOWS_MS = 60_000
const AGENT_IDLE_MS = 5 * 60_000
/** Share of the remaining distance that a cursor moves in one frame. */
const CURSOR_EASING = 0.2
const ARRIVAL_TOLERANCE = 0.05
const FOLLOW_EVERY_MS = 1500
const MOVE_MS = 450
/** Share of the view that the layers of a followed agent may fill. */
const MAX_VIEW_SHARE = 0.7
const MAX_ZOOM = 2
const MIN_ZOOM = 0.002

/** Returns the view that shows all of an agent's layers, in the centre and with some space around them. */
function viewOfLayers({ x, y, width, height }: Box, { w, h }: { w: number; h: number }): View {
  const fits = MAX_VIEW_SHARE * Math.min(w / Math.max(width, 1), h / Math.max(height, 1))
  return { x: x + width / 2, y: y + height / 2, zoom: Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, fits)) }
}

/** Returns a view between `startView` and `endView`. The movement is slow at both ends; `progress` goes from 0 to 1. */
function easeBetweenViews(startView: View, endView: View, progress: number): View {
  const e = progress < 0.5 ? 4 * progress ** 3 : 1 - (2 - 2 * progress) ** 3 / 2
  const between = (from: number, to: number) => from + (to - from) * e
  return {
    x: between(startView.x, endView.x),
    y: between(startView.y, endView.y),
    zoom: Math.exp(between(Math.log(startView.zoom), Math.log(endView.zoom))),
  }
}

const isSameView = (a: View, b: View) =>
  Math.abs(a.zoom - b.zoom) <= 0.01 * Math.max(a.zoom, b.zoom) &&
  Math.abs(a.x - b.x) * a.zoom < 2 &&
  Math.abs(a.y - b.y) * a.zoom < 2

/** The timers and the visible cursor of one agent. */
interface AgentDrawingState {
  leave?: Handle
  idle?: Handle
  redraw?: Handle
  flashUntil: number
  cursor: Point | null
}

/**
 * Keeps track of the agents that are working in a file: their positions, the layers of their latest tool calls, and the
 * agent that the user follows.
 */
export class AgentPresence {
  #state = EMPTY_PRESENCE
  #joins = 0
  #isStarted = false
  #frame: Handle | null = null
  readonly #drawingStates = new Map<string, AgentDrawingState>()
  readonly #listeners = new Set<() => void>()

  // State for following an agent.
  #lastMove = Number.NEGATIVE_INFINITY
  #pendingMove: Handle | null = null
  #viewAnimation: { from: View; to: View; start: number } | null = null
  #expected: View | null = null
  #ownPage: string | null = null
  #isMoving = false

  constructor(
    private readonly host: AgentPresenceHost,
    private readonly clock: PresenceClock = realClock,
  ) {}

  readonly get = (): AgentPresenceState => this.#state
  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  #set(state: Partial<AgentPresenceState>) {
    this.#state = { ...this.#state, ...state }
    for (const listener of [...this.#listeners]) listener()
  }
  #patch(key: string, patch: Partial<AgentPeer>) {
    this.#set({
      agents: this.#state.agents.map((agent) => (agent.key === key ? { ...agent, ...patch } : agent)),
    })
  }
  #find = (key: string) => this.#state.agents.find((agent) => agent.key === key)

  // ---------------------------------------------------------------- joining and leaving

  join(actor: AgentActor): AgentPeer {
    const own = this.#drawingStates.get(actor.key) ?? { flashUntil: 0, cursor: null }
    this.#drawingStates.set(actor.key, own)
    this.clock.clearTimeout(own.leave)
    own.leave = undefined
    this.#restartIdleTimers(actor.key, own)
    const known = this.#find(actor.key)
    if (known) {
      const { name, detail, kind } = actor
      if (known.name !== name || known.detail !== detail || known.kind !== kind)
        this.#patch(actor.key, { name, detail, kind })
      return this.#find(actor.key)!
    }
    const n = this.#joins++
    const peer: AgentPeer = {
      ...actor,
      id: `agent-${n}`,
      color: AGENT_COLORS[n % AGENT_COLORS.length]!,
      page: null,
      pageName: null,
      nodes: [],
      bounds: null,
      lastAt: this.clock.now(),
    }
    this.#set({ agents: [...this.#state.agents, peer] })
    this.#requestFrame()
    return peer
  }

  /** Restarts the timers that remove an agent after a time without tool calls. Its cursor disappears before that. */
  #restartIdleTimers(key: string, own: AgentDrawingState) {
    this.clock.clearTimeout(own.idle)
    this.clock.clearTimeout(own.redraw)
    own.idle = this.clock.setTimeout(() => this.leave(key), AGENT_IDLE_MS)
    own.redraw = this.clock.setTimeout(() => this.#requestFrame(), CURSOR_SHOWS_MS + 50)
  }

  /** Removes an agent from the canvas. A delay lets the user still see the agent's last outline. */
  leave(key: string, delayMs = 0): void {
    const own = this.#drawingStates.get(key)
    if (!own || !this.#find(key)) return
    this.clock.clearTimeout(own.leave)
    if (delayMs > 0) {
      own.leave = this.clock.setTimeout(() => this.leave(key), delayMs)
      return
    }
    this.clock.clearTimeout(own.idle)
    this.clock.clearTimeout(own.redraw)
    this.#drawingStates.delete(key)
    const isFollowed = this.#state.following === key
    if (isFollowed) this.#resetFollowing()
    this.#set({
      agents: this.#state.agents.filter((agent) => agent.key !== key),
      ...(isFollowed && { following: null }),
    })
    this.#requestFrame()
  }

  /**
   * Adds and removes agents to match the programs that are connected to this file. A program is listed even if it
   * hasn't called a tool yet.
   */
  syncClients(clients: readonly { key: string; name: string }[]): void {
    const there = new Set(clients.map(({ key }) => key))
    for (const { key, name } of clients) if (!this.#find(key)) this.join({ key, name, kind: 'client' })
    for (const { key, kind } of this.#state.agents) if (kind === 'client' && !there.has(key)) this.leave(key)
  }

  /**
   * Called when a tool call has ended. `touchedLayerIds` contains the layers that it was about, and is empty if the
   * call failed.
   */
  recordActivity(actor: AgentActor, touchedLayerIds: readonly string[]): void {
    const peer = this.join(actor)
    const { key } = actor
    const lastAt = this.clock.now()
    const places = touchedLayerIds.slice(0, MAX_OUTLINED).map((id) => ({ id, page: this.host.pageOf(id) }))
    const page = places.find((place) => place.page)?.page
    if (!page) {
      // There are no layers to outline. Don't update the state: agents make many such calls, and each update would
      // render the page again.
      peer.lastAt = lastAt
      return
    }
    const nodes = places.flatMap((place) => (place.page === page ? [place.id] : []))
    const boxes = nodes.flatMap((id) => this.host.bounds(id) ?? [])
    const bounds = unionBoxes(boxes.filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y)))
    const before = this.#find(key)
    this.#patch(key, {
      page,
      nodes,
      lastAt,
      pageName: this.host.pageName(page),
      bounds: bounds ?? (before?.page === page ? before.bounds : null),
    })
    this.#drawingStates.get(key)!.flashUntil = lastAt + FLASH_MS
    this.#requestFrame()
    if (this.#state.following === key) this.#scheduleFollowing()
  }

  // ---------------------------------------------------------------- drawing

  start(): void {
    this.#isStarted = true
    this.#requestFrame()
  }

  stop(): void {
    this.#isStarted = false
    if (this.#frame !== null) this.clock.cancelFrame(this.#frame)
    this.#frame = null
    this.#resetFollowing()
    for (const own of this.#drawingStates.values()) {
      for (const timer of [own.leave, own.idle, own.redraw]) this.clock.clearTimeout(timer)
      own.leave = own.idle = own.redraw = undefined
    }
    this.host.draw([])
  }

  /** Draws the agents again if something has changed, for example if the user has hidden them. */
  redraw(): void {
    if (this.#state.agents.length > 0) this.#requestFrame()
  }

  /** Draws the agents in the next frame, and continues as long as something moves. */
  #requestFrame() {
    if (!this.#isStarted || this.#frame !== null) return
    this.#frame = this.clock.frame(() => {
      this.#frame = null
      if (this.#draw(this.clock.now())) this.#requestFrame()
    })
  }

  #draw(now: number): boolean {
    let moves = this.#stepViewAnimation(now)
    const page = this.host.page()
    const cursors = this.host.cursorsOn()
    const peers: Peer[] = []
    for (const agent of this.#state.agents) {
      const own = this.#drawingStates.get(agent.key)
      if (!own) continue
      if (agent.page !== page || !this.host.isAgentsShown()) {
        own.cursor = null
        continue
      }
      const isFlashing = now < own.flashUntil
      const target = agent.bounds && now - agent.lastAt < CURSOR_SHOWS_MS ? agent.bounds : null
      own.cursor = target && easeTowards(own.cursor, target)
      if (isFlashing || (target && own.cursor && !isSamePoint(own.cursor, target))) moves = true
      if (!own.cursor && !isFlashing) continue
      const { id, name, color, nodes } = agent
      peers.push({
        id,
        name,
        color,
        chat: null,
        cursor: cursors ? own.cursor : null,
        selection: isFlashing ? [...nodes] : [],
      })
    }
    this.host.draw(peers)
    return moves
  }

  // ---------------------------------------------------------------- following

  follow(key: string): void {
    if (!this.#find(key)) return
    this.#resetFollowing()
    this.host.stopFollowingColleague()
    this.#set({ following: key })
    this.#scheduleFollowing()
  }

  stopFollowing(): void {
    if (this.#state.following === null) return
    this.#resetFollowing()
    this.#set({ following: null })
  }

  /** Called when the view has changed. Stops following an agent if the user has moved the view. */
  stopFollowingIfViewMoved(): void {
    if (this.#state.following === null || this.#isMoving) return
    if (this.#expected && isSameView(this.host.view(), this.#expected)) return
    this.stopFollowing()
  }

  stopFollowingIfPageChanged(): void {
    if (this.#state.following === null || this.#isMoving || this.host.page() === this.#ownPage) return
    this.stopFollowing()
  }

  #resetFollowing() {
    this.clock.clearTimeout(this.#pendingMove)
    this.#lastMove = Number.NEGATIVE_INFINITY
    this.#pendingMove = null
    this.#viewAnimation = null
    this.#expected = null
    this.#ownPage = null
  }

  #scheduleFollowing() {
    if (this.#pendingMove !== null) return
    const wait = this.#lastMove + FOLLOW_EVERY_MS - this.clock.now()
    if (!(wait > 0)) return this.#showFollowedAgent()
    this.#pendingMove = this.clock.setTimeout(() => {
      this.#pendingMove = null
      this.#showFollowedAgent()
    }, wait)
  }

  #showFollowedAgent() {
    const agent = this.#find(this.#state.following ?? '')
    if (!agent?.page || !agent.bounds) return
    const now = this.clock.now()
    this.#lastMove = now
    const to = viewOfLayers(agent.bounds, this.host.viewport())
    const isHere = agent.page === this.host.page()
    this.#ownPage = agent.page
    if (isHere) {
      this.#expected = this.host.view()
      this.#viewAnimation = { from: this.#expected, to, start: now }
      this.#requestFrame()
      return
    }
    this.#viewAnimation = null
    this.#move(() => {
      this.host.setPage(agent.page!)
      this.host.centerOn(to.x, to.y, to.zoom)
    })
  }

  /**
   * Moves the view or changes the page for the user. While this runs, `stopFollowingIfViewMoved` and
   * `stopFollowingIfPageChanged` do nothing, because the user didn't cause the change.
   */
  #move(go: () => void) {
    this.#isMoving = true
    try {
      go()
    } finally {
      this.#isMoving = false
    }
    this.#expected = this.host.view()
  }

  #stepViewAnimation(now: number): boolean {
    const glide = this.#viewAnimation
    if (!glide) return false
    const p = Math.min(1, Math.max(0, (now - glide.start) / MOVE_MS))
    const { x, y, zoom } = easeBetweenViews(glide.from, glide.to, p)
    this.#move(() => this.host.centerOn(x, y, zoom))
    if (p === 1) this.#viewAnimation = null
    return p < 1
  }
}

const isSamePoint = (a: Point, b: Point) => a.x === b.x && a.y === b.y

function easeTowards(from: Point | null, { x, y }: Point): Point {
  if (!from) return { x, y }
  const next = { x: from.x + (x - from.x) * CURSOR_EASING, y: from.y + (y - from.y) * CURSOR_EASING }
  return Math.abs(x - next.x) < ARRIVAL_TOLERANCE && Math.abs(y - next.y) < ARRIVAL_TOLERANCE
    ? { x, y }
    : next
}
