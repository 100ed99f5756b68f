/**
 * A simple model of a prototype: screens with coloured boxes, and a viewer who clicks and scrolls. Shares no code with
 * the real player, so that the two can be compared.
 */

/**
 * A part of a screen: a plain box, a scrolling list, a switch that shows the next of its three colours with each click,
 * or a button that changes colour under the pointer.
 */
export interface Part {
  id: string
  /** Id of the screen or list that contains the part. */
  in: string
  kind: 'box' | 'list' | 'switch' | 'button'
  x: number
  y: number
  w: number
  h: number
  scrolls?: ScrollDirection
  /**
   * Stays in place while the screen scrolls, at a fixed distance from its upper left ("start") or lower right corner
   * ("end").
   */
  fixed?: 'start' | 'end'
  /** The property that is bound to a variable. */
  takes?: 'width' | 'visible' | 'color'
}
export type ScrollDirection = 'VERTICAL' | 'HORIZONTAL' | 'BOTH'

export interface Screen {
  id: string
  w: number
  h: number
  scrolls?: ScrollDirection
  overlay?: { place: string; closes: boolean; dims: boolean }
}

export type LinkAction =
  | { does: 'go'; to: string; ms: number; preserves: boolean; resets: boolean; renews: boolean }
  | { does: 'open' | 'swap'; to: string; ms: number; x: number; y: number }
  | { does: 'back' | 'close'; ms: number }
  | { does: 'scroll'; to: string }
  | { does: 'width'; value: number }
  | { does: 'widen'; value: number }
  | { does: 'visible'; value: boolean }
  | { does: 'color'; value: number }
  | { does: 'mode'; second: boolean }
  | { does: 'if'; above: number; then: LinkAction; otherwise: LinkAction }

export interface Link {
  of: string
  on: 'click' | 'key' | 'time'
  deeds: LinkAction[]
}

export interface Prototype {
  screens: Screen[]
  parts: Part[]
  links: Link[]
  device: { w: number; h: number } | null
  zoom: 'ACTUAL' | 'FIT_WIDTH' | 'FIT'
}

/** Values of the variable for the width, in the first and the second variable mode. */
export const WIDTH_BY_MODE = [3, 40]
/** Values of the variable for visibility, by mode. */
export const VISIBLE_BY_MODE = [true, false]
/** Colour numbers of the colour variable, by mode. */
export const TONE_BY_MODE = [250, 251]
/** Delay after which links with the trigger "time" are followed. */
export const DELAY_MS = 1300
export const CANVAS = { w: 400, h: 360 }

/** Positions of overlays, as fractions of the free space around them. */
const OVERLAY_POSITIONS: Record<string, readonly [x: number, y: number]> = {
  CENTER: [0.5, 0.5],
  TOP_LEFT: [0, 0],
  TOP_CENTER: [0.5, 0],
  TOP_RIGHT: [1, 0],
  BOTTOM_LEFT: [0, 1],
  BOTTOM_CENTER: [0.5, 1],
  BOTTOM_RIGHT: [1, 1],
}
export const OVERLAY_POSITION_NAMES = Object.keys(OVERLAY_POSITIONS)

interface Open {
  id: string
  x: number
  y: number
}
interface Scene {
  screen: string
  overlays: Open[]
}
interface Point {
  x: number
  y: number
}
interface View extends Point {
  screen: Screen
  overlay: Open | null
  scale: number
  w: number
  h: number
  scroll: Point
  most: Point
}
/** A visible rectangle of one colour, in pixels of the canvas. `tone` is the number of its colour. */
interface Box extends Point {
  id: string
  tone: number
  w: number
  h: number
}

const clamp = (value: number, most: number) => Math.max(0, Math.min(value, most))
const isIn = (at: Point, { x, y, w, h }: Point & { w: number; h: number }) =>
  at.x >= x && at.y >= y && at.x < x + w && at.y < y + h
const isEqual = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

export class PrototypeModel {
  scene!: Scene
  #history!: Scene[]
  #scrolls!: Map<string, Point>
  #states!: Map<string, number>
  #set!: { width?: number; visible?: boolean; color?: number }
  #mode!: number
  /** For each screen, when its delayed link will be followed. In ms since the start. */
  due!: Map<string, number>
  /** When a delayed link was last followed, and how many were followed so far. */
  #timed = { last: Number.NEGATIVE_INFINITY, count: 0 }
  /**
   * Whether two events happened at nearly the same time. The player may have handled them in the other order, so the
   * comparison stops.
   */
  isUnsure = false
  time = 0
  #pointer: Point | null = null
  #hovered: ReadonlySet<string> = new Set()
  /** Duration of the last transition between screens, in ms. The delays of links begin after the transition. */
  #moves = 0

  constructor(readonly prototype: Prototype) {
    this.#start()
  }

  #start() {
    this.scene = { screen: this.prototype.screens[0]!.id, overlays: [] }
    this.#history = []
    this.#scrolls = new Map()
    this.#states = new Map()
    this.#set = {}
    this.#mode = 0
    this.due = new Map()
    this.#pointer = null
    this.#updateDelayedLinks()
  }

  // ---------------------------------------------------------------- visible screens and parts

  #screen = (id: string) => this.prototype.screens.find((screen) => screen.id === id)
  #partsOf = (id: string) =>
    this.prototype.parts.filter((part) => part.in === id && (part.takes !== 'visible' || this.#visible))
  get #width() {
    return this.#set.width ?? WIDTH_BY_MODE[this.#mode]!
  }
  get #visible() {
    return this.#set.visible ?? VISIBLE_BY_MODE[this.#mode]!
  }
  get #color() {
    return this.#set.color ?? TONE_BY_MODE[this.#mode]!
  }
  #widthOf = (part: Part) => (part.takes === 'width' ? this.#width : part.w)

  /** Returns how far a screen or list can scroll: the distance by which its children extend beyond its edges. */
  #maxScroll(id: string, { w, h, scrolls }: { w: number; h: number; scrolls?: ScrollDirection }): Point {
    const moving = this.#partsOf(id).filter(({ fixed }) => !fixed)
    const over = (ends: number[], length: number) => Math.max(0, ...ends.map((end) => end - length))
    return {
      x:
        scrolls && scrolls !== 'VERTICAL'
          ? over(
              moving.map((part) => part.x + this.#widthOf(part)),
              w,
            )
          : 0,
      y:
        scrolls && scrolls !== 'HORIZONTAL'
          ? over(
              moving.map((part) => part.y + part.h),
              h,
            )
          : 0,
    }
  }

  /** The part of the canvas that shows the prototype: the device's screen, or the whole canvas. */
  get #area() {
    const { w, h } = this.prototype.device ?? CANVAS
    return { x: (CANVAS.w - w) / 2, y: (CANVAS.h - h) / 2, w, h }
  }

  /** The positions and scales of the screen and its overlays, from back to front. */
  get #views(): View[] {
    const { device, zoom } = this.prototype
    const screen = this.#screen(this.scene.screen)!
    const across = Math.min(1, CANVAS.w / screen.w)
    const zooms = { ACTUAL: 1, FIT_WIDTH: across, FIT: Math.min(across, CANVAS.h / screen.h) }
    // On a device, screens are scaled to the device's width.
    const scale = device ? device.w / screen.w : zooms[zoom]
    const area = this.#area
    const room = { w: area.w / scale, h: area.h / scale }
    return [screen, ...this.scene.overlays].map((each, i): View => {
      const overlay = i ? (each as Open) : null
      const onPixel = overlay ? (place: number) => place : Math.round
      const shown = this.#screen(each.id)!
      const [w, h] = [Math.min(shown.w, room.w), Math.min(shown.h, room.h)]
      const free = { x: room.w - w, y: room.h - h }
      const place = overlay ? shown.overlay!.place : 'CENTER'
      const share = OVERLAY_POSITIONS[place] ?? [0.5, 0.5]
      const at =
        place === 'MANUAL'
          ? { x: clamp(overlay!.x, free.x), y: clamp(overlay!.y, free.y) }
          : { x: free.x * share[0], y: free.y * share[1] }
      const over = this.#maxScroll(shown.id, shown)
      const most = { x: shown.w - w + over.x, y: shown.h - h + over.y }
      const scroll = this.#scrolls.get(shown.id) ?? { x: 0, y: 0 }
      return {
        screen: shown,
        overlay,
        scale,
        w,
        h,
        most,
        x: onPixel(area.x + at.x * scale),
        y: onPixel(area.y + at.y * scale),
        scroll: { x: clamp(scroll.x, most.x), y: clamp(scroll.y, most.y) },
      }
    })
  }

  #scrollOf(list: Part): Point {
    const most = this.#maxScroll(list.id, list)
    const { x, y } = this.#scrolls.get(list.id) ?? { x: 0, y: 0 }
    return { x: clamp(x, most.x), y: clamp(y, most.y) }
  }

  /** Returns a part's position relative to the visible area of its screen. */
  #placeOf({ w, h, scroll, screen }: View, { fixed, x, y }: Part): Point {
    if (fixed === 'start') return { x, y }
    if (fixed === 'end') return { x: x + w - screen.w, y: y + h - screen.h }
    return { x: x - scroll.x, y: y - scroll.y }
  }

  /** Returns the visible boxes of a screen or overlay, from front to back. */
  #boxesIn(view: View): Box[] {
    const { screen, scale } = view
    const whole = {
      id: screen.id,
      tone: toneOf(screen.id),
      x: view.x,
      y: view.y,
      w: view.w * scale,
      h: view.h * scale,
    }
    const parts = this.#partsOf(screen.id).reverse()
    return [...parts.flatMap((part) => this.#boxesOf(part, this.#placeOf(view, part), view, whole)), whole]
  }

  #toneOf({ id, kind, takes }: Part): number {
    if (kind === 'switch') return 240 + (this.#states.get(id) ?? 0)
    if (kind === 'button') return this.#hovered.has(id) ? 244 : 243
    return takes === 'color' ? this.#color : toneOf(id)
  }

  /**
   * Returns the boxes of a part and its children, clipped to `around`. `at` is relative to the visible area of the
   * screen.
   */
  #boxesOf(part: Part, at: Point, view: View, around: Box): Box[] {
    const { id, kind } = part
    const [x, y] = [view.x + at.x * view.scale, view.y + at.y * view.scale]
    const left = Math.max(x, around.x)
    const top = Math.max(y, around.y)
    const own = {
      id,
      tone: this.#toneOf(part),
      x: left,
      y: top,
      w: Math.min(x + this.#widthOf(part) * view.scale, around.x + around.w) - left,
      h: Math.min(y + part.h * view.scale, around.y + around.h) - top,
    }
    if (kind !== 'list') return [own]
    const scroll = this.#scrollOf(part)
    const inside = this.#partsOf(id).reverse()
    return [
      ...inside.flatMap((each) =>
        this.#boxesOf(each, { x: at.x + each.x - scroll.x, y: at.y + each.y - scroll.y }, view, own),
      ),
      own,
    ]
  }

  /**
   * Returns a function that gives the colour at a point and the number of dimmed overlay backgrounds above it, or null
   * outside all screens.
   */
  createColorLookup(): (at: Point) => { tone: number; dims: number } | null {
    this.#hovered = new Set(this.#pointer && this.#hitTest(this.#pointer).met.map(({ id }) => id))
    const all = this.#views.reverse().map((view) => ({ view, boxes: this.#boxesIn(view) }))
    return (at) => {
      let dims = 0
      for (const { view, boxes } of all) {
        const met = boxes.find((box) => isIn(at, box))
        if (met) return { tone: met.tone, dims }
        if (view.overlay && view.screen.overlay?.dims) dims++
      }
      return null
    }
  }

  // ---------------------------------------------------------------- the viewer's input

  /** Returns the boxes at a point from front to back, or the overlay that a click outside it would close. */
  #hitTest(at: Point): { met: Box[]; view?: View; closes?: string } {
    for (const view of this.#views.reverse()) {
      const met = this.#boxesIn(view).filter((box) => isIn(at, box))
      if (met.length) return { met, view }
      const { closes, dims } = view.screen.overlay ?? {}
      if (view.overlay && closes) return { met: [], closes: view.screen.id }
      if (view.overlay && dims) return { met: [] }
    }
    return { met: [] }
  }

  move(at: Point) {
    this.#pointer = at
  }

  click(at: Point) {
    this.move(at)
    if (!isIn(at, this.#area)) return
    const { met, closes } = this.#hitTest(at)
    if (closes) {
      this.#close(closes, 0)
      return this.#updateDelayedLinks()
    }
    for (const { id } of met) {
      const part = this.prototype.parts.find((each) => each.id === id)
      if (part?.kind === 'switch') return void this.#states.set(id, ((this.#states.get(id) ?? 0) + 1) % 3)
      if (this.prototype.links.some((link) => link.of === id && link.on === 'click'))
        return this.#follow(id, 'click')
    }
  }

  wheel(at: Point, delta: Point) {
    const { met, view } = this.#hitTest(at)
    if (!view) return
    const [x, y] = [delta.x / view.scale, delta.y / view.scale]
    const goes = (most: Point, now: Point) =>
      clamp(now.x + x, most.x) !== now.x || clamp(now.y + y, most.y) !== now.y
    for (const { id } of met) {
      const list = this.prototype.parts.find((part) => part.id === id)
      const most = list ? this.#maxScroll(id, list) : view.most
      const now = list ? this.#scrollOf(list) : view.scroll
      if (!goes(most, now)) continue
      this.#scrolls.set(id, { x: clamp(now.x + x, most.x), y: clamp(now.y + y, most.y) })
      return
    }
  }

  pressKey(keyName: 'A' | 'R' | 'Escape' | 'Right' | 'Left') {
    const { screens, links, parts } = this.prototype
    if (keyName === 'A') {
      for (const { screen } of this.#views.reverse()) {
        const all = [
          screen.id,
          ...parts.filter((part) => this.#isShownIn(part, screen.id)).map(({ id }) => id),
        ]
        const waiting = all.findLast((id) => links.some((link) => link.of === id && link.on === 'key'))
        if (waiting) return this.#follow(waiting, 'key')
      }
      return
    }
    if (keyName === 'R') return this.#start()
    if (keyName === 'Escape') {
      const top = this.scene.overlays.at(-1)
      if (top) this.#close(top.id, 0)
      return this.#updateDelayedLinks()
    }
    const next =
      screens[screens.findIndex(({ id }) => id === this.scene.screen) + (keyName === 'Right' ? 1 : -1)]
    if (next) this.#go(next.id, 0)
    this.#updateDelayedLinks()
  }

  #isShownIn(part: Part, screen: string): boolean {
    if (part.takes === 'visible' && !this.#visible) return false
    const around = this.prototype.parts.find(({ id }) => id === part.in)
    return around ? this.#isShownIn(around, screen) : part.in === screen
  }

  /** Advances the time and follows the links whose delay has ended. */
  advanceTime(ms: number) {
    const end = this.time + ms
    for (;;) {
      const [next, after] = [...this.due].sort((a, b) => a[1] - b[1])
      if (!next || next[1] > end) break
      if (after && this.#isNear(after[1], next[1])) this.isUnsure = true
      this.time = next[1]
      this.due.set(next[0], Number.POSITIVE_INFINITY)
      this.#timed = { last: this.time, count: this.#timed.count + 1 }
      this.#follow(next[0], 'time')
    }
    this.time = end
    if ([this.#timed.last, ...this.due.values()].some((at) => this.#isNear(at, end))) this.isUnsure = true
  }

  /**
   * Whether two times are too close to tell their order. The player follows a delayed link only with one of the next
   * frames, and these delays add up.
   */
  #isNear = (one: number, other: number) => Math.abs(one - other) < 300 + this.#timed.count * 100

  // ---------------------------------------------------------------- actions of links

  #follow(of: string, on: Link['on']) {
    for (const link of this.prototype.links)
      if (link.of === of && link.on === on) for (const deed of link.deeds) this.#runAction(deed, of)
    this.#updateDelayedLinks()
  }

  #runAction(deed: LinkAction, source: string): void {
    switch (deed.does) {
      case 'go':
        if (!this.#screen(deed.to)) return
        if (deed.resets) this.#resetScrolling(deed.to)
        if (deed.renews) {
          for (const id of [...this.#states.keys()])
            if (this.#screenOf(id) === deed.to) this.#states.delete(id)
          // Resetting a button under the pointer removes its hover colour until the pointer enters it again, which this
          // model doesn't cover.
          if (deed.to === this.scene.screen) this.isUnsure = true
        }
        if (deed.preserves) this.#scrolls.set(deed.to, this.#scrolls.get(this.scene.screen) ?? { x: 0, y: 0 })
        return this.#go(deed.to, deed.ms)
      case 'open':
      case 'swap':
        return this.#open(deed, source)
      case 'back': {
        const last = this.#history.pop()
        if (last) this.#show(last, deed.ms)
        return
      }
      case 'close':
        return this.#close(this.#overlayContaining(source) ?? this.scene.overlays.at(-1)?.id, deed.ms)
      case 'scroll':
        return this.#scrollTo(deed.to)
      case 'width':
        this.#set.width = deed.value
        return
      case 'widen':
        this.#set.width = this.#width + deed.value
        return
      case 'visible':
        this.#set.visible = deed.value
        return
      case 'color':
        this.#set.color = TONE_BY_MODE[deed.value]!
        return
      case 'mode':
        this.#mode = Number(deed.second)
        return
      case 'if':
        return this.#runAction(this.#width > deed.above ? deed.then : deed.otherwise, source)
    }
  }

  #resetScrolling(screen: string) {
    this.#scrolls.delete(screen)
    for (const part of this.prototype.parts)
      if (this.#screenOf(part.id) === screen) this.#scrolls.delete(part.id)
  }

  #screenOf(id: string): string {
    const part = this.prototype.parts.find((each) => each.id === id)
    return part ? this.#screenOf(part.in) : id
  }
  #overlayContaining(source: string) {
    const top = this.#screenOf(source)
    return this.scene.overlays.find(({ id }) => id === top)?.id
  }

  #go(screen: string, ms: number) {
    const scene = { screen, overlays: [] }
    if (isEqual(scene, this.scene)) return
    this.#history.push(this.scene)
    this.#show(scene, ms)
  }

  #open({ does, to, ms, x, y }: Extract<LinkAction, { to: string; x: number }>, source: string) {
    if (!this.#screen(to)) return
    const top = this.#screenOf(source)
    const view = this.#views.find(({ screen }) => screen.id === top)
    // The source may not be visible any more, because an earlier action of the same link has left its screen.
    const corner = view ? this.#cornerOf(source, view) : { x: 0, y: 0 }
    const { scale } = this.#views[0]!
    const area = this.#area
    const overlay = { id: to, x: (corner.x - area.x) / scale + x, y: (corner.y - area.y) / scale + y }
    const { overlays, screen } = this.scene
    const old = does === 'swap' ? (this.#overlayContaining(source) ?? overlays.at(-1)?.id) : undefined
    const others = overlays.filter(({ id }) => id !== to)
    this.#history.push(this.scene)
    this.#show(
      {
        screen,
        overlays:
          old && old !== to ? others.map((each) => (each.id === old ? overlay : each)) : [...others, overlay],
      },
      ms,
    )
  }

  #cornerOf(id: string, view: View): Point {
    const part = this.prototype.parts.find((each) => each.id === id)
    if (!part) return view
    const list = this.prototype.parts.find((each) => each.id === part.in)
    const place = this.#placeOf(view, list ?? part)
    const scroll = list ? this.#scrollOf(list) : null
    const at = scroll ? { x: place.x + part.x - scroll.x, y: place.y + part.y - scroll.y } : place
    return { x: view.x + at.x * view.scale, y: view.y + at.y * view.scale }
  }

  #close(id: string | undefined, ms: number) {
    if (!id) return
    const scene = { ...this.scene, overlays: this.scene.overlays.filter((each) => each.id !== id) }
    // Remove the closed overlay from the history of this screen. Also drop entries that are then equal to the current
    // state, because going back to them would change nothing.
    const here: Scene[] = []
    while (this.#history.at(-1)?.screen === scene.screen) {
      const { screen, overlays } = this.#history.pop()!
      const left = { screen, overlays: overlays.filter((each) => each.id !== id) }
      if (!isEqual(left, here[0])) here.unshift(left)
    }
    const again = here.findLastIndex((each) => isEqual(each, scene))
    this.#history.push(...(again < 0 ? here : here.slice(0, again)))
    this.#show(scene, ms)
  }

  #scrollTo(to: string) {
    const part = this.prototype.parts.find(({ id }) => id === to)
    const view = this.#views.find(({ screen }) => screen.id === this.#screenOf(to))
    if (!part || !view || part.fixed) return
    const list = this.prototype.parts.find(({ id }) => id === part.in)
    let { x, y } = part
    if (list) {
      const most = this.#maxScroll(list.id, list)
      const at = { x: clamp(x, most.x), y: clamp(y, most.y) }
      this.#scrolls.set(list.id, at)
      if (list.fixed) return
      x += list.x - at.x
      y += list.y - at.y
    }
    this.#scrolls.set(view.screen.id, { x: clamp(x, view.most.x), y: clamp(y, view.most.y) })
  }

  #show(scene: Scene, ms: number) {
    this.scene = scene
    this.#moves = ms
  }

  /** Starts the delays of links on newly visible screens and cancels those of hidden ones. */
  #updateDelayedLinks() {
    const shown = [this.scene.screen, ...this.scene.overlays.map(({ id }) => id)]
    for (const id of this.due.keys()) if (!shown.includes(this.#screenOf(id))) this.due.delete(id)
    for (const { of, on } of this.prototype.links)
      if (on === 'time' && shown.includes(of) && !this.due.has(of))
        this.due.set(of, this.time + this.#moves + DELAY_MS)
    this.#moves = 0
  }
}

export const toneOf = (id: string) => {
  const [session, local] = id.split(':').map(Number) as [number, number]
  return (session - 1) * 20 + local
}
