import { keyAfter, keyBetween, keysBetween } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'

/** Longer keys are a sign of thousands of insertions at one place: the siblings get fresh ones. */
const LONGEST_KEY = 64

/** Other programs' files may bring keys of letters that none is made of here. */
const SOUND = /^[ -~]*$/

/** Of so many keys one after another at the end of a list, the last is a character longer than the first. */
const DIGITS = 94

/** Many keys that stay short where nothing lies on one side: there they all go in front of the next single one. */
function keysWithin(low: string, high: string | null, count: number): string[] {
  if (low === '') return keysBetween(high === null ? '!' : keyBetween('', high, 'HIGH'), high ?? '~', count)
  return keysBetween(low, high ?? keyAfter(low), count)
}

/** Keys for `count` new children in front of the first `index` ones of `siblings`; null where nothing fits between. */
export function freeKeys(siblings: readonly DocNode[], index: number, count: number): string[] | null {
  const at = Math.max(0, Math.min(index, siblings.length))
  const keyOf = (i: number) => siblings[i]?.rec.parentIndex?.position ?? ''
  return keysThatFit(at > 0 ? keyOf(at - 1) : '', at < siblings.length ? keyOf(at) : null, count)
}

function keysThatFit(low: string, high: string | null, count: number): string[] | null {
  const fits = high === null || (low < high && high.trimEnd() !== '' && low.trimEnd() !== high.trimEnd())
  if (!fits || !SOUND.test(low + (high ?? ''))) return null
  if (low.length >= LONGEST_KEY || (high?.length ?? 0) >= LONGEST_KEY) return null
  const keys = count > DIGITS ? keysWithin(low, high, count) : keysBetween(low, high, count)
  return keys.every((key) => key.length <= LONGEST_KEY) ? keys : null
}

/**
 * The same in any case: peers produce equal keys daily, and nothing fits between those; then siblings get fresh keys
 * first. As few as can be: what a colleague adds meanwhile has its place by the keys that the others had.
 */
export function placeKeys(doc: Doc, siblings: readonly DocNode[], index: number, count: number): string[] {
  const free = freeKeys(siblings, index, count)
  if (free) return free
  const at = Math.max(0, Math.min(index, siblings.length))
  const keyOf = (node: DocNode | undefined) => node?.rec.parentIndex?.position ?? ''
  const rekey = (nodes: readonly DocNode[], keys: readonly string[]) =>
    doc.batch(() => {
      for (const [i, node] of nodes.entries())
        doc.assign(node, { parentIndex: { guid: node.rec.parentIndex!.guid, position: keys[i]! } })
    })
  const low = keyOf(siblings[at - 1])
  let end = at
  while (end < siblings.length && keyOf(siblings[end]) === low) end++
  if (low && end > at) {
    const keys = keysThatFit(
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
