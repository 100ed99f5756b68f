// Merging two valid layer trees can produce an invalid one. This file ensures that every layer has a parent, that no
// layer contains itself, and that siblings have different positions.
import {
  compareGuids,
  comparePositionKeys,
  type GuidText,
  guidKey,
  keyBetween,
  type NodeChange,
} from '../schema/index.ts'
import { copyPosition } from './merge-node.ts'
import type { MergeRole, MergeState } from './merge-state.ts'
import { parentKeyOf } from './merged-document.ts'
import { findParentCycle } from './validate-merge.ts'

const MAX_ROUNDS = 8

export function finalizePositions(state: MergeState) {
  for (const [key, role] of state.places) applyPositionFrom(state, key, role)
  breakParentCycles(state)
  for (let round = 0; round < MAX_ROUNDS && reparentOrphans(state); round++) breakParentCycles(state)
  makeOrderKeysUnique(state)
}

function applyPositionFrom(state: MergeState, key: GuidText, role: MergeRole) {
  const [record, there] = [state.merged.get(key), state.importRecord(state.tables[role], key)]
  if (!record || !there) return
  const placed = { ...record }
  copyPosition(placed as Record<string, unknown>, there)
  state.merged.set(key, placed)
  if (role === 'source') state.nodesMovedBySource.add(key)
  else state.nodesMovedBySource.delete(key)
}

/**
 * Resolves loops, which occur if one file moved layer A into B and the other moved B into A. The target file's
 * positions stay.
 */
function breakParentCycles(state: MergeState) {
  for (const key of [...state.merged.changedNodes.keys()]) {
    for (const member of findParentCycle(state.merged, key) ?? [])
      if (state.tables.target.nodes.has(member)) applyPositionFrom(state, member, 'target')
  }
}

/** Moves every layer whose parent was removed to another parent. Returns true if there were such layers. */
function reparentOrphans(state: MergeState): boolean {
  const { merged } = state
  const orphans = new Set<GuidText>()
  for (const [key, record] of merged.changedNodes) {
    if (record === null) for (const child of merged.childrenOf(key)) orphans.add(child)
    else if (record.parentIndex && !merged.has(guidKey(record.parentIndex.guid))) orphans.add(key)
  }
  for (const key of orphans) {
    const roles: MergeRole[] = ['target', 'source']
    const home = roles.find((role) => {
      const parent = parentKeyOf(state.tables[role].nodes.get(key))
      return parent !== undefined && merged.has(parent) && !isSelfOrDescendantOf(state, parent, key)
    })
    if (home) applyPositionFrom(state, key, home)
    else state.restoreWithAncestors(parentKeyOf(merged.get(key))!, state.tables.target)
  }
  return orphans.size > 0
}

function isSelfOrDescendantOf({ merged }: MergeState, key: GuidText, ancestorKey: GuidText): boolean {
  const seen = new Set<GuidText>()
  for (
    let at: GuidText | undefined = key;
    at !== undefined && !seen.has(at);
    at = parentKeyOf(merged.get(at))
  ) {
    if (at === ancestorKey) return true
    seen.add(at)
  }
  return false
}

/** Gives siblings different order keys. Two siblings can have the same key if one of them comes from the other file. */
function makeOrderKeysUnique(state: MergeState) {
  const { merged } = state
  const parents = new Set([...state.nodesMovedBySource].map((key) => parentKeyOf(merged.get(key))))
  for (const parent of parents) {
    if (parent === undefined) continue
    const siblings = [...merged.childrenOf(parent)].map((key) => ({ key, node: merged.get(key)! }))
    siblings.sort(
      (a, b) =>
        comparePositionKeys(orderKeyOf(a.node), orderKeyOf(b.node)) ||
        Number(state.nodesMovedBySource.has(a.key)) - Number(state.nodesMovedBySource.has(b.key)) ||
        compareGuids(a.node.guid!, b.node.guid!),
    )
    let last: string | undefined
    for (const [i, { key, node }] of siblings.entries()) {
      let position = orderKeyOf(node)
      if (last !== undefined && position <= last && state.nodesMovedBySource.has(key)) {
        const above = siblings.slice(i + 1).find((each) => orderKeyOf(each.node) > last!)
        position = tryOrderKeyBetween(last, above && orderKeyOf(above.node)) ?? position
        merged.set(key, { ...node, parentIndex: { ...node.parentIndex!, position } })
      }
      last = position
    }
  }
}

const orderKeyOf = (node: NodeChange) => node.parentIndex?.position ?? ''

/**
 * Returns an order key between two others. Returns undefined if there is no such key, which can happen with keys from
 * other programs. Siblings then keep the same key, which does no harm.
 */
function tryOrderKeyBetween(low: string, high: string | undefined): string | undefined {
  try {
    return keyBetween(low, high ?? null)
  } catch {
    return undefined
  }
}
