import { contains } from '../../src/shared/geometry/matrix.ts'
import { mouseDelayOf } from '../../src/shared/prototype/triggers.ts'
import type { InteractionType, PrototypeInteraction } from '../../src/shared/schema/index.ts'
import { PointerType } from '../engine.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { perform } from './actions.ts'
import type { Timer } from './clock.ts'
import { DragScroll } from './drag-scroll.ts'
import { hasTrigger, interactionsOf, type Under, under } from './hits.ts'
import { linkAt } from './links.ts'
import type { Run } from './run.ts'
import { closeIfOutside, type Undo } from './scenes.ts'

/** A click waits so long where a second one would mean something else. */
const DOUBLE_WAIT_MS = 250
const DOUBLE_MS = 500
const DOUBLE_SLOP = 5

export const HOTSPOT: ReadonlySet<InteractionType> = new Set([
  'ON_CLICK',
  'ON_DOUBLE_CLICK',
  'ON_PRESS',
  'DRAG',
  'MOUSE_DOWN',
  'MOUSE_UP',
])

/** What lasts only while the pointer does: the layer, and what takes it back. */
interface Held {
  layer: Layer
  undo: NonNullable<Undo>
  /** Where the layer was on the canvas, when what it did took it out of sight. */
  region?: Box
}

interface Press {
  at: Vector
  under: Under
  ids: ReadonlySet<string>
  /** Something was dragged or scrolled since: no click comes of it. */
  moved: boolean
  held: Held | null
}

/** Pointer events as triggers of interactions. */
export class Pointer {
  at: Vector | null = null
  #over: ReadonlyMap<string, Layer> = new Map()
  readonly #hovers = new Map<string, Held>()
  #press: Press | null = null
  #click: { id: string; at: Vector; time: number; waiting: Timer | null } | null = null
  readonly drag: DragScroll
  #delays = new Map<string, Timer>()

  constructor(readonly run: Run) {
    this.drag = new DragScroll(run)
  }

  event(type: number, at: Vector) {
    if (type === PointerType.LEAVE || type === PointerType.CANCEL) {
      this.#cancelPress()
      this.at = null
      this.#follow([], true)
      return
    }
    this.at = at
    if (type === PointerType.DOWN) this.#down(at)
    else if (type === PointerType.UP) this.#up(at)
    else this.#move(at)
  }

  /** The layers under the pointer, from the front to the back. */
  get over(): ReadonlyMap<string, Layer> {
    return this.#over
  }

  #move(at: Vector) {
    if (this.run.media.scrubbing) return this.run.media.scrub(at)
    const press = this.#press
    if (press && this.drag.move(press.at, at, press.under)) {
      press.moved = true
      return
    }
    this.#follow(under(this.run, at).layers, true)
  }

  #down(at: Vector) {
    const { run } = this
    run.passage.settle()
    run.glides.stop()
    const below = under(run, at)
    // a finger comes from nowhere
    this.#follow(below.layers, true)
    if (run.media.press(at)) return
    const press: Press = {
      at,
      under: below,
      ids: new Set(below.layers.map(({ id }) => id)),
      moved: false,
      held: null,
    }
    this.#press = press
    this.drag.begin(at)
    this.#fireFirst(below.layers, 'MOUSE_DOWN')
    const pressed = below.layers.find((layer) => interactionsOf(layer, 'ON_PRESS').length)
    if (pressed) press.held = this.#hold(pressed, 'ON_PRESS')
    this.refresh()
  }

  #up(at: Vector) {
    const { run } = this
    run.media.release()
    const press = this.#press
    this.#press = null
    const dragged = this.drag.end()
    if (!dragged) this.#fireFirst(under(run, at).layers, 'MOUSE_UP')
    if (press?.held) takeBack(press.held)
    if (press && !press.moved && !dragged && !run.isOver) this.#clickAt(at, press)
    this.refresh()
  }

  wheel(at: Vector, delta: Vector, mode: number): boolean {
    const used = this.drag.wheel(under(this.run, at).layers, delta, mode) || this.run.player.push(delta)
    if (used) this.refresh()
    return used
  }

  #cancelPress() {
    this.run.media.release()
    const press = this.#press
    this.#press = null
    this.drag.end()
    if (press?.held) takeBack(press.held)
  }

  #clickAt(at: Vector, press: Press) {
    const { run } = this
    const { layers, outside } = under(run, at)
    if (outside) {
      if (press.under.outside?.id === outside.id) closeIfOutside(run, outside.id)
      return
    }
    if (press.under.outside) return
    if (run.fields.press(layers, at)) return
    const layer = layers.find(
      (each) => press.ids.has(each.id) && (hasTrigger(each, CLICKS) || linkAt(run, each, at)),
    )
    const last = this.#click
    this.#click = null
    if (!layer) {
      run.hint(layers.some((each) => hasTrigger(each, HOTSPOT)))
      return
    }
    const link = linkAt(run, layer, at)
    if (link) return perform(run, layer, [link])
    const single = interactionsOf(layer, 'ON_CLICK')
    const double = interactionsOf(layer, 'ON_DOUBLE_CLICK')
    const { time } = run.clock
    const isSecond =
      last?.id === layer.id &&
      time - last.time <= DOUBLE_MS &&
      Math.hypot(at.x - last.at.x, at.y - last.at.y) <= DOUBLE_SLOP
    if (isSecond && double.length) {
      run.clock.cancel(last.waiting)
      this.#fire(layer, double)
      return
    }
    this.#click = { id: layer.id, at, time, waiting: null }
    if (double.length) this.#click.waiting = run.clock.after(DOUBLE_WAIT_MS, () => this.#fire(layer, single))
    else this.#fire(layer, single)
  }

  // ---------------------------------------------------------------- what lies under the pointer

  /** Things moved under a resting pointer. */
  refresh() {
    const { at, run } = this
    // one change may bring the next
    for (let round = 0; at && round < 8 && !run.isOver; round++) {
      run.renew()
      if (!this.#follow(under(run, at).layers, false)) return
    }
  }

  /** Answers whether any interaction came of it. */
  #follow(layers: readonly Layer[], moved: boolean): boolean {
    const over = new Map(this.#withOpeners(layers).map((layer) => [layer.id, layer]))
    const left = [...this.#over].filter(([id]) => !over.has(id))
    const entered = [...over].filter(([id]) => !this.#over.has(id))
    this.#over = over
    if (!moved) this.#matchOld(left, entered)
    let fired = false
    for (const [id, layer] of left) {
      this.run.clock.cancel(this.#delays.get(`${id} MOUSE_ENTER`))
      if (this.#fireLater(layer, 'MOUSE_LEAVE', () => !this.#over.has(id))) fired = true
      const hover = this.#hovers.get(id)
      if (!hover) continue
      this.#hovers.delete(id)
      takeBack(hover)
      fired = true
    }
    for (const [id, layer] of entered.reverse()) {
      this.run.clock.cancel(this.#delays.get(`${id} MOUSE_LEAVE`))
      if (this.#fireLater(layer, 'MOUSE_ENTER', () => this.#over.has(id))) fired = true
    }
    for (const [id, layer] of entered) {
      if (this.#hovers.has(id) || !interactionsOf(layer, 'ON_HOVER').length) continue
      this.#hovers.set(id, this.#hold(layer, 'ON_HOVER'))
      fired = true
    }
    return fired
  }

  /**
   * Who opened an overlay by pointing at a layer still does while the pointer is in that; who went to another screen,
   * while it is where the layer was.
   */
  #withOpeners(layers: readonly Layer[]): Layer[] {
    const all = [...layers]
    const { at, run } = this
    for (const { layer, region } of this.#hovers.values())
      if (at && region && contains(region, { ...at, width: 0, height: 0 })) all.push(layer)
    const shown = layers[0] && run.shownAround(layers[0])
    const opener = shown?.overlay?.source
    const held = opener && this.#hovers.has(opener) ? run.it.doc.layer(opener) : null
    for (let up: Layer | null = held; up && up.node.type !== 'CANVAS'; up = up.parent)
      if (this.#over.has(up.id)) all.push(up)
    return all
  }

  /** After a change the same layers may go by other names: those aren't entered again. */
  #matchOld(left: [string, Layer][], entered: [string, Layer][]) {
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

  // ---------------------------------------------------------------- firing

  #hold(layer: Layer, type: InteractionType): Held {
    const { run } = this
    const held: Held = { layer, undo: [] }
    const { x, y } = run.cornerOf(layer)
    const { size } = layer.laid
    const { scale } = run.area
    const { screen } = run.state
    for (const { actions } of interactionsOf(layer, type)) perform(run, layer, actions ?? [], held.undo)
    if (run.state.screen !== screen) held.region = { x, y, width: size.x * scale, height: size.y * scale }
    return held
  }

  #fireFirst(layers: readonly Layer[], type: InteractionType) {
    const layer = layers.find((each) => interactionsOf(each, type).length)
    if (layer) this.#fireLater(layer, type, () => (type === 'MOUSE_DOWN') === (this.#press !== null))
  }

  /** At once, or after the delay that the interaction asks for, if the pointer still does the same then. */
  #fireLater(layer: Layer, type: InteractionType, holds: () => boolean): boolean {
    const interactions = interactionsOf(layer, type)
    this.#fire(
      layer,
      interactions.filter(({ event }) => !mouseDelayOf(event)),
    )
    for (const interaction of interactions) {
      const seconds = mouseDelayOf(interaction.event)
      if (!seconds) continue
      const fire = () => {
        if (!interaction.event?.interactionMaintained || holds()) this.#fire(layer, [interaction])
      }
      this.#delays.set(`${layer.id} ${type}`, this.run.clock.after(seconds * 1000, fire))
    }
    return interactions.length > 0
  }

  #fire(layer: Layer, interactions: readonly PrototypeInteraction[]) {
    for (const { actions } of interactions) perform(this.run, layer, actions ?? [])
  }

  // ---------------------------------------------------------------- what pages ask

  get hotspot(): boolean {
    const { at, run } = this
    for (const layer of this.#over.values())
      if (hasTrigger(layer, HOTSPOT) || (at && linkAt(run, layer, at))) return true
    return false
  }

  /** The name of a cursor in CSS; null: nothing asks for one. */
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

function takeBack({ undo }: Held) {
  for (const step of undo.reverse()) step()
}
