import type { Peer } from '../../../../engine/index.ts'
import type { Point } from '../../../shared/geometry/matrix.ts'
import type { PresencePerson } from './people.ts'

export const CURSOR_IDLE_MS = 30_000
/** Part of its way that a pointer goes in a frame. */
const EASE = 0.35
const ARRIVED = 0.05

const CHAT_SHOWN_MS = 5000
const CHAT_FADE_MS = 3000

/** What is said fades a while after its last letter. */
export const chatOpacity = (sinceMs: number): number =>
  Math.min(1, Math.max(0, 1 - (sinceMs - CHAT_SHOWN_MS) / CHAT_FADE_MS))

interface Seen {
  cursor: Point | null
  movedAt: number
  chat: string | undefined
  saidAt: number
  drawn: Point | null
}

export interface Scene {
  page: string
  /** Their pointer stays however long it rests. */
  followed: string | null
  showsCursors: boolean
  showsChat: boolean
}

/** Other people's pointers as they are drawn: on their way to where they were last heard of. */
export class Cursors {
  #seen = new Map<string, Seen>()
  /** When the next frame looks different though nobody does anything. */
  due = Number.POSITIVE_INFINITY

  /** Notes what is new about each, and forgets who left. */
  hear(people: readonly PresencePerson[], now: number): void {
    const next = new Map<string, Seen>()
    for (const { who, presence } of people) {
      const old = this.#seen.get(who)
      const cursor = presence?.cursor ?? null
      const chat = presence?.chat
      const moved = cursor?.x !== old?.cursor?.x || cursor?.y !== old?.cursor?.y
      next.set(who, {
        cursor,
        movedAt: old && !moved ? old.movedAt : now,
        chat,
        saidAt: old && old.chat === chat ? old.saidAt : now,
        drawn: old?.drawn ?? null,
      })
    }
    this.#seen = next
  }

  /** One frame. */
  draw(people: readonly PresencePerson[], scene: Scene, now: number): Peer[] {
    const peers: Peer[] = []
    const moments: number[] = []
    for (const { id, who, name, color, presence } of people) {
      const seen = this.#seen.get(who)
      if (!seen) continue
      const idle = who !== scene.followed && now - seen.movedAt > CURSOR_IDLE_MS
      const here = presence?.page === scene.page
      seen.drawn = here && seen.cursor && !idle ? towards(seen.drawn, seen.cursor) : null
      if (seen.drawn !== null && seen.drawn !== seen.cursor) moments.push(now)
      else if (seen.drawn && who !== scene.followed) moments.push(seen.movedAt + CURSOR_IDLE_MS + 1)
      if (!presence || !here) continue
      const cursor = scene.showsCursors ? seen.drawn : null
      const opacity = cursor && scene.showsChat && seen.chat ? chatOpacity(now - seen.saidAt) : 0
      if (opacity > 0) moments.push(Math.max(now, seen.saidAt + CHAT_SHOWN_MS))
      peers.push({
        id: String(id),
        name,
        color,
        cursor,
        selection: presence.selection,
        chat: opacity > 0 ? seen.chat! : null,
        ...(opacity > 0 && opacity < 1 && { chatOpacity: Math.round(opacity * 100) / 100 }),
      })
    }
    this.due = Math.min(...moments)
    return peers
  }
}

function towards(from: Point | null, to: Point): Point {
  if (!from) return to
  const x = from.x + (to.x - from.x) * EASE
  const y = from.y + (to.y - from.y) * EASE
  return Math.abs(to.x - x) <= ARRIVED && Math.abs(to.y - y) <= ARRIVED ? to : { x, y }
}
