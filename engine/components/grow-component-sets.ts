import { isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import { growToContain, isSetWithoutAutoLayout } from '../commands/free-space.ts'
import type { DocNode } from '../doc/node.ts'
import type { ChangeLog } from '../hooks.ts'
import type { Write } from '../steps/write.ts'
import { variantsIn } from './main-components.ts'

/**
 * Makes room for variants that have grown with their content during an undo step. Moves the other variants away and
 * enlarges the component set. Ignores variants that the user has resized, as their new size is already in their record.
 * Returns whether anything was moved.
 */
export function growComponentSets(write: Write, changes: ChangeLog): boolean {
  const grown = new Map<DocNode, Set<DocNode>>()
  changes.forEach((_, node) => {
    // a node that isn't on any page can be its own ancestor, which would make the loop below endless
    if (!node.page) return
    for (let up: DocNode | null = node; up; up = up.parent) {
      const set = up.parent
      if (!set || !isComponentSet(set)) continue
      // flattening or cutting a variant can leave an ordinary layer in its set
      if (up.rec.type !== 'SYMBOL') return
      if (!changes.get(up)?.created && isSetWithoutAutoLayout(set) && growthByLayout(up).isAny)
        grown.set(set, (grown.get(set) ?? new Set()).add(up))
      return
    }
  })
  for (const [set, variants] of grown) {
    makeRoomForGrownVariants(write, set, variants)
    growToContain(write, set, variantsIn(set))
  }
  return grown.size > 0
}

/** Returns how much larger a variant is after layout than the size in its record. */
function growthByLayout({ rec, laid }: DocNode) {
  const x = Math.max(0, laid.size.x - (rec.size?.x ?? 0))
  const y = Math.max(0, laid.size.y - (rec.size?.y ?? 0))
  return { x, y, isAny: x > 0.01 || y > 0.01 }
}

/**
 * Moves variants to the right and down, so that they keep their distance from variants that have grown. If several
 * variants in a column or row have grown, only the largest growth counts.
 */
function makeRoomForGrownVariants(write: Write, set: DocNode, grown: ReadonlySet<DocNode>) {
  const variants = variantsIn(set)
  const across = distancesToMove('x', variants, grown)
  const down = distancesToMove('y', variants, grown)
  for (const variant of variants) {
    const [x, y] = [across.get(variant)!, down.get(variant)!]
    const { transform } = variant
    if (x || y)
      write.set(variant, { transform: { ...transform, m02: transform.m02 + x, m12: transform.m12 + y } })
  }
}

/** Returns how far each variant must move along an axis to keep its distance from the grown variants before it. */
function distancesToMove(axis: 'x' | 'y', variants: readonly DocNode[], grown: ReadonlySet<DocNode>) {
  const start = ({ transform }: DocNode) => (axis === 'x' ? transform.m02 : transform.m12)
  const end = (variant: DocNode) => start(variant) + (variant.rec.size?.[axis] ?? 0)
  const ends = [...grown].sort((a, b) => end(a) - end(b))
  const pushes = new Map<DocNode, number>()
  let push = 0
  let passed = 0
  for (const variant of [...variants].sort((a, b) => start(a) - start(b))) {
    for (; passed < ends.length && end(ends[passed]!) <= start(variant); passed++) {
      const before = ends[passed]!
      push = Math.max(push, (pushes.get(before) ?? 0) + growthByLayout(before)[axis])
    }
    pushes.set(variant, push)
  }
  return pushes
}
