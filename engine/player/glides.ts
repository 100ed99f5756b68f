import { boundsOf, multiply } from '../../src/shared/geometry/matrix.ts'
import type { Layer, Vector } from '../layer.ts'
import type { Move } from './moves.ts'
import type { Run } from './run.ts'
import { clamp, coveredAbove, isFixed, reachOf } from './scrolls.ts'
import { designState, type Pair } from './state.ts'

/** An animated scroll. `layer` is the design itself or a frame in it. */
interface ScrollAnimation {
  design: string
  layer: string
  from: Pair
  to: Pair
  move: Move
  started: number | null
}

/** Scrolls that are animated, such as those after a flick or by an action. */
export class Glides {
  #all: ScrollAnimation[] = []

  constructor(readonly run: Run) {}

  get busy(): boolean {
    return this.#all.length > 0
  }

  start(glide: Omit<ScrollAnimation, 'started'>) {
    this.stop(glide.layer)
    this.#all.push({ ...glide, started: null })
    this.run.it.redraw()
  }

  stop(layer?: string) {
    this.#all = layer === undefined ? [] : this.#all.filter((glide) => glide.layer !== layer)
  }

  tick(time: number) {
    if (!this.#all.length) return
    this.#all = this.#all.filter((glide) => {
      glide.started ??= time
      const progress = Math.min(1, (time - glide.started) / glide.move.ms)
      const at = glide.move.ease(progress)
      const [[x, y], [right, bottom]] = [glide.from, glide.to]
      designState(this.run.state, glide.design).scrolls[glide.layer] = [
        x + (right - x) * at,
        y + (bottom - y) * at,
      ]
      return progress < 1
    })
    this.run.changed()
  }
}

/** Returns how far a visible layer can be scrolled, and its current scroll position. */
export function scrollOf(run: Run, layer: Layer): { design: string; most: Vector; at: Vector } | null {
  const shown = run.shownAround(layer)
  if (!shown) return null
  const isTop = shown.node === layer
  const most = isTop ? shown.most : reachOf(layer)
  const [x, y] = designState(run.state, shown.id).scrolls[isTop ? shown.id : layer.id] ?? [0, 0]
  return { design: shown.id, most, at: { x: clamp(x, most.x), y: clamp(y, most.y) } }
}

export function scrollTo(run: Run, layer: Layer, to: Vector, move: Move | null) {
  const known = scrollOf(run, layer)
  if (!known) return
  const { design, most, at } = known
  const shown = run.shownAround(layer)!
  const id = shown.node === layer ? design : layer.id
  const end: Pair = [clamp(to.x, most.x), clamp(to.y, most.y)]
  if (end[0] === at.x && end[1] === at.y) return
  if (move) run.glides.start({ design, layer: id, from: [at.x, at.y], to: end, move })
  else {
    run.glides.stop(id)
    designState(run.state, design).scrolls[id] = end
    run.changed()
  }
}

/**
 * Scrolls everything around a layer so that the layer is at the upper left corner, as far as possible. `extra` is an
 * offset from there; without one, the layer stops below bars that stay at the top.
 */
export function scrollInto(run: Run, target: Layer, extra: Vector, move: Move | null) {
  const shown = run.shownAround(target)
  if (!shown) return
  const { x: width, y: height } = target.laid.size
  let matrix = target.laid.transform
  let child = target
  for (let up = target.parent; up; up = up.parent) {
    const isTop = up === shown.node
    const most = isTop ? shown.most : reachOf(up)
    // fixed layers aren't moved by scrolling
    if ((most.x > 0 || most.y > 0) && !isFixed(child)) {
      const { x, y } = boundsOf(matrix, 0, 0, width, height)
      const view = isTop ? shown.view : up.laid.size
      const covered = extra.x || extra.y ? 0 : coveredAbove(shown.node, up, view, target, { x, y })
      const to = { x: x + extra.x, y: y + extra.y - covered }
      scrollTo(run, up, to, move)
      // outer frames see the layer at the position that this scroll moves it to
      const [left, top] = [clamp(to.x, most.x), clamp(to.y, most.y)]
      matrix = { ...matrix, m02: matrix.m02 - left, m12: matrix.m12 - top }
    }
    if (isTop) return
    matrix = multiply(up.laid.transform, matrix)
    child = up
  }
}
