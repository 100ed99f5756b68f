/*
 * Follows one document through a delete, an undo, renames and a move, and expects the next layer
 * name after each step to go by the names that are on the page at that moment.
 */
import { expect, test } from 'vitest'
import { keysBetween } from '../../src/shared/schema/index.ts'
import { documentOf, layer, page, testEngine } from '../fixture.ts'
import { nextLayerName } from './free-name.ts'

/**
 * "90 copy 2" isn't a number, so that name doesn't count. Rectangle 60 lies on the other page
 * until its frame is moved.
 */
const design = documentOf(
  layer('5:1', '0:1', '!', { type: 'FRAME' }),
  ...['Rectangle 41', 'Rectangle 7', 'Rectangle 90 copy 2'].map((name, i) =>
    layer(`5:${i + 2}`, '5:1', `${i + 1}`, { name }),
  ),
  ...keysBetween('#', null, 3000).map((position, i) => layer(`6:${i}`, '0:1', position, { name: 'Dot' })),
  page('7:1', 'Other', '#'),
  layer('7:2', '7:1', '!', { type: 'FRAME' }),
  layer('7:3', '7:2', '!', { name: 'Rectangle 60' }),
)

test.each(['bytes', 'a message'])(
  'new names continue after the highest number on a page loaded from %s',
  (from) => {
    const engine = testEngine(design)
    if (from === 'bytes') engine.loadKiwi(engine.encodeDocumentKiwi())
    // Each call searches again, as `nextLayerName` keeps no count between calls.
    const next = () => nextLayerName(engine.it, 'Rectangle')
    expect(next()).toBe('Rectangle 42')
    engine.runCommand('DELETE', { refs: ['5:2'] })
    expect(next()).toBe('Rectangle 8')
    engine.undo()
    expect(next()).toBe('Rectangle 42')
    engine.setProps(['5:2'], { name: 'Photo' })
    expect(next()).toBe('Rectangle 8')
    engine.setProps(['6:9'], { name: 'Rectangle 12' })
    expect(next()).toBe('Rectangle 13')
    engine.moveNodes(['7:2'], '0:1', 0)
    expect(next()).toBe('Rectangle 61')
  },
)
