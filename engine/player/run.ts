import {
  boundsOf,
  IDENTITY_MATRIX,
  type Matrix,
  multiply,
  scaling,
  translateMatrix,
  translation,
} from '../../src/shared/geometry/matrix.ts'
import { deviceScreenSize } from '../../src/shared/prototype/devices.ts'
import { type PresentationScale, scaleOrder } from '../../src/shared/prototype/screens.ts'
import { layerBox, placeWithin } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import type { GestureView } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Laid, Layer, Vector } from '../layer.ts'
import { shelfOf } from '../variables/shelf.ts'
import { type Area, areaOf } from './area.ts'
import { Clock } from './clock.ts'
import { Fields } from './fields.ts'
import { Glides } from './glides.ts'
import { Keys } from './keys.ts'
import { Media } from './media.ts'
import { Motions, type Seen } from './motions.ts'
import type { Move } from './moves.ts'
import { Passage } from './passage.ts'
import type { Player } from './player.ts'
import { Pointer } from './pointer.ts'
import { prepareDesign } from './prepare.ts'
import { screensOf } from './screens.ts'
import { Shifts } from './scrolls.ts'
import { type Design, type Shown, showOverlays, showScreen } from './shown.ts'
import { designState, newState, type OpenOverlay, type RunState } from './state.ts'
import { type Still, stillOf } from './stills.ts'
import { surveyOf } from './survey.ts'
import { Timeouts } from './timeouts.ts'
import type { PresentEvent } from './types.ts'
import { Writes } from './writes.ts'

/** Screens whose width is at least this multiple of their height count as wide. */
const WIDE = 1.3

/**
 * Number of timers that may fire in one frame. If interactions keep triggering each other, the rest follows in the next
 * frame.
 */
const MOST_AT_ONCE = 100
/** Milliseconds that clickable areas are highlighted after a click elsewhere. */
const HINT_MS = 400

/** A running prototype, from its start to its end. */
export class Run {
  readonly it: EngineInstance
  state: RunState
  /** Events that the web page hasn't fetched yet. */
  events: PresentEvent[] = []
  isOver = false
  #population = -1
  #isEmpty = false
  readonly clock = new Clock()
  readonly writes: Writes
  readonly glides = new Glides(this)
  readonly motions = new Motions(this)
  readonly passage = new Passage(this)
  readonly pointer = new Pointer(this)
  readonly keys = new Keys(this)
  readonly timeouts = new Timeouts(this)
  readonly fields = new Fields(this)
  readonly media = new Media(this)
  /** The temporary instances that are shown instead of main components, by the component's id. */
  readonly guests = new Map<string, string>()
  /** The variable modes applied to each design, as JSON. */
  readonly modesOf = new Map<string, string>()
  /** The size that each design was fitted to, as text. */
  readonly fitted = new Map<string, string>()
  /** The transition that opened each overlay. The overlay closes with the same one. */
  readonly openedBy = new Map<string, Move>()
  /** Time until which clickable areas are highlighted. */
  hintUntil = 0
  #isUnfit = false
  #shown: readonly Shown[] | null = null
  #area: Area | null = null
  readonly #shifts = new Map<Shown, Shifts>()
  #screens: { rev: number; list: readonly DocNode[]; allWide: boolean } | null = null

  constructor(
    readonly player: Player,
    readonly page: DocNode,
    start: string,
    screen: string,
  ) {
    this.it = player.it
    this.writes = new Writes(this.it)
    this.state = newState(start, screen)
  }

  // ---------------------------------------------------------------- time

  tick(now: number) {
    const { clock } = this
    clock.advance(now, this.passage.isMoving || this.glides.busy)
    this.renew()
    this.#refitAfterResize()
    this.glides.tick(clock.time)
    this.passage.tick()
    this.followDocument()
    this.timeouts.follow()
    if (clock.runDue(MOST_AT_ONCE)) this.pointer.refresh()
    if (this.isOver) return
    this.timeouts.follow()
    if (this.passage.isMoving || this.glides.busy || clock.time < this.hintUntil) this.it.redraw()
  }

  /** Milliseconds until the next frame is needed, or null if nothing will change by itself. */
  get nextFrame(): number | null {
    return this.passage.isMoving || this.glides.busy ? 0 : this.clock.wait
  }

  #canvas = ''

  /** Fits the designs again after the canvas has changed its size. */
  #refitAfterResize() {
    const { width, height } = this.it.viewport
    const canvas = `${width} ${height}`
    if (canvas === this.#canvas) return
    const isFirst = !this.#canvas
    this.#canvas = canvas
    if (!isFirst) this.resized()
  }

  // ---------------------------------------------------------------- changes

  /** The page areas of the designs on show. Instances elsewhere on the page needn't be updated with every change. */
  get view(): GestureView {
    const { overlays, screen } = this.state
    const nodes = [screen, ...overlays.map(({ id }) => id)].flatMap((id) => this.designNode(id) ?? [])
    return { page: this.page, boxes: nodes.map(layerBox) }
  }

  /** Prepares the screen and the overlays that are about to be shown. */
  prepare() {
    const { state } = this
    this.renew()
    // first apply changes that were postponed until the designs become visible
    this.it.settle()
    prepareDesign(this, state.screen, true)
    for (const { id } of state.overlays) prepareDesign(this, id, false)
    this.it.settle()
    this.renew()
  }

  /** Fits the designs again after the canvas or the options have changed. */
  resized() {
    this.prepare()
    this.changed()
  }

  /**
   * Replaces deleted designs by the last ones in the history that still exist. If there are none, the canvas stays
   * empty until the deletion is undone or a new screen is drawn.
   */
  followDocument() {
    const { state } = this
    const { population } = this.it.doc
    if (population !== this.#population) this.#resetDeletedVariants()
    this.#population = population
    const lives = (id: string) => this.it.doc.node(id)?.page === this.page
    if (this.#isUnfit) {
      this.#isUnfit = false
      this.prepare()
      this.changed()
    }
    if (!this.#isEmpty && lives(state.screen) && state.overlays.every(({ id }) => lives(id))) return
    state.overlays = state.overlays.filter(({ id }) => lives(id))
    while (!lives(state.screen)) {
      const last = state.history.pop()
      const next = last ?? { screen: state.start, overlays: [] }
      state.screen = next.screen
      state.overlays = next.overlays.filter(({ id }) => lives(id))
      if (last || lives(state.screen)) continue
      const [first] = this.screens
      if (first) state.screen = first.key
      else if (!this.it.doc.node(this.page.key)) return this.player.stop()
      else if (this.#isEmpty) return
      else break
    }
    this.#isEmpty = !lives(state.screen)
    this.passage.finish()
    this.prepare()
    this.changed()
  }

  /**
   * Applies changes by other users. Their positions refer to the designs' original sizes, so designs that were fitted
   * to the canvas first get these back. They are fitted again in the next frame.
   */
  meet<T>(apply: () => T): T {
    if (![...this.fitted.values()].some(Boolean)) return apply()
    this.writes.takeBackWhere(({ what }) => what === 'size')
    this.fitted.clear()
    this.#isUnfit = true
    return apply()
  }

  /** Resets instances whose current variant has been deleted to the variant in the document. */
  #resetDeletedVariants() {
    for (const { states } of Object.values(this.state.designs))
      for (const [id, variant] of Object.entries(states)) {
        if (this.it.doc.node(variant)) continue
        delete states[id]
        this.writes.takeBackWhere(({ what, layer }) => what === 'state' && layer === id)
        this.changed()
      }
  }

  showsAnew(layer: Layer) {
    this.timeouts.showsAnew(layer)
  }

  /** Resets the variants and typed texts of a design. */
  forgetStates(id: string) {
    const own = designState(this.state, id)
    own.states = {}
    own.texts = {}
    this.fields.forget(id)
    this.writes.takeBackWhere(({ what, design }) => design === id && (what === 'state' || what === 'text'))
  }

  /** Copies the scroll positions of frames to those with the same name in another design. */
  matchScrolls(from: string, to: string) {
    const [old, next] = [this.designNode(from), this.designNode(to)]
    if (!old || !next) return
    const { scrolls } = designState(this.state, from)
    const names = new Map(surveyOf(old).scrollers.map((layer) => [layer.get('name'), scrolls[layer.id]]))
    const own = designState(this.state, to).scrolls
    for (const layer of surveyOf(next).scrollers) {
      const at = layer === next ? undefined : names.get(layer.get('name'))
      if (at) own[layer.id] = at
    }
  }

  /** Highlights the clickable areas after a click that hit none of them. */
  hint(hitClickable: boolean) {
    if (hitClickable || !this.player.options.hints) return
    this.hintUntil = this.clock.time + HINT_MS
    this.clock.after(HINT_MS, () => this.it.redraw())
    this.it.redraw()
  }

  /** Records how everything looks before a change, so that the change can be animated. */
  note(): Seen {
    return this.motions.note()
  }

  /** Returns a copy of a layer as it currently looks, or null if it isn't on show. */
  still(layer: Layer): Still | null {
    const shown = this.shownAround(layer)
    return shown && stillOf(layer, this.shiftsOf(shown), this.motions)
  }

  /** Animates everything that has changed since `seen` was recorded. */
  morph(seen: Seen, move: Move) {
    this.renew()
    this.motions.start(seen, move)
  }

  /** Returns to the first screen and reverts all changes of the run. */
  reset() {
    this.passage.finish()
    this.motions.finish()
    this.glides.stop()
    this.#revertAllChanges()
    this.guests.clear()
    this.modesOf.clear()
    this.fitted.clear()
    this.state = newState(this.state.start, this.state.start)
  }

  end() {
    this.isOver = true
    this.passage.finish()
    this.motions.finish()
    this.#revertAllChanges()
  }

  #revertAllChanges() {
    shelfOf(this.it.doc).secrets.clear()
    this.writes.takeBackWhere(() => true)
  }

  /** Discards computed positions after a change. They are computed again when needed. */
  renew() {
    this.#shown = null
    this.#area = null
    this.#shifts.clear()
  }

  /** Discards computed positions and requests a new frame. */
  changed() {
    this.renew()
    this.it.redraw()
  }

  // ---------------------------------------------------------------- screens and scales

  get screens(): readonly DocNode[] {
    return this.#screenList.list
  }

  get #screenList() {
    const { rev } = this.page
    if (this.#screens?.rev === rev) return this.#screens
    const list = screensOf(this.page)
    const allWide = list.length > 0 && list.every(({ size }) => size.x >= WIDE * size.y)
    return (this.#screens = { rev, list, allWide })
  }

  /** The size of the simulated device's screen, or null without a device. */
  get device(): Vector | null {
    return this.player.options.ignoreDevice ? null : deviceScreenSize(this.page.rec.prototypeDevice)
  }

  get allWide(): boolean {
    return this.#screenList.allWide
  }

  get scaleOrder(): readonly PresentationScale[] {
    return scaleOrder({
      device: this.device !== null,
      deviceType: this.page.rec.prototypeDevice?.type ?? 'NONE',
      allWide: this.allWide,
      firstFrameWidth: this.screens[0]?.size.x ?? 0,
    })
  }

  get scale(): PresentationScale {
    // a device is scaled to fit the canvas unless the user has chosen another scale
    return this.player.options.scale ?? (this.device ? 'FIT' : this.scaleOrder[0]!)
  }

  // ---------------------------------------------------------------- designs on show

  /**
   * Returns the node that is shown for a design: for a main component its temporary instance, else the design itself.
   */
  designNode(id: string): DocNode | null {
    return this.it.doc.node(this.guests.get(id)) ?? this.it.doc.node(id)
  }

  /** Returns a design's id in the document. For a temporary instance, that is the id of its main component. */
  idOf({ key }: DocNode): string {
    return [...this.guests].find(([, guest]) => guest === key)?.[0] ?? key
  }

  #design(id: string, overlay: OpenOverlay | null): Design[] {
    const node = this.designNode(id)
    return node ? [{ id, node, overlay, scrolls: designState(this.state, id).scrolls }] : []
  }

  get area(): Area {
    const { viewport } = this.it
    const { options } = this.player
    this.#area ??= areaOf({
      canvas: { x: viewport.width, y: viewport.height },
      screen: this.designNode(this.state.screen)?.size ?? { x: 1, y: 1 },
      device: this.device,
      scale: this.scale,
      responsive: options.responsive,
      ignoreDevice: options.ignoreDevice,
      bars: options.bars,
      around: options.around,
      pushed: this.player.pushed,
    })
    return this.#area
  }

  /** The screen and the overlays above it, from back to front. */
  get shown(): readonly Shown[] {
    if (this.#shown) return this.#shown
    const { area, state } = this
    const { baseScroll, windowTop } = this.player.options
    const base = baseScroll && { x: baseScroll[0], y: baseScroll[1] }
    const screens = this.#design(state.screen, null).map((design) =>
      showScreen(design, area, base, windowTop),
    )
    const overlays = state.overlays.flatMap((overlay) => this.#design(overlay.id, overlay))
    this.#shown = [...screens, ...showOverlays(overlays, area, windowTop)]
    return this.#shown
  }

  /**
   * Returns a layer's size and its transform in the parent, including scrolling. The design itself has no transform,
   * because it can be shown anywhere.
   */
  placed(layer: Layer, shifts: Shifts): Laid {
    const transform =
      layer === shifts.shown.node ? IDENTITY_MATRIX : scrolledTransformOf(layer, shifts, placeWithin(layer))
    return { size: layer.laid.size, transform }
  }

  shiftsOf(shown: Shown): Shifts {
    let shifts = this.#shifts.get(shown)
    if (!shifts) this.#shifts.set(shown, (shifts = new Shifts(shown)))
    return shifts
  }

  /**
   * Returns the matrix from a layer's own coordinates to CSS pixels of the canvas, or null if the layer isn't on show.
   */
  matrixOf(layer: Layer): Matrix | null {
    const shown = this.shownAround(layer)
    if (!shown) return null
    const { x, y, scale, outer } = shown
    const shifts = this.shiftsOf(shown)
    let matrix: Matrix = IDENTITY_MATRIX
    for (let up: Layer | null = layer; up && up !== shown.node; up = up.parent)
      matrix = multiply(scrolledTransformOf(up, shifts), matrix)
    return multiply(
      translation(x - outer.x * scale, y - outer.y * scale),
      multiply(scaling(scale, scale), matrix),
    )
  }

  /** Returns the upper left corner of a layer's bounding box on the canvas, in CSS pixels. */
  cornerOf(layer: Layer): Vector {
    const matrix = this.matrixOf(layer)
    const { x: width, y: height } = layer.laid.size
    return matrix ? boundsOf(matrix, 0, 0, width, height) : { x: 0, y: 0 }
  }

  /** Returns the visible screen or overlay that contains a layer. */
  shownAround(layer: Layer): Shown | null {
    const tops = new Map(this.shown.map((shown) => [shown.node as Layer, shown]))
    for (let up: Layer | null = layer; up; up = up.parent) {
      const found = tops.get(up)
      if (found) return found
    }
    return null
  }
}

function scrolledTransformOf(layer: Layer, shifts: Shifts, own = layer.laid.transform) {
  const by = shifts.of(layer)
  return by ? translateMatrix(own, by.x, by.y) : own
}
