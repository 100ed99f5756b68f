/** Lets a scrub run past the window's edges: the pointer is locked and a drawn cursor wraps around. */

/** The drawn cursor's hot spot in px. */
const HOT = 12

const CURSOR_SVG = `<svg width="24" height="24" viewBox="0 0 24 24" fill="none" stroke-linecap="round" stroke-linejoin="round">
<g stroke="#fff" stroke-width="4"><path d="M4 12h16M7 9l-3 3 3 3M17 9l3 3-3 3"/></g>
<g stroke="#000" stroke-width="1.5"><path d="M4 12h16M7 9l-3 3 3 3M17 9l3 3-3 3"/></g></svg>`

/** Hands seldom go so many px between two events; a pointer that is put elsewhere does ... */
const JUMP = 120
/** ... and then lies so near the place where it was put, in px. */
const NEAR = 30

interface Way {
  x: number
  y: number
}
const length = ({ x, y }: Way) => Math.hypot(x, y)
const sum = (a: Way, b: Way, sign = 1): Way => ({ x: a.x + sign * b.x, y: a.y + sign * b.y })

const wrap = (at: number, length: number) => ((at % length) + length) % length

export class ScrubLock {
  /** The pointer in page pixels; it runs on beyond the window while the lock holds. */
  x = 0
  y = 0
  /** Both from the window's middle, in px of the screen. */
  private pointer: Way = { x: 0, y: 0 }
  private hand = this.pointer
  /** How far the browser put the pointer away from the hand, in page pixels. */
  private away: Way = { x: 0, y: 0 }
  private cursor: HTMLElement | null = null
  private asked = false
  private wasLocked = false
  private ended = false

  constructor(
    private readonly handle: HTMLElement,
    private readonly className: string,
    /** Escape ends a pointer lock: the scrub is cancelled. */
    private readonly onLost: () => void,
  ) {}

  get locked(): boolean {
    return this.handle.ownerDocument.pointerLockElement === this.handle
  }

  lock(): void {
    const doc = this.handle.ownerDocument
    if (!this.handle.requestPointerLock || doc.pointerLockElement) return
    doc.addEventListener('pointerlockchange', this.onLockChange)
    this.asked = true
    // refused: the scrub goes on with the visible pointer
    Promise.resolve(this.handle.requestPointerLock()).catch(this.stopListening)
  }

  move(event: Pick<PointerEvent, `${'client' | 'screen' | 'movement'}${'X' | 'Y'}`>): void {
    if (!this.locked) {
      const { screenX, screenY, outerWidth, outerHeight } = this.handle.ownerDocument.defaultView ?? window
      const pointer = {
        x: event.screenX - screenX - outerWidth / 2,
        y: event.screenY - screenY - outerHeight / 2,
      }
      const place = { x: event.clientX, y: event.clientY }
      const { x, y } = this.placeOfHand(place, pointer)
      this.away = sum({ x, y }, place, -1)
      this.x = x
      this.y = y
      this.pointer = pointer
      this.hand = sum(pointer, this.away)
      return
    }
    const { x, y } = this.byHand({ x: event.movementX, y: event.movementY })
    this.x += x
    this.y += y
    this.draw()
  }

  /**
   * Before the page hears that it has the lock, the pointer may lie in the window's middle already; a tablet then tells
   * once more where the hand is. Of what a jump can mean, the shortest way of the hand is true.
   */
  private placeOfHand(place: Way, pointer: Way): Way {
    const same = sum(place, this.away)
    if (!this.asked || length(sum(pointer, this.pointer, -1)) < JUMP) return same
    const way = (to: Way) => length(sum(to, this, -1))
    const ways = [same, place]
    // a hand goes from side to side: a pointer well above or below the middle wasn't put there
    if (Math.abs(pointer.y) < NEAR) ways.push(sum(this, pointer))
    return ways.reduce((best, other) => (way(other) < way(best) ? other : best))
  }

  /**
   * What the hand did of a move. Browsers put a locked pointer back into the window's middle when it comes near an edge.
   * A tablet or a remote screen then tells once more where the hand is, and either jump may be counted as a move.
   */
  private byHand(moved: Way): Way {
    if (length(moved) > JUMP) {
      const fromMiddle = sum(moved, this.hand, -1)
      if (length(fromMiddle) < NEAR) {
        this.pointer = this.hand = moved
        return fromMiddle
      }
      const rest = sum(moved, this.pointer)
      if (length(rest) < NEAR) return (this.pointer = { x: 0, y: 0 })
      // on a busy computer the way to the middle and some of the hand's arrive as one
      if (Math.abs(moved.y) > NEAR && Math.abs(rest.y) < NEAR && length(rest) < length(moved) / 2) {
        this.pointer = rest
        this.hand = sum(this.hand, rest)
        return rest
      }
    }
    this.pointer = sum(this.pointer, moved)
    this.hand = sum(this.hand, moved)
    return moved
  }

  end(): void {
    this.ended = true
    if (this.locked) this.handle.ownerDocument.exitPointerLock()
    this.cursor?.remove()
    this.cursor = null
  }

  private readonly onLockChange = () => {
    if (this.ended) {
      // a quick drag is over before its lock is granted: the pointer must not stay locked
      if (this.locked) this.handle.ownerDocument.exitPointerLock()
      else this.stopListening()
    } else if (this.locked) this.wasLocked = true
    else if (this.wasLocked) this.onLost()
  }

  private readonly stopListening = () => {
    this.asked = false
    this.handle.ownerDocument.removeEventListener('pointerlockchange', this.onLockChange)
  }

  private draw(): void {
    const doc = this.handle.ownerDocument
    const win = doc.defaultView ?? window
    if (!this.cursor) {
      this.cursor = doc.createElement('div')
      this.cursor.className = this.className
      this.cursor.setAttribute('data-ds-scrub-cursor', '')
      this.cursor.innerHTML = CURSOR_SVG
      doc.body.append(this.cursor)
    }
    const x = wrap(this.x, win.innerWidth) - HOT
    const y = wrap(this.y, win.innerHeight) - HOT
    this.cursor.style.transform = `translate(${x}px, ${y}px)`
  }
}
