import { isFrame, isRectangle } from '../../src/shared/document/kinds.ts'
import { IDENTITY, moved } from '../../src/shared/geometry/matrix.ts'
import { effectiveKey } from '../components/mains.ts'
import { placeWithin } from '../doc/layers.ts'
import { absentIn, type DocNode } from '../doc/node.ts'
import type { Fields, Laid, Layer, NodeChange } from '../layer.ts'
import type { Motions } from './motions.ts'
import type { Shifts } from './scrolls.ts'

/** A layer as it was seen at a moment, with all in it. It can still be painted when the layer itself is gone. */
export class Still implements Layer {
  readonly id: string
  readonly node: DocNode
  readonly holder = null
  rev = 0
  children: readonly Still[] = []
  /** How much of it shows while it goes. */
  #share = 1
  #whole: Readonly<Partial<NodeChange>>

  constructor(
    readonly source: Layer,
    readonly parent: Still | null,
    readonly fields: Readonly<Partial<NodeChange>>,
    readonly laid: Laid,
    /** What its record and its layout asked for: the same as `fields` and `laid`, unless it was on its way. */
    readonly target: { fields: Readonly<Partial<NodeChange>>; laid: Laid },
  ) {
    this.id = source.id
    this.node = source.node
    this.#whole = fields
  }

  get standsFor() {
    return this.source
  }

  get whole() {
    return this.#whole
  }

  get<K extends keyof Fields>(field: K): Fields[K] {
    return (this.#whole[field as keyof NodeChange] ?? absentIn(this, field)) as Fields[K]
  }

  /** The layer itself, without what lies in it. */
  get alone(): Still {
    return new Still(this.source, this.parent, this.fields, this.laid, this.target)
  }

  fadeTo(share: number) {
    if (share === this.#share) return
    this.#share = share
    this.#whole = { ...this.fields, opacity: (this.fields.opacity ?? 1) * share }
    this.rev++
  }
}

/** All that a layer shows, in one record. */
export const fieldsOf = (layer: Layer): Readonly<Partial<NodeChange>> =>
  layer.whole ?? { ...layer.node.rec, ...(layer as DocNode).over }

/** A picture of a layer in words: what is on its way is noted where it is seen. */
export function stillOf(layer: Layer, shifts: Shifts, motions: Motions, parent: Still | null = null): Still {
  const { size } = layer.laid
  // the outermost stands wherever its picture is put
  const transform = parent ? placeWithin(layer) : IDENTITY
  const by = parent && shifts.of(layer)
  const target = {
    fields: fieldsOf(layer),
    laid: { size, transform: by ? moved(transform, by.x, by.y) : transform },
  }
  const seen = motions.seen(layer, target.laid)
  const still = new Still(layer, parent, seen?.fields ?? target.fields, seen?.laid ?? target.laid, target)
  still.children = layer.children
    .filter((child) => child.get('visible'))
    .map((child) => stillOf(child, shifts, motions, still))
  return still
}

/** Boxes and frames can become each other. */
const kindOf = ({ node }: Layer) => (isFrame(node) || isRectangle(node.type) ? 'box' : node.type)

const keyOf = (layer: Layer) => `${kindOf(layer)} ${effectiveKey(layer.node.rec)}`

/** Names with their place among equal ones. */
function namesOf(layers: readonly Layer[]): string[] {
  const counts = new Map<string, number>()
  return layers.map((layer) => {
    const name = `${kindOf(layer)} ${layer.node.rec.name ?? ''}`
    const place = counts.get(name) ?? 0
    counts.set(name, place + 1)
    return `${place} ${name}`
  })
}

/** Finds each layer's picture of before: by its key, else by its name and its place among equal names. */
export function pairs(old: readonly Still[], fresh: readonly Layer[]): Map<Layer, Still> {
  const found = new Map<Layer, Still>()
  const taken = new Set<Still>()
  const match = (from: readonly string[], to: readonly string[]) => {
    const free = new Map(from.flatMap((name, i) => (taken.has(old[i]!) ? [] : [[name, old[i]!] as const])))
    for (const [i, layer] of fresh.entries()) {
      const still = found.has(layer) ? undefined : free.get(to[i]!)
      if (!still) continue
      free.delete(to[i]!)
      taken.add(still)
      found.set(layer, still)
    }
  }
  match(old.map(keyOf), fresh.map(keyOf))
  if (found.size < fresh.length) match(namesOf(old), namesOf(fresh))
  return found
}
