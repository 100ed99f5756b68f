/*
 * Compares the number of tracked inner layers before and after a `glance` read, then overrides a
 * title and reads again.
 */
import { expect, test } from 'vitest'
import { createTestCards, requireLayerByName } from '../components/fixture.ts'
import { testEngine } from '../fixture.ts'
import { hooks } from '../hooks.ts'

test('reading with `glance` returns the overridden values of an instance without tracking its layers', () => {
  const engine = testEngine()
  const [card] = createTestCards(engine).cards as [string]
  const noted = () => [...hooks.trackedInnerLayers(engine.it.doc.layer(card)!.node)].length
  // Must be counted before the first call of `titles`, which does the reading.
  const before = noted()
  const titles = () =>
    engine
      .readNodes([card], { subtree: true, glance: true })
      .flatMap(({ textData }) => textData?.characters ?? [])
  expect(titles()).toContain('A card')
  // Checked before `setProps`, so that only the read can have changed the count.
  expect(noted()).toBe(before)
  engine.setProps([requireLayerByName(engine, card, 'Title').guid], { textData: { characters: 'Mine' } })
  expect(titles()).toContain('Mine')
})
