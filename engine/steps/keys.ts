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
  const low = at > 0 ? keyOf(at - 1) : ''
  const high = at < siblings.length ? keyOf(at) : null
  const fits = high === null || (low < high && high.trimEnd() !== '' && low.trimEnd() !== high.trimEnd())
  if (!fits || !SOUND.test(low + (high ?? ''))) return null
  if (low.length >= LONGEST_KEY || (high?.length ?? 0) >= LONGEST_KEY) return null
  const keys = count > DIGITS ? keysWithin(low, high, count) : keysBetween(low, high, count)
  return keys.every((key) => key.length <= LONGEST_KEY) ? keys : null
}

/**
 * The same in any case: peers produce equal keys daily, and nothing fits between those; then all siblings get fresh
 * keys first.
 */
export function placeKeys(doc: Doc, siblings: readonly DocNode[], index: number, count: number): string[] {
  const free = freeKeys(siblings, index, count)
  if (free) return free
  const fresh = keysBetween('!', '~', siblings.length + count)
  const placed = fresh.splice(Math.max(0, Math.min(index, siblings.length)), count)
  doc.batch(() => {
    for (const [i, node] of [...siblings].entries())
      doc.assign(node, { parentIndex: { guid: node.rec.parentIndex!.guid, position: fresh[i]! } })
  })
  return placed
}
