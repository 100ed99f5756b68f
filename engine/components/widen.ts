import { isComponentSet } from '../../src/shared/document/kinds.ts'
import { isLooseSet, makeRoom } from '../commands/aside.ts'
import type { DocNode } from '../doc/node.ts'
import type { Notes } from '../hooks.ts'
import type { Write } from '../steps/write.ts'
import { variantsIn } from './mains.ts'

/**
 * Variants that follow their content may have grown by a step: the others make room, and their set reaches around all.
 * A size that somebody gave by hand is recorded already, and moves nothing. True when anything moved.
 */
export function widenSets(write: Write, written: Notes): boolean {
  const grown = new Map<DocNode, Set<DocNode>>()
  written.forEach((_, node) => {
    // what lies on no page may lie in a circle
    if (!node.page) return
    for (let up: DocNode | null = node; up; up = up.parent) {
      const set = up.parent
      if (!set || !isComponentSet(set)) continue
      // a variant that was flattened or cut leaves a plain layer in its set
      if (up.rec.type !== 'SYMBOL') return
      if (!written.get(up)?.created && isLooseSet(set) && growthOf(up).isAny)
        grown.set(set, (grown.get(set) ?? new Set()).add(up))
      return
    }
  })
  for (const [set, variants] of grown) {
    for (const variant of variants) pushOthers(write, set, variant)
    makeRoom(write, set, variantsIn(set))
  }
  return grown.size > 0
}

/** What layout adds to the recorded size. */
function growthOf({ rec, laid }: DocNode) {
  const x = Math.max(0, laid.size.x - (rec.size?.x ?? 0))
  const y = Math.max(0, laid.size.y - (rec.size?.y ?? 0))
  return { x, y, isAny: x > 0.01 || y > 0.01 }
}

/** Variants that lay on the right or below go as far as this one grew there. */
function pushOthers(write: Write, set: DocNode, variant: DocNode) {
  const by = growthOf(variant)
  const { m02: left, m12: top } = variant.transform
  const right = left + (variant.rec.size?.x ?? 0)
  const bottom = top + (variant.rec.size?.y ?? 0)
  for (const other of variantsIn(set)) {
    if (other === variant) continue
    const { transform } = other
    const x = transform.m02 >= right ? by.x : 0
    const y = transform.m12 >= bottom ? by.y : 0
    if (x || y)
      write.set(other, { transform: { ...transform, m02: transform.m02 + x, m12: transform.m12 + y } })
  }
}
