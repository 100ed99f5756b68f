import { transformedBounds } from '../../src/shared/geometry/matrix.ts'
import { E_INVALID, E_NOT_FOUND, E_READONLY, OK } from '../engine.ts'
import type { Hooks } from '../hooks.ts'
import { captureRecords, scaleLayer } from '../input/scale.ts'
import { highlightSpacing } from './spacing-handles.ts'

/**
 * The new position and size of one child when `adaptFrame` resizes its frame. The child is either scaled by `scale`, or
 * gets the size `w` × `h`. `x` and `y` are the top left corner of its bounding box.
 */
interface AdaptedChild {
  id: string
  x: number
  y: number
  scale?: number
  w?: number
  h?: number
}

export const layoutCalls = {
  adaptFrame(engine, ref, size, adaptedChildren) {
    const frame = engine.doc.node(ref)
    if (!frame) return E_NOT_FOUND
    if (engine.readOnly) return E_READONLY
    const moves = adaptedChildren as AdaptedChild[]
    if (!(size.x > 0 && size.y > 0) || moves.some(({ id }) => engine.doc.node(id)?.parent !== frame))
      return E_INVALID
    engine.steps.run('Resize', (write) => {
      write.setVisibleFields(frame, { size }, { keepChildren: true })
      for (const { id, x, y, scale = 1, w, h } of moves) {
        const child = engine.doc.node(id)
        if (!child) continue
        if (w !== undefined && h !== undefined) write.setVisibleFields(child, { size: { x: w, y: h } })
        else if (scale !== 1) scaleLayer(write, child, captureRecords(child), scale)
        engine.updateDerivedState()
        const { transform, size: now } = child.laid
        const box = transformedBounds(transform, 0, 0, now.x, now.y)
        write.set(child, {
          transform: { ...transform, m02: transform.m02 + x - box.x, m12: transform.m12 + y - box.y },
        })
      }
    })
    return OK
  },
  setSpacingHighlight: (it, mask) => highlightSpacing(it, mask),
} satisfies Hooks['calls']
