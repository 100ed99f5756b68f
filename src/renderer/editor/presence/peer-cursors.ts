import type { Peer } from '../../../../engine/index.ts'
import type { Point } from '../../../shared/geometry/matrix.ts'
import type { PresencePerson } from './people.ts'

/** Time after which a pointer that doesn't move is hidden, in ms. */
export const CURSOR_IDLE_MS = 30_000
/** In each frame, a pointer moves by this fraction of the remaining distance to its target. */
const GLIDE_SHARE = 0.35
/** Remaining distance at which a moving pointer jumps to its target, in page units. */
const ARRIVAL_DISTANCE = 0.05

const CHAT_SHOWN_MS = 5000
const CHAT_FADE_MS = 3000

/**
 * Returns the opacity of a person's chat: it starts to fade 5 seconds after the last change and is gone 3 seconds
 * later.
 */
export const chatOpacity = (sinceMs: number): number =>
  Math.min(1, Math.max(0, 1 - (sinceMs - CHAT_SHOWN_MS) / CHAT_FADE_MS))

interface TrackedCursor {
  cursor: Point | null
  movedAt: number
  chat: string | undefined
  saidAt: number
  drawn: Point | null
}

/** The user's current page and the person they follow, and whether they want to see pointers and chats. */
export interface CursorOptions {
  page: string
  /** The person whom the user follows, as `who` in `PresencePerson`. Their pointer isn't hidden when it rests. */
  followed: string | null
  showsCursors: boolean
  showsChat: boolean
}

/**
 * Calculates where to draw other people's pointers. Their positions arrive only now and then, so pointers glide towards
 * the latest one.
 */
export class PeerCursors {
  #seen = new Map<string, TrackedCursor>()
  /**
   * When the next frame has to be drawn even if no new data arrives, for example because a pointer is still moving or a
   * chat is fading. In ms since the epoch, or Infinity if nothing changes.
   */
  nextFrameAt = Number.POSITIVE_INFINITY

  /** Stores the latest pointer and chat of each person, and removes people who left. */
  updatePeople(people: readonly PresencePerson[], now: number): void {
    const next = new Map<string, TrackedCursor>()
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

  /** Moves all pointers by one frame, and returns the pointers, selections and chats to draw. */
  advanceCursors(people: readonly PresencePerson[], options: CursorOptions, now: number): Peer[] {
    const peers: Peer[] = []
    const moments: number[] = []
    for (const { id, who, name, color, presence } of people) {
      const seen = this.#seen.get(who)
      if (!seen) continue
      const idle = who !== options.followed && now - seen.movedAt > CURSOR_IDLE_MS
      const here = presence?.page === options.page
      seen.drawn = here && seen.cursor && !idle ? stepTowards(seen.drawn, seen.cursor) : null
      if (seen.drawn !== null && seen.drawn !== seen.cursor) moments.push(now)
      else if (seen.drawn && who !== options.followed) moments.push(seen.movedAt + CURSOR_IDLE_MS + 1)
      if (!presence || !here) continue
      const cursor = options.showsCursors ? seen.drawn : null
      const opacity = cursor && options.showsChat && seen.chat ? chatOpacity(now - seen.saidAt) : 0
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
    this.nextFrameAt = Math.min(...moments)
    return peers
  }
}

function stepTowards(from: Point | null, to: Point): Point {
  if (!from) return to
  const x = from.x + (to.x - from.x) * GLIDE_SHARE
  const y = from.y + (to.y - from.y) * GLIDE_SHARE
  return Math.abs(to.x - x) <= ARRIVAL_DISTANCE && Math.abs(to.y - y) <= ARRIVAL_DISTANCE ? to : { x, y }
}
