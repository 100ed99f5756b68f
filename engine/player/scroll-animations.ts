import { multiply, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import type { Layer, Vector } from '../layer.ts'
import type { PrototypeRun } from './run.ts'
import { type Pair, screenStateOf } from './run-state.ts'
import { clampFromZero, isFixed, maxScrollOf, pinnedHeaderHeight } from './scroll-offsets.ts'
import type { TransitionStyle } from './transition-types.ts'

/** An animated scroll. `layer` is the id of the scrolled frame: the screen or overlay itself, or a frame in it. */
interface ScrollAnimation {
  design: string
  layer: string
  from: Pair
  to: Pair
  move: TransitionStyle
  started: number | null
}

/** Animates scrolling, for example after a flick or when an interaction scrolls to a layer. */
export class ScrollAnimations {
  #all: ScrollAnimation[] = []

  constructor(readonly run: PrototypeRun) {}

  get busy(): boolean {
    return this.#all.length > 0
  }

  start(animation: Omit<ScrollAnimation, 'started'>) {
    this.stop(animation.layer)
    this.#all.push({ ...animation, started: null })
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
      screenStateOf(this.run.state, glide.design).scrolls[glide.layer] = [
        x + (right - x) * at,
        y + (bottom - y) * at,
      ]
      return progress < 1
    })
    this.run.changed()
  }
}

/** Returns how far a visible layer can be scrolled, and its current scroll position. */
export function scrollStateOf(
  run: PrototypeRun,
  layer: Layer,
): { design: string; most: Vector; at: Vector } | null {
  const shown = run.visibleScreenOf(layer)
  if (!shown) return null
  const isTop = shown.node === layer
  const most = isTop ? shown.most : maxScrollOf(layer)
  const [x, y] = screenStateOf(run.state, shown.id).scrolls[isTop ? shown.id : layer.id] ?? [0, 0]
  return { design: shown.id, most, at: { x: clampFromZero(x, most.x), y: clampFromZero(y, most.y) } }
}

export function scrollLayerTo(
  run: PrototypeRun,
  layer: Layer,
  position: Vector,
  transition: TransitionStyle | null,
) {
  const known = scrollStateOf(run, layer)
  if (!known) return
  const { design, most, at } = known
  const shown = run.visibleScreenOf(layer)!
  const id = shown.node === layer ? design : layer.id
  const end: Pair = [clampFromZero(position.x, most.x), clampFromZero(position.y, most.y)]
  if (end[0] === at.x && end[1] === at.y) return
  if (transition)
    run.scrollAnimations.start({ design, layer: id, from: [at.x, at.y], to: end, move: transition })
  else {
    run.scrollAnimations.stop(id)
    screenStateOf(run.state, design).scrolls[id] = end
    run.changed()
  }
}

/**
 * Scrolls the frames around a layer until the layer is at their upper left corner, as far as possible. `offset` is
 * added to the scroll position. If it is zero, the layer stops below headers that stay at the top.
 */
export function scrollIntoView(
  run: PrototypeRun,
  target: Layer,
  offset: Vector,
  transition: TransitionStyle | null,
) {
  const shown = run.visibleScreenOf(target)
  if (!shown) return
  const { x: width, y: height } = target.laid.size
  let matrix = target.laid.transform
  let child = target
  for (let up = target.parent; up; up = up.parent) {
    const isTop = up === shown.node
    const most = isTop ? shown.most : maxScrollOf(up)
    // fixed layers aren't moved by scrolling
    if ((most.x > 0 || most.y > 0) && !isFixed(child)) {
      const { x, y } = transformedBounds(matrix, 0, 0, width, height)
      const view = isTop ? shown.view : up.laid.size
      const covered = offset.x || offset.y ? 0 : pinnedHeaderHeight(shown.node, up, view, target, { x, y })
      const to = { x: x + offset.x, y: y + offset.y - covered }
      scrollLayerTo(run, up, to, transition)
      // for the outer frames, the layer is at the position to which this scroll moves it
      const [left, top] = [clampFromZero(to.x, most.x), clampFromZero(to.y, most.y)]
      matrix = { ...matrix, m02: matrix.m02 - left, m12: matrix.m12 - top }
    }
    if (isTop) return
    matrix = multiply(up.laid.transform, matrix)
    child = up
  }
}
