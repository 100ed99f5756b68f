import { boundsOf, contains } from '../doc/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import type { Box, Layer } from '../layer.ts'
import { drawnBounds } from '../look/bounds.ts'
import { bodyOfInstance, expansionOf } from './instances.ts'

const mains = new WeakMap<DocNode, { look: number; sticksOut: boolean }>()
const boxes = new WeakMap<Layer, { rev: number; box: Box }>()

/** Whether any layer of a component reaches beyond its box. Most don't, and instances needn't be built to know. */
function sticksOut(main: DocNode): boolean {
  const known = mains.get(main)
  if (known?.look === main.look) return known.sticksOut
  const room = { x: -0.5, y: -0.5, width: main.size.x + 1, height: main.size.y + 1 }
  const answer = main.nodes.some((child) => {
    const { x, y, width, height } = drawnBounds(child)
    return child.get('visible') && !contains(room, boundsOf(child.transform, x, y, width, height))
  })
  mains.set(main, { look: main.look, sticksOut: answer })
  return answer
}

/** The box of all that an instance shows when nothing cuts it off; null when its own box holds that. */
export function overhang(instance: DocNode): Box | null {
  const main = expansionOf(instance).content?.main.node
  if (!main || !sticksOut(main)) return null
  const root = bodyOfInstance(instance)?.root
  if (!root) return null
  // what fills its slots changes without the others
  const known = instance.nodes.length ? undefined : boxes.get(root)
  if (known?.rev === root.rev) return known.box
  const box = drawnBounds(root)
  boxes.set(root, { rev: root.rev, box })
  return box
}
