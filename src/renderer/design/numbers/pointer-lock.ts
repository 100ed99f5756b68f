/**
 * Lets the user keep dragging to change a number when the pointer reaches the window's edge. The real pointer is
 * locked, and a drawn cursor reappears at the opposite edge.
 */

/** Horizontal and vertical distance from the drawn cursor's top left corner to its centre, in px. */
const CURSOR_CENTER = 12

const CURSOR_SVG = `<svg width="24" height="24" viewBox="0 0 24 24" fill="none" stroke-linecap="round" stroke-linejoin="round">
<g stroke="#fff" stroke-width="4"><path d="M4 12h16M7 9l-3 3 3 3M17 9l3 3-3 3"/></g>
<g stroke="#000" stroke-width="1.5"><path d="M4 12h16M7 9l-3 3 3 3M17 9l3 3-3 3"/></g></svg>`

/**
 * If the pointer moves further than this between two events, in px, the browser may have moved it. Users seldom move it
 * that fast.
 */
const MIN_JUMP = 120
/** A jump counts as caused by the browser if it ends at most this far from the expected position, in px. */
const JUMP_TOLERANCE = 30

interface Vector {
  x: number
  y: number
}
const vectorLength = ({ x, y }: Vector) => Math.hypot(x, y)
const addVectors = (a: Vector, b: Vector, sign = 1): Vector => ({ x: a.x + sign * b.x, y: a.y + sign * b.y })

const wrapAround = (at: number, length: number) => ((at % length) + length) % length

export class ScrubPointerLock {
  /** Horizontal position of the drag in page pixels. While the pointer is locked, it continues beyond the window. */
  x = 0
  /** Vertical position of the drag in page pixels. */
  y = 0
  /** Position of the operating system's pointer relative to the window's centre, in screen pixels. */
  private pointerFromCenter: Vector = { x: 0, y: 0 }
  /**
   * Where the pointer would be if the browser hadn't moved it, relative to the window's centre, in screen pixels. A
   * graphics tablet keeps reporting this position.
   */
  private userFromCenter = this.pointerFromCenter
  /**
   * Vector from the pointer's reported position to the user's actual one, in page pixels. Not zero after the browser
   * has moved the pointer.
   */
  private pointerOffset: Vector = { x: 0, y: 0 }
  private cursor: HTMLElement | null = null
  private isLockRequested = false
  private wasLocked = false
  private isEnded = false

  constructor(
    private readonly handle: HTMLElement,
    private readonly className: string,
    /**
     * Called when the pointer lock ends before the drag does, for example because the user pressed Escape. The drag
     * must then be cancelled.
     */
    private readonly onLost: () => void,
  ) {}

  get locked(): boolean {
    return this.handle.ownerDocument.pointerLockElement === this.handle
  }

  requestLock(): void {
    const doc = this.handle.ownerDocument
    if (!this.handle.requestPointerLock || doc.pointerLockElement) return
    doc.addEventListener('pointerlockchange', this.onLockChange)
    this.isLockRequested = true
    // If the browser refuses the lock, the drag continues with the visible pointer.
    Promise.resolve(this.handle.requestPointerLock()).catch(this.stopListening)
  }

  handlePointerMove(event: Pick<PointerEvent, `${'client' | 'screen' | 'movement'}${'X' | 'Y'}`>): void {
    if (!this.locked) {
      const { screenX, screenY, outerWidth, outerHeight } = this.handle.ownerDocument.defaultView ?? window
      const pointer = {
        x: event.screenX - screenX - outerWidth / 2,
        y: event.screenY - screenY - outerHeight / 2,
      }
      const place = { x: event.clientX, y: event.clientY }
      const { x, y } = this.positionBeforeLock(place, pointer)
      this.pointerOffset = addVectors({ x, y }, place, -1)
      this.x = x
      this.y = y
      this.pointerFromCenter = pointer
      this.userFromCenter = addVectors(pointer, this.pointerOffset)
      return
    }
    const { x, y } = this.movementWhileLocked({ x: event.movementX, y: event.movementY })
    this.x += x
    this.y += y
    this.drawCursor()
  }

  /**
   * Returns the drag's position while the page doesn't know yet whether the pointer is locked. By then, the browser may
   * have moved the pointer to the window's centre, and a graphics tablet may have moved it back. If the pointer has
   * jumped, the position closest to the previous one is used.
   */
  private positionBeforeLock(place: Vector, pointer: Vector): Vector {
    const same = addVectors(place, this.pointerOffset)
    if (!this.isLockRequested || vectorLength(addVectors(pointer, this.pointerFromCenter, -1)) < MIN_JUMP)
      return same
    const way = (to: Vector) => vectorLength(addVectors(to, this, -1))
    const ways = [same, place]
    // Drags are mostly horizontal, so a pointer well above or below the centre wasn't moved there by the browser.
    if (Math.abs(pointer.y) < JUMP_TOLERANCE) ways.push(addVectors(this, pointer))
    return ways.reduce((best, other) => (way(other) < way(best) ? other : best))
  }

  /**
   * Returns how far the user has moved the pointer while it is locked. Two kinds of jumps are left out, because the
   * user didn't cause them:
   * - When a locked pointer nears an edge, browsers move it back to the window's centre.
   * - After that, a graphics tablet or remote desktop reports the real position of the pen or pointer again.
   */
  private movementWhileLocked(moved: Vector): Vector {
    if (vectorLength(moved) > MIN_JUMP) {
      const fromMiddle = addVectors(moved, this.userFromCenter, -1)
      if (vectorLength(fromMiddle) < JUMP_TOLERANCE) {
        this.pointerFromCenter = this.userFromCenter = moved
        return fromMiddle
      }
      const rest = addVectors(moved, this.pointerFromCenter)
      if (vectorLength(rest) < JUMP_TOLERANCE) return (this.pointerFromCenter = { x: 0, y: 0 })
      // On a busy device, the jump to the centre and a part of the user's movement can arrive as one event.
      if (
        Math.abs(moved.y) > JUMP_TOLERANCE &&
        Math.abs(rest.y) < JUMP_TOLERANCE &&
        vectorLength(rest) < vectorLength(moved) / 2
      ) {
        this.pointerFromCenter = rest
        this.userFromCenter = addVectors(this.userFromCenter, rest)
        return rest
      }
    }
    this.pointerFromCenter = addVectors(this.pointerFromCenter, moved)
    this.userFromCenter = addVectors(this.userFromCenter, moved)
    return moved
  }

  end(): void {
    this.isEnded = true
    if (this.locked) this.handle.ownerDocument.exitPointerLock()
    this.cursor?.remove()
    this.cursor = null
  }

  private readonly onLockChange = () => {
    if (this.isEnded) {
      // A quick drag can end before the browser grants the lock. Unlock the pointer then.
      if (this.locked) this.handle.ownerDocument.exitPointerLock()
      else this.stopListening()
    } else if (this.locked) this.wasLocked = true
    else if (this.wasLocked) this.onLost()
  }

  private readonly stopListening = () => {
    this.isLockRequested = false
    this.handle.ownerDocument.removeEventListener('pointerlockchange', this.onLockChange)
  }

  private drawCursor(): void {
    const doc = this.handle.ownerDocument
    const win = doc.defaultView ?? window
    if (!this.cursor) {
      this.cursor = doc.createElement('div')
      this.cursor.className = this.className
      this.cursor.setAttribute('data-ds-scrub-cursor', '')
      this.cursor.innerHTML = CURSOR_SVG
      doc.body.append(this.cursor)
    }
    const x = wrapAround(this.x, win.innerWidth) - CURSOR_CENTER
    const y = wrapAround(this.y, win.innerHeight) - CURSOR_CENTER
    this.cursor.style.transform = `translate(${x}px, ${y}px)`
  }
}
