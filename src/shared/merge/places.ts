// Two sound trees can make a broken one: this puts every layer somewhere, and each in a place of its own.
import {
  compareGuids,
  compareKeys,
  type GuidText,
  guidKey,
  keyBetween,
  type NodeChange,
} from '../schema/index.ts'
import { parentOf } from './merged-table.ts'
import { placeAs } from './node-merge.ts'
import type { Role, Run } from './run.ts'
import { findCycle } from './validate.ts'

const MOST_ROUNDS = 8

export function settlePlaces(run: Run) {
  for (const [key, role] of run.places) placeOn(run, key, role)
  breakCycles(run)
  for (let round = 0; round < MOST_ROUNDS && adoptOrphans(run); round++) breakCycles(run)
  separateEqualKeys(run)
}

function placeOn(run: Run, key: GuidText, role: Role) {
  const [record, there] = [run.merged.get(key), run.import(run.tables[role], key)]
  if (!record || !there) return
  const placed = { ...record }
  placeAs(placed as Record<string, unknown>, there)
  run.merged.set(key, placed)
  if (role === 'source') run.moved.add(key)
  else run.moved.delete(key)
}

/** One side moved A into B, the other B into A: the target's places stay. */
function breakCycles(run: Run) {
  for (const key of [...run.merged.over.keys()]) {
    for (const member of findCycle(run.merged, key) ?? [])
      if (run.tables.target.nodes.has(member)) placeOn(run, member, 'target')
  }
}

/** Answers whether there were any. */
function adoptOrphans(run: Run): boolean {
  const { merged } = run
  const orphans = new Set<GuidText>()
  for (const [key, record] of merged.over) {
    if (record === null) for (const child of merged.childrenOf(key)) orphans.add(child)
    else if (record.parentIndex && !merged.has(guidKey(record.parentIndex.guid))) orphans.add(key)
  }
  for (const key of orphans) {
    const roles: Role[] = ['target', 'source']
    const home = roles.find((role) => {
      const parent = parentOf(run.tables[role].nodes.get(key))
      return parent !== undefined && merged.has(parent) && !isWithin(run, parent, key)
    })
    if (home) placeOn(run, key, home)
    else run.restore(parentOf(merged.get(key))!, run.tables.target)
  }
  return orphans.size > 0
}

function isWithin({ merged }: Run, key: GuidText, layer: GuidText): boolean {
  const seen = new Set<GuidText>()
  for (let at: GuidText | undefined = key; at !== undefined && !seen.has(at); at = parentOf(merged.get(at))) {
    if (at === layer) return true
    seen.add(at)
  }
  return false
}

/** Layers that come from the other file can lie at the same place among their siblings as others here. */
function separateEqualKeys(run: Run) {
  const { merged } = run
  const parents = new Set([...run.moved].map((key) => parentOf(merged.get(key))))
  for (const parent of parents) {
    if (parent === undefined) continue
    const siblings = [...merged.childrenOf(parent)].map((key) => ({ key, node: merged.get(key)! }))
    siblings.sort(
      (a, b) =>
        compareKeys(positionOf(a.node), positionOf(b.node)) ||
        Number(run.moved.has(a.key)) - Number(run.moved.has(b.key)) ||
        compareGuids(a.node.guid!, b.node.guid!),
    )
    let last: string | undefined
    for (const [i, { key, node }] of siblings.entries()) {
      let position = positionOf(node)
      if (last !== undefined && position <= last && run.moved.has(key)) {
        const above = siblings.slice(i + 1).find((each) => positionOf(each.node) > last!)
        position = roomBetween(last, above && positionOf(above.node)) ?? position
        merged.set(key, { ...node, parentIndex: { ...node.parentIndex!, position } })
      }
      last = position
    }
  }
}

const positionOf = (node: NodeChange) => node.parentIndex?.position ?? ''

/** Keys of other programs may leave no room; equal ones are no fault. */
function roomBetween(low: string, high: string | undefined): string | undefined {
  try {
    return keyBetween(low, high ?? null)
  } catch {
    return undefined
  }
}
