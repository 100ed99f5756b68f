import { boxContains } from '../../src/shared/geometry/matrix.ts'
import { mouseDelayOf } from '../../src/shared/prototype/triggers.ts'
import type { InteractionType, PrototypeInteraction } from '../../src/shared/schema/index.ts'
import { PointerType } from '../engine.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { performActions } from './actions.ts'
import { DragScroll } from './drag-scroll.ts'
import { findPointerTarget, hasTrigger, interactionsOf, type PointerTarget } from './hit-testing.ts'
import { handleClickOutsideOverlay, type UndoCallbacks } from './navigation.ts'
import type { PrototypeRun } from './run.ts'
import type { Timer } from './run-clock.ts'
import { linkActionAt } from './text-links.ts'

/** Milliseconds that a click waits for a second one if the layer also reacts to double clicks. */
const DOUBLE_WAIT_MS = 250
/** Maximum time between the clicks of a double click, in milliseconds. */
const DOUBLE_MS = 500
/** Maximum distance between the clicks of a double click, in CSS pixels. */
const DOUBLE_SLOP = 5

export const CLICKABLE_TRIGGERS: ReadonlySet<InteractionType> = new Set([
  'ON_CLICK',
  'ON_DOUBLE_CLICK',
  'ON_PRESS',
  'DRAG',
  'MOUSE_DOWN',
  'MOUSE_UP',
])

/**
 * An interaction that lasts only while the pointer hovers over a layer or presses it, with functions that revert it.
 */
interface TemporaryInteraction {
  layer: Layer
  undo: NonNullable<UndoCallbacks>
  /** The layer's area on the canvas, if the interaction went to another screen and the layer is no longer visible. */
  region?: Box
}

interface Press {
  at: Vector
  under: PointerTarget
  ids: ReadonlySet<string>
  /** Whether something was dragged or scrolled, so that the release isn't a click. */
  moved: boolean
  held: TemporaryInteraction | null
}

/** Handles pointer events in a running prototype and triggers its interactions. */
export class Pointer {
  at: Vector | null = null
  #over: ReadonlyMap<string, Layer> = new Map()
  readonly #hovers = new Map<string, TemporaryInteraction>()
  #press: Press | null = null
  #click: { id: string; at: Vector; time: number; waiting: Timer | null } | null = null
  readonly drag: DragScroll
  #delays = new Map<string, Timer>()

  constructor(readonly run: PrototypeRun) {
    this.drag = new DragScroll(run)
  }

  handlePointerEvent(type: number, point: Vector) {
    if (type === PointerType.LEAVE || type === PointerType.CANCEL) {
      this.#cancelPress()
      this.at = null
      this.#follow([], true)
      return
    }
    this.at = point
    if (type === PointerType.DOWN) this.#handleDown(point)
    else if (type === PointerType.UP) this.#handleUp(point)
    else this.#move(point)
  }

  /** The layers under the pointer by id, from front to back. */
  get hoveredLayers(): ReadonlyMap<string, Layer> {
    return this.#over
  }

  #move(at: Vector) {
    if (this.run.media.isTimelineDragged) return this.run.media.dragTimeline(at)
    const press = this.#press
    if (press && this.drag.move(press.at, at, press.under)) {
      press.moved = true
      return
    }
    this.#follow(findPointerTarget(this.run, at).layers, true)
  }

  #handleDown(at: Vector) {
    const { run } = this
    run.sceneTransition.finishReleased()
    run.scrollAnimations.stop()
    const below = findPointerTarget(run, at)
    // a touch starts without earlier moves, so update the hovered layers first
    this.#follow(below.layers, true)
    if (run.media.handleControlPress(at)) return
    const press: Press = {
      at,
      under: below,
      ids: new Set(below.layers.map(({ id }) => id)),
      moved: false,
      held: null,
    }
    this.#press = press
    this.drag.startPress(at)
    this.#triggerTopmost(below.layers, 'MOUSE_DOWN')
    const pressed = below.layers.find((layer) => interactionsOf(layer, 'ON_PRESS').length)
    if (pressed) press.held = this.#startTemporaryInteraction(pressed, 'ON_PRESS')
    this.updateHoveredLayers()
  }

  #handleUp(at: Vector) {
    const { run } = this
    run.media.endTimelineDrag()
    const press = this.#press
    this.#press = null
    const dragged = this.drag.end()
    if (!dragged) this.#triggerTopmost(findPointerTarget(run, at).layers, 'MOUSE_UP')
    if (press?.held) revertInteraction(press.held)
    if (press && !press.moved && !dragged && !run.isOver) this.#handleClick(at, press)
    this.updateHoveredLayers()
  }

  handleWheel(point: Vector, delta: Vector, deltaMode: number): boolean {
    const used =
      this.drag.handleWheel(findPointerTarget(this.run, point).layers, delta, deltaMode) ||
      this.run.player.scrollDeviceView(delta)
    if (used) this.updateHoveredLayers()
    return used
  }

  #cancelPress() {
    this.run.media.endTimelineDrag()
    const press = this.#press
    this.#press = null
    this.drag.end()
    if (press?.held) revertInteraction(press.held)
  }

  #handleClick(at: Vector, press: Press) {
    const { run } = this
    const { layers, outside } = findPointerTarget(run, at)
    if (outside) {
      if (press.under.outside?.id === outside.id) handleClickOutsideOverlay(run, outside.id)
      return
    }
    if (press.under.outside) return
    if (run.fields.handleClick(layers, at)) return
    const layer = layers.find(
      (each) => press.ids.has(each.id) && (hasTrigger(each, CLICKS) || linkActionAt(run, each, at)),
    )
    const last = this.#click
    this.#click = null
    if (!layer) {
      run.showHotspotHints(layers.some((each) => hasTrigger(each, CLICKABLE_TRIGGERS)))
      return
    }
    const link = linkActionAt(run, layer, at)
    if (link) return performActions(run, layer, [link])
    const single = interactionsOf(layer, 'ON_CLICK')
    const double = interactionsOf(layer, 'ON_DOUBLE_CLICK')
    const { time } = run.clock
    const isSecond =
      last?.id === layer.id &&
      time - last.time <= DOUBLE_MS &&
      Math.hypot(at.x - last.at.x, at.y - last.at.y) <= DOUBLE_SLOP
    if (isSecond && double.length) {
      run.clock.cancel(last.waiting)
      this.#triggerInteractions(layer, double)
      return
    }
    this.#click = { id: layer.id, at, time, waiting: null }
    if (double.length)
      this.#click.waiting = run.clock.after(DOUBLE_WAIT_MS, () => this.#triggerInteractions(layer, single))
    else this.#triggerInteractions(layer, single)
  }

  // ---------------------------------------------------------------- hovered layers

  /** Updates the hovered layers after something has moved under the resting pointer. */
  updateHoveredLayers() {
    const { at, run } = this
    // an interaction may move other layers under the pointer, so check again, but at most eight times
    for (let round = 0; at && round < 8 && !run.isOver; round++) {
      run.invalidatePositions()
      if (!this.#follow(findPointerTarget(run, at).layers, false)) return
    }
  }

  /**
   * Updates the hovered layers and triggers the interactions of layers that the pointer has entered or left. Returns
   * whether there were any. `moved`: whether the pointer itself has moved, and not only the layers under it.
   */
  #follow(layers: readonly Layer[], moved: boolean): boolean {
    const over = new Map(this.#addHoverOpeners(layers).map((layer) => [layer.id, layer]))
    const left = [...this.#over].filter(([id]) => !over.has(id))
    const entered = [...over].filter(([id]) => !this.#over.has(id))
    this.#over = over
    if (!moved) this.#matchReplacedLayers(left, entered)
    let fired = false
    for (const [id, layer] of left) {
      this.run.clock.cancel(this.#delays.get(`${id} MOUSE_ENTER`))
      if (this.#triggerWithDelays(layer, 'MOUSE_LEAVE', () => !this.#over.has(id))) fired = true
      const hover = this.#hovers.get(id)
      if (!hover) continue
      this.#hovers.delete(id)
      revertInteraction(hover)
      fired = true
    }
    for (const [id, layer] of entered.reverse()) {
      this.run.clock.cancel(this.#delays.get(`${id} MOUSE_LEAVE`))
      if (this.#triggerWithDelays(layer, 'MOUSE_ENTER', () => this.#over.has(id))) fired = true
    }
    for (const [id, layer] of entered) {
      if (this.#hovers.has(id) || !interactionsOf(layer, 'ON_HOVER').length) continue
      this.#hovers.set(id, this.#startTemporaryInteraction(layer, 'ON_HOVER'))
      fired = true
    }
    return fired
  }

  /**
   * Adds layers that still count as hovered although the pointer is no longer over them:
   * - a layer whose hover interaction opened the overlay under the pointer
   * - a layer whose hover interaction led to another screen, while the pointer is still where the layer was
   */
  #addHoverOpeners(layers: readonly Layer[]): Layer[] {
    const all = [...layers]
    const { at, run } = this
    for (const { layer, region } of this.#hovers.values())
      if (at && region && boxContains(region, { ...at, width: 0, height: 0 })) all.push(layer)
    const shown = layers[0] && run.visibleScreenOf(layers[0])
    const opener = shown?.overlay?.source
    const held = opener && this.#hovers.has(opener) ? run.it.doc.layer(opener) : null
    for (let up: Layer | null = held; up && up.node.type !== 'CANVAS'; up = up.parent)
      if (this.#over.has(up.id)) all.push(up)
    return all
  }

  /**
   * Matches layers that a change has replaced under the resting pointer, for example by switching a variant. The new
   * layers have other ids, but don't count as newly entered.
   */
  #matchReplacedLayers(left: [string, Layer][], entered: [string, Layer][]) {
    for (const [id, layer] of [...entered]) {
      const at = left.findIndex(
        ([, old]) => old.node.type === layer.node.type && old.node.rec.name === layer.node.rec.name,
      )
      if (at < 0) continue
      const [[oldId]] = left.splice(at, 1) as [[string, Layer]]
      entered.splice(
        entered.findIndex(([each]) => each === id),
        1,
      )
      const hover = this.#hovers.get(oldId)
      if (!hover) continue
      this.#hovers.delete(oldId)
      this.#hovers.set(id, hover)
    }
  }

  // ---------------------------------------------------------------- triggering interactions

  #startTemporaryInteraction(layer: Layer, type: InteractionType): TemporaryInteraction {
    const { run } = this
    const held: TemporaryInteraction = { layer, undo: [] }
    const { x, y } = run.canvasPositionOf(layer)
    const { size } = layer.laid
    const { scale } = run.area
    const { screen } = run.state
    for (const { actions } of interactionsOf(layer, type))
      performActions(run, layer, actions ?? [], held.undo)
    if (run.state.screen !== screen) held.region = { x, y, width: size.x * scale, height: size.y * scale }
    return held
  }

  #triggerTopmost(layers: readonly Layer[], type: InteractionType) {
    const layer = layers.find((each) => interactionsOf(each, type).length)
    if (layer) this.#triggerWithDelays(layer, type, () => (type === 'MOUSE_DOWN') === (this.#press !== null))
  }

  /**
   * Triggers a layer's interactions, either at once or after their delay. Some delayed interactions require that the
   * pointer doesn't enter or leave the layer in the meantime: they are skipped if `isStillValid` returns false by then.
   */
  #triggerWithDelays(layer: Layer, type: InteractionType, isStillValid: () => boolean): boolean {
    const interactions = interactionsOf(layer, type)
    this.#triggerInteractions(
      layer,
      interactions.filter(({ event }) => !mouseDelayOf(event)),
    )
    for (const interaction of interactions) {
      const seconds = mouseDelayOf(interaction.event)
      if (!seconds) continue
      const fire = () => {
        if (!interaction.event?.interactionMaintained || isStillValid())
          this.#triggerInteractions(layer, [interaction])
      }
      this.#delays.set(`${layer.id} ${type}`, this.run.clock.after(seconds * 1000, fire))
    }
    return interactions.length > 0
  }

  #triggerInteractions(layer: Layer, interactions: readonly PrototypeInteraction[]) {
    for (const { actions } of interactions) performActions(this.run, layer, actions ?? [])
  }

  // ---------------------------------------------------------------- cursor

  get isOverClickableLayer(): boolean {
    const { at, run } = this
    for (const layer of this.#over.values())
      if (hasTrigger(layer, CLICKABLE_TRIGGERS) || (at && linkActionAt(run, layer, at))) return true
    return false
  }

  /** The CSS name of the cursor that is set for a hovered layer, or null. */
  get cursor(): string | null {
    for (const layer of this.#over.values()) {
      const own = layer.get('prototypeCursor') ?? 'AUTO'
      if (own !== 'AUTO') return own.toLowerCase().replaceAll('_', '-')
    }
    for (const layer of this.#over.values()) if (this.run.fields.isField(layer)) return 'text'
    return null
  }
}

const CLICKS: ReadonlySet<InteractionType> = new Set(['ON_CLICK', 'ON_DOUBLE_CLICK'])

function revertInteraction({ undo }: TemporaryInteraction) {
  for (const step of undo.reverse()) step()
}
