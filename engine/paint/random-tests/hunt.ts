import type { EngineNodeChange } from '../../../src/shared/schema/index.ts'
import { random } from '../../fixture.ts'
import { createRandomDocument, createRandomSteps } from './actions.ts'
import { Dice } from './layers.ts'
import { type Call, type Fault, findFault, findFaultInPlay, openStage, type Play, perform } from './play.ts'

export interface Found {
  fault: Fault
  play: Play
}

/**
 * Searches for painting faults: performs random actions until the canvas looks different from that of a newly opened
 * copy of the document. Returns the fault with the steps that lead to it. Returns null after `maxSteps` steps or at the
 * time `deadline`.
 */
export function findRandomFault(
  seed: number,
  maxSteps: number,
  deadline = Number.POSITIVE_INFINITY,
): Found | null {
  const d = new Dice(random(seed))
  const play: Play = { layers: createRandomDocument(d), steps: [], pace: d.of([0.01, 0.01, 0.3, 4]) }
  const stage = openStage(play)
  try {
    stage.paintUntilDone()
    const first = findFault(stage, -1)
    if (first) return { fault: first, play }
    while (play.steps.length < maxSteps && Date.now() < deadline)
      for (const calls of createRandomSteps(d, stage)) {
        const step: Call[] = [['ids', 1000 + play.steps.length], ...calls]
        play.steps.push(step)
        perform(stage, step)
        const fault = findFault(stage, play.steps.length - 1)
        if (fault) return { fault, play }
      }
    return null
  } finally {
    stage.end()
  }
}

const kindOf = (fault: Fault | null) => fault?.what.split(':')[0]

/**
 * Reduces a failing run to a minimal one: removes steps, calls, layers and fields as long as the same kind of fault
 * remains.
 */
export function shrink({ fault, play }: Found, deadline: number): Found {
  const kind = kindOf(fault)
  let best: Found = { fault, play: { ...play, steps: play.steps.slice(0, fault.step + 1) } }
  // Comparing after every step is slow. So do it only if comparing after the last step doesn't reveal the fault.
  const onlyLast = kindOf(findFaultInPlay(best.play, true)) === kind
  const attempt = (smaller: Play): boolean => {
    if (Date.now() > deadline) return false
    let found: Fault | null = null
    try {
      found = findFaultInPlay(smaller, onlyLast)
    } catch {}
    if (!found || kindOf(found) !== kind) return false
    smaller.steps.length = found.step + 1
    best = { fault: found, play: smaller }
    return true
  }
  /**
   * Shortens a list of the failing run, by removing ranges of entries as long as the fault remains. Tries long ranges
   * first.
   */
  const cut = <T>(list: () => readonly T[], put: (list: T[]) => Play) => {
    for (let size = Math.ceil(list().length / 2); size >= 1; size = size > 1 ? Math.ceil(size / 2) : 0)
      for (let at = list().length - size; at >= 0; at -= size)
        attempt(put([...list().slice(0, at), ...list().slice(at + size)]))
  }
  const { error } = console
  console.error = () => {}
  for (let before = ''; before !== (before = JSON.stringify(best.play)); ) {
    const { play } = best
    if (play.pace !== 0.01) attempt({ ...play, pace: 0.01 })
    cut(
      () => best.play.steps.slice(0, -1),
      (steps) => ({ ...best.play, steps: [...steps, best.play.steps.at(-1)!] }),
    )
    for (let i = 0; i < best.play.steps.length; i++)
      cut(
        () => best.play.steps[i]!,
        (calls) => ({ ...best.play, steps: best.play.steps.with(i, calls) }),
      )
    cut(
      () => best.play.layers,
      (layers) => ({ ...best.play, layers: layers.filter(hasAllAncestors) }),
    )
    removeUnneededParts(
      () => best.play,
      (smaller) => attempt(smaller),
    )
  }
  console.error = error
  return best
}

/** Whether all ancestors of a layer are still in the list. Layers whose parent was removed must be removed too. */
function hasAllAncestors(
  { parentIndex }: EngineNodeChange,
  _: number,
  layers: readonly EngineNodeChange[],
): boolean {
  const parent = parentIndex && layers.find(({ guid }) => guid === parentIndex.guid)
  return !parentIndex || (!!parent && hasAllAncestors(parent, _, layers))
}

/** Shrinks a failing run further, by removing single fields, list entries and characters at any depth. */
function removeUnneededParts(play: () => Play, attempt: (smaller: Play) => boolean) {
  const visit = (path: (string | number)[]) => {
    const value = path.reduce<unknown>((at, key) => (at as never)[key], play())
    if (typeof value !== 'object' || value === null) return
    for (const key of Object.keys(value).reverse()) {
      const inCall = path[0] === 'steps' && path.length === 3
      if (!inCall && path.length > 1 && !KEPT.has(key)) {
        const smaller = structuredClone(play())
        const holder = path.reduce<unknown>((at, each) => (at as never)[each], smaller)
        if (Array.isArray(holder)) holder.splice(Number(key), 1)
        else delete (holder as Record<string, unknown>)[key]
        if (attempt(smaller)) continue
      }
      visit([...path, key])
    }
  }
  for (const part of ['steps', 'layers'] as const) visit([part])
}

const KEPT = new Set([
  'guid',
  'phase',
  'type',
  'parentIndex',
  'position',
  'x',
  'y',
  'r',
  'g',
  'b',
  'a',
  'm00',
  'm01',
  'm02',
  'm10',
  'm11',
  'm12',
])
