import { boundsOf, contains } from '../../src/shared/geometry/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import type { Box, Layer } from '../layer.ts'
import { drawnBounds } from '../look/bounds.ts'
import { bodyOfInstance, expansionOf } from './instances.ts'

/** What instances show outside their boxes, either as painted or as lines, of which nothing is cut off. */
class Overhangs {
  readonly #mains = new WeakMap<DocNode, { look: number; sticksOut: boolean }>()
  readonly #boxes = new WeakMap<Layer, { rev: number; box: Box }>()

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
    const main = expansionOf(instance).content?.main.node
    // what plays may leave its box
    if (!main || (!instance.phase && !this.#sticksOut(main))) return null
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

const painted = new Overhangs(false)
const drawn = new Overhangs(true)

/** The box of all that an instance shows when nothing cuts it off; null when its own box holds that. */
export const overhang = (instance: DocNode, lines: boolean): Box | null =>
  (lines ? drawn : painted).of(instance)
