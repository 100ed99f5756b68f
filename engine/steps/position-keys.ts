import { keyAfter, keyBetween, keysBetween } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'

/**
 * Maximum length of a position key, which determines a node's order among its siblings. Keys become so long after
 * thousands of insertions at the same index. The siblings then get new, short keys.
 */
const MAX_KEY_LENGTH = 64

/**
 * Matches keys of printable ASCII characters. Files of other programs can contain other keys, and no new key can be
 * computed between those.
 */
const VALID_KEY = /^[ -~]*$/

/**
 * The number of different characters in position keys. If more nodes than this are appended one after another, their
 * keys become longer.
 */
const KEY_DIGIT_COUNT = 94

/**
 * Returns keys for inserting many nodes at once, between the keys of the neighbours `low` and `high`. At the beginning
 * or end of a list, where one neighbour is missing, the keys are limited to a small range. Otherwise, they would become
 * longer and longer.
 */
function manyShortKeys(low: string, high: string | null, count: number): string[] {
  if (low === '') return keysBetween(high === null ? '!' : keyBetween('', high, 'HIGH'), high ?? '~', count)
  return keysBetween(low, high ?? keyAfter(low), count)
}

/**
 * Returns position keys for `count` new children that are inserted at `index` among `siblings`. Null if no keys fit
 * between those of the neighbours.
 */
export function tryCreatePositionKeys(
  siblings: readonly DocNode[],
  index: number,
  count: number,
): string[] | null {
  const at = Math.max(0, Math.min(index, siblings.length))
  const keyOf = (i: number) => siblings[i]?.rec.parentIndex?.position ?? ''
  return tryKeysBetween(at > 0 ? keyOf(at - 1) : '', at < siblings.length ? keyOf(at) : null, count)
}

function tryKeysBetween(low: string, high: string | null, count: number): string[] | null {
  const fits = high === null || (low < high && high.trimEnd() !== '' && low.trimEnd() !== high.trimEnd())
  if (!fits || !VALID_KEY.test(low + (high ?? ''))) return null
  if (low.length >= MAX_KEY_LENGTH || (high?.length ?? 0) >= MAX_KEY_LENGTH) return null
  const keys = count > KEY_DIGIT_COUNT ? manyShortKeys(low, high, count) : keysBetween(low, high, count)
  return keys.every((key) => key.length <= MAX_KEY_LENGTH) ? keys : null
}

/**
 * Returns position keys for `count` new children at `index`, like `tryCreatePositionKeys`, but always succeeds. If no
 * keys fit, because other clients have created equal ones, some siblings get new keys first. These should be as few as
 * possible, since other users may be inserting layers next to them by their old keys.
 */
export function allocatePositionKeys(
  doc: Doc,
  siblings: readonly DocNode[],
  index: number,
  count: number,
): string[] {
  const free = tryCreatePositionKeys(siblings, index, count)
  if (free) return free
  const at = Math.max(0, Math.min(index, siblings.length))
  const keyOf = (node: DocNode | undefined) => node?.rec.parentIndex?.position ?? ''
  const rekey = (nodes: readonly DocNode[], keys: readonly string[]) =>
    doc.batch(() => {
      for (const [i, node] of nodes.entries())
        doc.setFields(node, { parentIndex: { guid: node.rec.parentIndex!.guid, position: keys[i]! } })
    })
  const low = keyOf(siblings[at - 1])
  let end = at
  while (end < siblings.length && keyOf(siblings[end]) === low) end++
  if (low && end > at) {
    const keys = tryKeysBetween(
      low,
      end < siblings.length ? keyOf(siblings[end]) : keyAfter(low),
      count + end - at,
    )
    if (keys) {
      rekey(siblings.slice(at, end), keys.slice(count))
      return keys.slice(0, count)
    }
  }
  const fresh = keysBetween('!', '~', siblings.length + count)
  const placed = fresh.splice(at, count)
  rekey([...siblings], fresh)
  return placed
}
