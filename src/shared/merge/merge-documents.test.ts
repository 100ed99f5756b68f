/*
 * Merges many pairs of randomly edited documents and checks rules that must hold for every pair,
 * instead of exact results. The batch has to lead to the same document as the merge itself,
 * parents have to exist, and a change in just one file must pass without conflicts. The seed is
 * part of the failure messages, so a failing pair can be created again.
 */
import { describe, expect, it } from 'vitest'
import type { NodeTable } from '../document/index.ts'
import { compareDocuments, type MergeInput, mergeDocuments } from './index.ts'
import { parentKeyOf } from './merged-document.ts'
import { cloneWithRandomEdits, createSeededRandom, createTestDocument } from './test-documents.ts'

const base = createTestDocument()
const differences = (a: NodeTable, b: NodeTable) => [...compareDocuments(a, b).deltas.values()]
/**
 * Merges once without decisions to learn the conflict ids, then chooses the same side for each.
 * This works because a second merge of the same input gives the same ids.
 */
const picks = (input: MergeInput, side: 'main' | 'branch') =>
  Object.fromEntries(mergeDocuments(input).result.conflicts.map(({ id }) => [id, side]))

describe('merging random edits', () => {
  // in the last one, layers of a dissolved frame are moved into each other
  const seeds = [...Array(150).keys(), 987]
  const rounds = seeds.map((seed) => {
    // Both files draw from one generator, so main has to be created before the branch for a seed
    // to give the same pair again.
    const random = createSeededRandom(seed)
    // The last argument is 1 to 14 here and 1 to 11 for the branch. Seed 987 gives 8 and 9.
    const main = cloneWithRandomEdits(base, 2, random, 1 + (seed % 14))
    const branch = cloneWithRandomEdits(base, 3, random, 1 + (seed % 11))
    return { seed, main, branch }
  })

  it('creates a valid document, which the batch also produces, whichever side is chosen', () => {
    for (const { seed, main, branch } of rounds) {
      for (const direction of ['merge', 'update'] as const) {
        const input = { base, main, branch, direction }
        for (const side of [null, 'main', 'branch'] as const) {
          const resolutions = side && picks(input, side)
          const { result, merged } = mergeDocuments({ ...input, resolutions })
          const where = `seed ${seed}, ${direction}, ${side}`
          const whole = merged.toTable()
          // Applying the batch changes a table, so this works on a copy of the receiving file and
          // leaves the pair intact for the next rounds.
          const head = (direction === 'merge' ? main : branch).clone()
          const report = head.apply(result.batch)
          expect(differences(head, whole), where).toEqual([])
          // The batch must fit the receiving file exactly, without changes to missing nodes,
          // needless removals or bad blob references.
          expect([report.missing, report.ignoredRemoves, report.badBlobRefs], where).toEqual([[], 0, 0])
          for (const [key, node] of whole.nodes)
            if (key !== '0:0') expect(whole.nodes.has(parentKeyOf(node)!), `${where}: ${key}`).toBe(true)
          expect(result.unresolved.length, where).toBe(side ? 0 : result.conflicts.length)
          // Merging again must give an equal result, which also shows that the first run didn't
          // change its input.
          expect(mergeDocuments({ ...input, resolutions }).result, where).toEqual(result)
        }
      }
    }
  })

  it('takes all changes if only one file was changed', () => {
    for (const { seed, main, branch } of rounds) {
      const taken = mergeDocuments({ base, main: base, branch, direction: 'merge' })
      expect(differences(taken.merged.toTable(), branch), `seed ${seed}`).toEqual([])
      expect(taken.result.conflicts).toEqual([])
      // The main file receives here and the branch brings nothing new, so there is nothing to
      // apply or review.
      const left = mergeDocuments({ base, main, branch: base, direction: 'merge' }).result
      expect([left.batch.nodeChanges, left.chunks, left.conflicts], `seed ${seed}`).toEqual([[], [], []])
    }
  })

  it('gives the same layers in both directions', () => {
    // if layers were moved into each other, the receiving file's positions stay, so the result depends on the direction
    for (const { seed, main, branch } of rounds.slice(0, -1)) {
      const input = { base, main, branch }
      const [there, back] = (['merge', 'update'] as const).map((direction) => {
        const resolutions = picks({ ...input, direction }, 'branch')
        const whole = mergeDocuments({ ...input, direction, resolutions }).merged.toTable()
        // Sorted, because the order of the nodes in the table doesn't matter. A missing opacity
        // means 1.
        return [...whole.nodes].map(([key, { name, opacity = 1 }]) => `${key} ${name} ${opacity}`).sort()
      })
      expect(there, `seed ${seed}`).toEqual(back)
    }
  })
})
