import { sameValue } from '../../src/shared/document/index.ts'
import { boundsOf, contains } from '../../src/shared/geometry/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { drawnBounds } from '../look/bounds.ts'
import { scopeAt } from '../variables/scope.ts'
import type { Content } from './content.ts'
import { bodyOfInstance, expansionOf } from './instances.ts'

/**
 * So many copies that differ from their component are looked into between two reports of changes. The others show what
 * they did before until there is nothing else to do: a change in their component mustn't build thousands in one frame.
 */
const MOST_AT_ONCE = 100

/** How many that were, by the changes to be reported. */
const looked = new WeakMap<object, number>()

interface Answer {
  content: Content
  size: Vector
  box: Box
}

/** What instances show outside their boxes, either as painted or as lines, of which nothing is cut off. */
class Overhangs {
  readonly #mains = new WeakMap<DocNode, { look: number; sticksOut: boolean }>()
  readonly #boxes = new WeakMap<Layer, { rev: number; box: Box }>()
  readonly #last = new WeakMap<DocNode, Answer>()

  constructor(readonly lines: boolean) {}

  /** Whether any layer of a component reaches beyond its box. Most don't, and instances needn't be built to know. */
  #sticksOut(main: DocNode): boolean {
    const known = this.#mains.get(main)
    if (known?.look === main.look) return known.sticksOut
    const room = { x: -0.5, y: -0.5, width: main.size.x + 1, height: main.size.y + 1 }
    const answer = main.nodes.some((child) => {
      if (!this.lines && !child.get('visible')) return false
      const { x, y, width, height } = drawnBounds(child, this.lines)
      return !contains(room, boundsOf(child.transform, x, y, width, height))
    })
    this.#mains.set(main, { look: main.look, sticksOut: answer })
    return answer
  }

  of(instance: DocNode): Box | null {
    const { content } = expansionOf(instance)
    if (!content) return null
    // what plays may leave its box
    if (!instance.phase && !this.#sticksOut(content.main.node)) {
      if (!differs(instance, content)) return null
      const last = this.#last.get(instance)
      if (!content.laidOut(instance.size)) {
        if (last && isStill(last, instance, content)) return last.box
        if (!mayLook(instance)) return last?.box ?? null
      }
    }
    return this.#look(instance, content)
  }

  /** Looks at one of the many that had to wait. Answers whether it shows something else than was said. */
  isOther(instance: DocNode): boolean {
    const { content } = expansionOf(instance)
    const last = this.#last.get(instance)?.box ?? null
    return !!content && !sameValue(this.#look(instance, content), last)
  }

  #look(instance: DocNode, content: Content): Box | null {
    const box = this.#measure(instance)
    if (box) this.#last.set(instance, { content, size: instance.size, box })
    return box
  }

  #measure(instance: DocNode): Box | null {
    const root = bodyOfInstance(instance)?.root
    if (!root) return null
    // what fills its slots changes without the others
    const known = instance.nodes.length ? undefined : this.#boxes.get(root)
    if (known?.rev === root.rev) return known.box
    const box = drawnBounds(root, this.lines)
    this.#boxes.set(root, { rev: root.rev, box })
    return box
  }
}

/** Whether an instance shows more than its component, or less room for it: what lies in that says nothing about this one. */
function differs({ size }: DocNode, content: Content): boolean {
  const { assigned, levels, main } = content
  const { x, y } = main.node.size
  return levels.length > 0 || assigned.size > 0 || size.x !== x || size.y !== y || isInOtherMode(content)
}

const inOtherModes = new WeakMap<Content, boolean>()

/** Words and sizes may be others there, as in another language. */
function isInOtherMode(content: Content): boolean {
  let answer = inOtherModes.get(content)
  if (answer === undefined) {
    const { main, place } = content
    const own = scopeAt(main.node, main.node.doc)
    answer = main.collections.some((id) => !sameValue(place.scope.choice(id)?.mode, own.choice(id)?.mode))
    inOtherModes.set(content, answer)
  }
  return answer
}

const isStill = ({ content, size }: Answer, instance: DocNode, now: Content) =>
  content === now && size.x === instance.size.x && size.y === instance.size.y && !instance.nodes.length

function mayLook(instance: DocNode): boolean {
  const { changes, unsure } = instance.doc
  const count = looked.get(changes) ?? 0
  if (count >= MOST_AT_ONCE) unsure.add(instance)
  else looked.set(changes, count + 1)
  return count < MOST_AT_ONCE
}

const painted = new Overhangs(false)
const drawn = new Overhangs(true)

const overhangs = (lines: boolean) => (lines ? drawn : painted)

/** The box of all that an instance shows when nothing cuts it off; null when its own box holds that. */
export const overhang = (instance: DocNode, lines: boolean): Box | null => overhangs(lines).of(instance)

export const hasOtherOverhang = (instance: DocNode, lines: boolean): boolean =>
  overhangs(lines).isOther(instance)
