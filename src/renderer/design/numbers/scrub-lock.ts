/** Lets the user drag a number past the window's edges: the real pointer is locked, and a drawn cursor wraps around. */

/** Distance from the drawn cursor's top left corner to the point that it marks, in px. */
const HOT = 12

const CURSOR_SVG = `<svg width="24" height="24" viewBox="0 0 24 24" fill="none" stroke-linecap="round" stroke-linejoin="round">
<g stroke="#fff" stroke-width="4"><path d="M4 12h16M7 9l-3 3 3 3M17 9l3 3-3 3"/></g>
<g stroke="#000" stroke-width="1.5"><path d="M4 12h16M7 9l-3 3 3 3M17 9l3 3-3 3"/></g></svg>`

/**
 * Users seldom move the pointer this far between two events, in px. A longer jump means that the browser may have moved
 * it.
 */
const JUMP = 120
/** How close to the expected position a jump must end to count as the browser's, in px. */
const NEAR = 30

interface Way {
  x: number
  y: number
}
const length = ({ x, y }: Way) => Math.hypot(x, y)
const sum = (a: Way, b: Way, sign = 1): Way => ({ x: a.x + sign * b.x, y: a.y + sign * b.y })

const wrap = (at: number, length: number) => ((at % length) + length) % length

export class ScrubLock {
  /** Horizontal position of the drag in page pixels. While the pointer is locked, it continues beyond the window. */
  x = 0
  /** Vertical position of the drag in page pixels. */
  y = 0
  /** The system's pointer, relative to the window's centre, in screen pixels. */
  private pointer: Way = { x: 0, y: 0 }
  /** The user's actual position, which a tablet reports, relative to the window's centre in screen pixels. */
  private hand = this.pointer
  /** How far the browser has moved the pointer away from the user's actual position, in page pixels. */
  private away: Way = { x: 0, y: 0 }
  private cursor: HTMLElement | null = null
  private asked = false
  private wasLocked = false
  private ended = false

  constructor(
    private readonly handle: HTMLElement,
    private readonly className: string,
    /** Called when the pointer lock ends early, which Escape does. The drag is then cancelled. */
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
    // If the browser refuses the lock, the drag continues with the visible pointer.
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
   * Returns the drag's position before the page knows that the lock was granted. The browser may have moved the pointer
   * to the window's centre by then, and a tablet then reports its own position again. Of all possible explanations of a
   * jump, the one with the shortest movement is used.
   */
  private placeOfHand(place: Way, pointer: Way): Way {
    const same = sum(place, this.away)
    if (!this.asked || length(sum(pointer, this.pointer, -1)) < JUMP) return same
    const way = (to: Way) => length(sum(to, this, -1))
    const ways = [same, place]
    // Drags are mostly horizontal, so a pointer well above or below the centre wasn't moved there by the browser.
    if (Math.abs(pointer.y) < NEAR) ways.push(sum(this, pointer))
    return ways.reduce((best, other) => (way(other) < way(best) ? other : best))
  }

  /**
   * Returns how far the user has moved while the pointer is locked. Browsers return a locked pointer to the window's
   * centre when it nears an edge, and a tablet or remote desktop then reports its own position again. Both jumps can
   * arrive as movements, and are left out.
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
      // On a busy device, the jump to the centre and a part of the user's movement can arrive as one event.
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
      // A quick drag can end before its lock is granted. Unlock the pointer then.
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
