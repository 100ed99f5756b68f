import {
  type Box,
  boundsOf,
  grown,
  IDENTITY,
  invert,
  type Matrix,
  multiply,
  overlaps,
  union,
} from '../../src/shared/geometry/matrix.ts'
import type { Layer } from '../layer.ts'
import { drawnBounds } from '../look/bounds.ts'
import { sceneOf } from '../scene/scenes.ts'
import { stretched } from './motions.ts'
import { groundOf } from './report.ts'
import type { Run } from './run.ts'
import { isFixed, type Shifts } from './scrolls.ts'
import type { Shown } from './shown.ts'

/** Smoothed edges leave a trace beside their box. */
const RIM = 2
const NOTHING: Box = Object.freeze({ x: 0, y: 0, width: 0, height: 0 })

/** What of the designs looks different since the last frame, where their pixels stay from one to the next. */
export class Damage {
  /** How everything stood in the last frame. */
  #stamp = ''
  /** Where something was on its way then. */
  #moved: Box | null = null
  /** Boxes on the page that look different; null: nobody knows. */
  changed: readonly Box[] | null = null

  constructor(readonly run: Run) {}

  /** Whatever shows next has to be painted whole. */
  forget() {
    this.#stamp = ''
  }

  /** In device pixels; null: everything. `place` leads from a design to the canvas. */
  take(place: (shown: Shown) => Matrix): Box | null {
    const { run } = this
    const { it, page, shown, motions } = run
    this.changed = sceneOf(it, page).damage.take()
    const { width, height, ratio } = it.viewport
    const places = shown.map(({ id, x, y, scale, outer, inner, scrolls }) => [
      id,
      x,
      y,
      scale,
      outer,
      inner,
      scrolls,
    ])
    const stamp = JSON.stringify([
      width,
      height,
      ratio,
      run.clock.time < run.hintUntil,
      groundOf(run),
      places,
    ])
    const same = stamp === this.#stamp
    this.#stamp = stamp
    const last = this.#moved
    // designs that come or go, and films, are everywhere
    const isCalm = !motions.changesDesigns && !run.fields.marks && !run.media.list.length
    this.#moved = null
    let damage: Box | null = null
    for (const each of isCalm ? shown : []) {
      const shifts = run.shiftsOf(each)
      const matrix = place(each)
      const moving = this.#movingIn(each, shifts, matrix)
      if (moving) this.#moved = this.#moved ? union(this.#moved, moving) : moving
      const changed = this.changed && this.#changedIn(each, shifts, matrix, this.changed)
      if (changed) damage = union(damage, changed)
      else if (changed === null) this.#stamp = ''
    }
    if (!same || !isCalm || !this.changed || !this.#stamp) {
      if (!isCalm) this.#stamp = ''
      return null
    }
    for (const box of [last, this.#moved]) if (box) damage = union(damage, box)
    return damage ? grown(damage, RIM) : NOTHING
  }

  /** Undefined: nothing; null: it can't be told. */
  #changedIn(
    { node, outer }: Shown,
    shifts: Shifts,
    matrix: Matrix,
    boxes: readonly Box[],
  ): Box | null | undefined {
    const onPage = node.doc.pageMatrix(node)
    const own = boundsOf(onPage, 0, 0, node.size.x, node.size.y)
    const near = boxes.filter((box) => overlaps(box, own))
    if (!near.length) return undefined
    const moved = [...shifts.moving()]
    // what is scrolled within the design lies elsewhere than on the page
    if (moved.some((layer) => !isFixed(layer))) return null
    const toCanvas = multiply(matrix, invert(onPage))
    let damage: Box | undefined
    for (const { x, y, width, height } of near) {
      damage = union(damage ?? null, boundsOf(toCanvas, x, y, width, height))
      if (!moved.length) continue
      const shifted = multiply(matrix, multiply({ ...IDENTITY, m02: outer.x, m12: outer.y }, invert(onPage)))
      damage = union(damage, boundsOf(shifted, x, y, width, height))
    }
    return damage
  }

  /** Where layers of a design are on their way now. */
  #movingIn({ node }: Shown, shifts: Shifts, matrix: Matrix): Box | null {
    const { run } = this
    const { motions } = run
    const matrices = new Map<Layer, Matrix>([[node, matrix]])
    const matrixOf = (layer: Layer): Matrix | null => {
      const known = matrices.get(layer)
      if (known) return known
      const around = layer.parent && matrixOf(layer.parent)
      if (!around) return null
      const target = run.placed(layer, shifts)
      const own = multiply(around, motions.standIn(layer, target)?.laid.transform ?? target.transform)
      matrices.set(layer, own)
      return own
    }
    let box: Box | null = null
    const add = (layer: Layer, at: Matrix) => {
      const { x, y, width, height } = drawnBounds(layer)
      box = union(box, boundsOf(at, x, y, width, height))
    }
    for (const layer of motions.moving()) {
      const own = matrixOf(layer)
      const around = layer === node ? matrix : layer.parent && matrixOf(layer.parent)
      if (!own || !around) continue
      const target = run.placed(layer, shifts)
      const stand = motions.standIn(layer, target)
      if (stand) add(stand, own)
      for (const still of motions.ghosts(layer, 'under'))
        add(still, layer === node ? own : multiply(around, stretched(still, stand?.laid ?? target)))
      for (const still of motions.ghosts(layer, 'inside')) add(still, multiply(own, still.laid.transform))
      for (const still of motions.ghosts(layer, 'over')) add(still, multiply(around, still.laid.transform))
    }
    return box
  }
}
