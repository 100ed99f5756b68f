import { sameValue } from '../../src/shared/document/index.ts'
import { isText } from '../../src/shared/document/kinds.ts'
import { multiply, sameMatrix, scaling } from '../../src/shared/geometry/matrix.ts'
import { placeWithin } from '../doc/layers.ts'
import { absentIn, type DocNode } from '../doc/node.ts'
import type { Fields, Laid, Layer, Matrix, NodeChange, Vector } from '../layer.ts'
import { paintOrder } from '../layout/order.ts'
import { isOpaque } from '../look/paints.ts'
import { castsOutline } from '../look/shadows.ts'
import { betweenLooks, betweenPlaces, betweenSizes, differ, fade } from './mix.ts'
import { goesOut, type Move } from './moves.ts'
import type { OldScreen } from './passage.ts'
import type { Run } from './run.ts'
import { backdropOf, type Shown } from './shown.ts'
import { fieldsOf, pairs, type Still, stillOf } from './stills.ts'

/** Stands for a layer that is on its way from one look to another. */
export class Blend implements Layer {
  readonly holder = null
  rev = 0
  laid: Laid
  whole: Readonly<Partial<NodeChange>>
  /** Where what lies in it takes a shadow over from its fill, or gives it away, both throw it on the way. */
  castsPicture = false

  constructor(
    readonly real: Layer,
    /** Null: it comes from nowhere and appears. */
    readonly from: Still | null,
    readonly fades: boolean,
  ) {
    this.laid = real.laid
    this.whole = fieldsOf(real)
  }

  get standsFor() {
    return this.real
  }
  get id() {
    return this.real.id
  }
  get node() {
    return this.real.node
  }
  get parent() {
    return this.real.parent
  }
  get children() {
    return this.real.children
  }
  get<K extends keyof Fields>(field: K): Fields[K] {
    return (this.whole[field as keyof NodeChange] ?? absentIn(this, field)) as Fields[K]
  }

  /** `target`: where layout and scrolling put it. */
  set(at: number, target: Laid) {
    const { from, real } = this
    const fields = fieldsOf(real)
    this.rev++
    if (!from) {
      this.whole = { ...fields, opacity: (fields.opacity ?? 1) * Math.min(1, Math.max(0, at)) }
      this.laid = target
      return
    }
    this.castsPicture = real.children.length > 0 && castsOutline(from) !== castsOutline(real)
    const box = { transform: target.transform, size: target.size }
    const transform = betweenPlaces(from.laid, box, at)
    const size = betweenSizes(from.laid.size, target.size, at)
    this.whole = betweenLooks(from.fields, fields, at, !real.children.length)
    if (this.fades)
      this.whole = { ...this.whole, opacity: (fields.opacity ?? 1) * Math.min(1, Math.max(0, at)) }
    // letters keep their lines: they are scaled
    const scales = isText(real.node.type) && target.size.x > 0 && target.size.y > 0
    const letters = scales ? letterScale(from, real, at) : 1
    this.laid = scales
      ? {
          size: target.size,
          transform: letters === 1 ? transform : multiply(transform, scaling(letters, letters)),
        }
      : { size, transform }
  }
}

/** Of the letters' new size. */
function letterScale(from: Still, to: Layer, at: number): number {
  const [old, next] = [from.get('fontSize'), to.get('fontSize')]
  return old === next || !next ? 1 : (old + (next - old) * at) / next
}

interface Motion {
  readonly blend: Blend
  /** How far the blend was set to show it. */
  at?: number
  readonly move: Move
  started: number | null
}

/** What shows between the old and the new look of one or more designs. */
export interface Seen {
  readonly stills: ReadonlyMap<string, Still>
  readonly shown: readonly Shown[]
}

/**
 * Where something that is gone fades: in front of the layer that lay under it, else behind the one that lay over it, else
 * in what it lay in, or under the layer that takes its place.
 */
type Haunt = 'over' | 'behind' | 'inside' | 'under'

interface Ghost {
  readonly still: Still
  readonly where: Haunt
  /** What comes hides it: it needn't fade, or one would see through both for a moment. */
  readonly covered: boolean
  readonly move: Move
  started: number | null
}

/** How far a design is from its place, in CSS pixels, and how many times as large as it will be. */
export interface Lag extends Vector {
  scale: number
}

/** Layers that both the last screen and this one have, and that move on their own. */
export interface Apart {
  readonly layers: ReadonlySet<Layer>
  /** What lay over each in the last screen. */
  readonly over: ReadonlyMap<Layer, readonly Still[]>
  readonly last: Shown
}

interface Arrival {
  from: Lag
  /** What was there in its place. */
  old: Shown | null
  move: Move
  started: number | null
}

/** Layers on their way: each from what was seen of it to where the document has it now. Nothing is laid out for that. */
export class Motions {
  readonly #motions = new Map<Layer, Motion>()
  readonly #ghosts = new Map<Layer, Ghost[]>()
  /** Designs that are gone; `above`: what lay over them and is still there. */
  #leaving: { shown: Shown; above: string | undefined; ghost: Ghost }[] = []
  /** Designs that come from elsewhere, or bring a backdrop. */
  readonly #arrivals = new Map<DocNode, Arrival>()
  held: number | null = null
  /** How the last scene came, where its layers move on their own. */
  scene: Move | null = null

  constructor(readonly run: Run) {}

  get busy(): boolean {
    return this.#motions.size + this.#ghosts.size + this.#leaving.length + this.#arrivals.size > 0
  }

  get changesScene(): boolean {
    const { scene } = this
    if (!scene) return false
    const all = [...this.#motions.values(), ...[...this.#ghosts.values()].flat(), ...this.#arrivals.values()]
    if (all.some(({ move }) => move === scene) || this.#leaving.some(({ ghost }) => ghost.move === scene))
      return true
    this.scene = null
    return false
  }

  /** A layer, or what it lies in, is on its way. */
  moves(layer: Layer): boolean {
    for (let up: Layer | null = layer; up; up = up.parent) if (this.#motions.has(up)) return true
    return false
  }

  note(): Seen {
    const { shown } = this.run
    const stills = shown.map((each) => [each.id, stillOf(each.node, this.run.shiftsOf(each), this)] as const)
    return { stills: new Map(stills), shown }
  }

  /** What is seen of a layer while it is on its way. */
  seen(layer: Layer, target: Laid): { fields: Readonly<Partial<NodeChange>>; laid: Laid } | null {
    const motion = this.#motions.get(layer)
    if (!motion) return null
    motion.at = this.#at(motion)
    motion.blend.set(motion.at, target)
    return { fields: motion.blend.whole, laid: motion.blend.laid }
  }

  start({ stills, shown: before }: Seen, move: Move) {
    const { run } = this
    const left = new Map(before.map((shown) => [shown.id, shown]))
    const now = run.shown
    const olds = new Map<Shown, Shown>()
    // the same design first, then the screen for the screen and an overlay for an overlay
    for (const shown of now) {
      const same = left.get(shown.id)
      if (same && left.delete(shown.id)) olds.set(shown, same)
    }
    for (const shown of now) {
      if (olds.has(shown)) continue
      const old = [...left.values()].find(({ overlay }) => !overlay === !shown.overlay)
      if (old && left.delete(old.id)) olds.set(shown, old)
    }
    for (const shown of now) {
      const old = olds.get(shown) ?? null
      this.#arrive(shown, old, move)
      if (!old) {
        this.#motions.set(shown.node, { blend: new Blend(shown.node, null, true), move, started: null })
        continue
      }
      this.#match(stills.get(old.id)!, shown.node, shown, move)
    }
    const heirs = new Map([...olds].map(([shown, old]) => [old, shown.id]))
    for (const shown of left.values()) {
      const over = before.slice(before.indexOf(shown) + 1).find((each) => heirs.has(each))
      this.#leave(stills, shown, move, over && heirs.get(over))
    }
    run.it.redraw()
  }

  #arrive(shown: Shown, old: Shown | null, move: Move) {
    const from = old ? lagOf(old, shown) : NO_LAG
    const { x, y, scale } = from
    if (x || y || scale !== 1 || !sameValue(old && backdropOf(old), backdropOf(shown)))
      this.#arrivals.set(shown.node, { from, old, move, started: null })
  }

  #leave(stills: Seen['stills'], shown: Shown, move: Move, above?: string) {
    this.#leaving.push({ shown, above, ghost: ghostOf(stills.get(shown.id)!, 'over', move) })
  }

  #match(old: Still, layer: Layer, shown: Shown, move: Move) {
    const shifts = this.run.shiftsOf(shown)
    const target = this.run.placed(layer, shifts)
    const fields = fieldsOf(layer)
    const isTop = layer === shown.node
    const same = (laid: Laid) =>
      laid.size.x === target.size.x &&
      laid.size.y === target.size.y &&
      (isTop || sameMatrix(laid.transform, target.transform))
    const goesOn = this.#motions.has(layer) && same(old.target.laid) && !differ(old.target.fields, fields)
    if (!goesOn) {
      const isJoinedAnew = layer.node.type === 'BOOLEAN_OPERATION' && !holdsAlike(old, layer)
      const fades = isJoinedAnew || fade(old.fields, fields)
      if (fades || !same(old.laid) || differ(old.fields, fields)) {
        this.#motions.set(layer, { blend: new Blend(layer, old, fades), move, started: null })
        // joined shapes are drawn from those in them
        if (fades) this.#haunt(layer, isJoinedAnew ? old : old.alone, 'under', move)
      } else this.#motions.delete(layer)
    }
    const fresh = layer.children.filter((child) => child.get('visible'))
    const found = pairs(old.children, fresh)
    for (const child of fresh) {
      const still = found.get(child)
      if (still) this.#match(still, child, shown, move)
      else if (!this.#motions.has(child))
        this.#motions.set(child, { blend: new Blend(child, null, true), move, started: null })
    }
    const matched = new Map([...found].map(([child, still]) => [still, child]))
    let below: Layer | null = null
    const stills = paintOrder(old, old.children)
    const lowest = stills.map((still) => matched.get(still)).find(Boolean)
    for (const still of stills) {
      const child = matched.get(still)
      if (child) below = child
      else if (below) this.#haunt(below, still, 'over', move)
      else this.#haunt(lowest ?? layer, still, lowest ? 'behind' : 'inside', move)
    }
  }

  /** Layers of the screen that the last one had too move on their own; answers what is left of that one. */
  part({ stills, shown: before }: Seen, move: Move): (OldScreen & { apart: Apart }) | null {
    this.run.renew()
    const [now, old] = [this.run.shown[0], before[0]]
    const still = old && stills.get(old.id)
    if (!now || !still) return null
    const fresh = now.node.children.filter((child) => child.get('visible'))
    const found = pairs(still.children, fresh)
    for (const [layer, from] of found) this.#match(from, layer, now, move)
    this.#arrive(now, old, move)
    for (const overlay of before.slice(1)) this.#leave(stills, overlay, move)
    const matched = new Map([...found].map(([layer, still]) => [still, layer]))
    const over = new Map<Layer, Still[]>()
    let below: Layer | null = null
    // a mask and what it cuts stay together, and what the new screen comes over stays below that
    const stays = !goesOut(move.type) || still.children.some((child) => child.get('mask'))
    const parts = stays ? [] : paintOrder(still, still.children)
    for (const child of parts) {
      const layer = matched.get(child)
      if (layer) over.set((below = layer), [])
      else if (below) over.get(below)!.push(child)
    }
    const without = new Set([...found.values(), ...[...over.values()].flat()])
    return { shown: old, still, without, apart: { layers: new Set(found.keys()), over, last: old } }
  }

  /** One look of a layer gives way to another as a whole. */
  dissolve(old: Still, layer: Layer, move: Move) {
    this.#motions.set(layer, { blend: new Blend(layer, null, true), move, started: null })
    this.#haunt(layer, old, 'under', move)
    this.run.it.redraw()
  }

  #haunt(place: Layer, still: Still, where: Haunt, move: Move) {
    const ghosts = this.#ghosts.get(place) ?? []
    // letters, lines and round shapes leave open what is under them
    const covered =
      where === 'under' &&
      FILLS_BOX.test(place.get('type')) &&
      place.get('fillPaints').some((paint) => isOpaque(paint) || !!paint.image)
    ghosts.push({ ...ghostOf(still, where, move), covered })
    this.#ghosts.set(place, ghosts)
  }

  // ---------------------------------------------------------------- frames

  #at({ move, started }: { move: Move; started: number | null }): number {
    const { time } = this.run.clock
    const progress = this.held ?? (started === null ? 0 : Math.min(1, Math.max(0, time - started) / move.ms))
    return move.ease(progress)
  }

  /** What is there is there. */
  tick(time: number) {
    if (this.held !== null || !this.busy) return
    // the last picture is that of the document
    this.run.it.redraw()
    const isDone = ({ move, started }: { move: Move; started: number | null }) =>
      started !== null && time - started >= move.ms
    for (const [layer, motion] of this.#motions) if (isDone(motion)) this.#motions.delete(layer)
    for (const [layer, ghosts] of this.#ghosts) {
      const left = ghosts.filter((ghost) => !isDone(ghost))
      if (left.length) this.#ghosts.set(layer, left)
      else this.#ghosts.delete(layer)
    }
    for (const [node, arrival] of this.#arrivals) if (isDone(arrival)) this.#arrivals.delete(node)
    this.#leaving = this.#leaving.filter(({ ghost }) => !isDone(ghost))
  }

  /** A frame was drawn: their time begins now. */
  drawn(time: number) {
    const all = [...this.#ghosts.values()].flat()
    for (const each of [
      ...this.#motions.values(),
      ...all,
      ...this.#arrivals.values(),
      ...this.#leaving.map(({ ghost }) => ghost),
    ])
      each.started ??= time
  }

  finish() {
    this.held = null
    this.#motions.clear()
    this.#ghosts.clear()
    this.#arrivals.clear()
    this.#leaving = []
  }

  /** Whole designs come, go or shift. */
  get changesDesigns(): boolean {
    return this.#leaving.length + this.#arrivals.size > 0
  }

  /** Layers that are on their way themselves. */
  blending(): Iterable<Layer> {
    return this.#motions.keys()
  }

  /** Layers that look or lie other than the document says. */
  *moving(): Generator<Layer> {
    yield* this.#motions.keys()
    yield* this.#ghosts.keys()
  }

  /** What to paint for a layer, in the place that it has now. */
  standIn(layer: Layer, target: Laid): Blend | null {
    const motion = this.#motions.get(layer)
    if (!motion) return null
    const at = this.#at(motion)
    // several ask for it in each frame
    if (motion.at !== at) motion.blend.set((motion.at = at), target)
    return motion.blend
  }

  /** What fades at a layer. */
  ghosts(layer: Layer, where: Haunt): readonly Still[] {
    const ghosts = this.#ghosts.get(layer)
    if (!ghosts) return NONE
    return ghosts.flatMap((ghost) => (ghost.where === where ? this.#faded(ghost) : []))
  }

  #faded(ghost: Ghost): Still {
    if (!ghost.covered) ghost.still.fadeTo(Math.min(1, Math.max(0, 1 - this.#at(ghost))))
    return ghost.still
  }

  /** Designs that fade under the one with the id `above`, or over all. */
  leaving(above?: string): { shown: Shown; still: Still; share: number }[] {
    const isHere = (id: string) => this.run.shown.some((shown) => shown.id === id)
    return this.#leaving
      .filter((each) => (each.above && isHere(each.above) ? each.above : undefined) === above)
      .map(({ shown, ghost }) => ({ shown, still: this.#faded(ghost), share: 1 - this.#at(ghost) }))
  }

  /** How far a design is there, and what it takes the place of. */
  arrivalOf(node: DocNode): { at: number; old: Shown | null } | null {
    const arrival = this.#arrivals.get(node)
    return arrival ? { at: this.#at(arrival), old: arrival.old } : null
  }

  lagOf(node: DocNode): Lag | null {
    const arrival = this.#arrivals.get(node)
    if (!arrival) return null
    const { x, y, scale } = arrival.from
    if (!x && !y && scale === 1) return null
    const left = 1 - this.#at(arrival)
    return { x: x * left, y: y * left, scale: 1 + (scale - 1) * left }
  }
}

/** Whether the same shapes lie at the same places in both. */
function holdsAlike(old: Still, layer: Layer): boolean {
  const fresh = layer.children.filter((child) => child.get('visible'))
  return (
    fresh.length === old.children.length &&
    fresh.every((child, i) => {
      const still = old.children[i]!
      const { size } = child.laid
      return (
        still.laid.size.x === size.x &&
        still.laid.size.y === size.y &&
        sameMatrix(still.laid.transform, placeWithin(child)) &&
        !differ(still.fields, fieldsOf(child)) &&
        holdsAlike(still, child)
      )
    })
  )
}

const NO_LAG: Lag = { x: 0, y: 0, scale: 1 }

function lagOf(old: Shown, shown: Shown): Lag {
  const [from, to] = [originOf(old), originOf(shown)]
  return { x: from.x - to.x, y: from.y - to.y, scale: old.scale / shown.scale }
}

const originOf = ({ x, y, outer, scale }: Shown): Vector => ({
  x: x - outer.x * scale,
  y: y - outer.y * scale,
})

const NONE: readonly Still[] = []
const FILLS_BOX = /^(FRAME|SYMBOL|INSTANCE|RECTANGLE|ROUNDED_RECTANGLE)$/

const ghostOf = (still: Still, where: Haunt, move: Move): Ghost => ({
  still,
  where,
  covered: false,
  move,
  started: null,
})

/** An old look of a layer over the box that it has by now. Words keep the shape of their letters, however long others are. */
export function stretched(still: Still, stand: Blend | null, target: Laid): Matrix {
  const to = stand?.laid ?? target
  if (isText(still.node.type)) {
    // the box is that of the new letters, scaled to the size that both have at the moment
    const scale = stand?.from ? stand.real.get('fontSize') / still.get('fontSize') : 1
    return scale === 1 || !Number.isFinite(scale)
      ? to.transform
      : multiply(to.transform, scaling(scale, scale))
  }
  const { size } = still.laid
  const [x, y] = [size.x ? to.size.x / size.x : 1, size.y ? to.size.y / size.y : 1]
  return x === 1 && y === 1 ? to.transform : multiply(to.transform, scaling(x, y))
}
