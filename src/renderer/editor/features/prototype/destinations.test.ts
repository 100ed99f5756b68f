/*
 * Checks that `scrollDestinations` still reaches the end of a screen that is full of instances.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../../engine/fixture.ts'
import type { EditorController } from '../../controller/controller.ts'
import { scrollDestinations } from './destinations.ts'

test('lists a screen’s last section as a scroll target, even if the instances before it contain many layers', () => {
  // Nine instances with 50 layers each make 450 layers, more than the 300 that
  // `scrollDestinations` lists, so '1:3' is only found if layers inside instances are left out.
  const dots = Array.from({ length: 50 }, (_, i) => layer(`1:${100 + i}`, '1:1', `!${i + 10}`))
  const dishes = Array.from({ length: 9 }, (_, i) =>
    layer(`1:${10 + i}`, '1:2', `!${i}`, { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
  )
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL' }),
      ...dots,
      layer('1:2', '0:1', '"', { type: 'FRAME' }),
      ...dishes,
      layer('1:3', '1:2', '~', { name: 'Desserts' }),
    ),
  )
  // This path reads only `engine` from the controller, so a partial object is enough.
  const targets = scrollDestinations({ engine } as unknown as EditorController, '1:10')
  expect(targets.map(({ value }) => value)).toEqual([...dishes.map(({ guid }) => guid), '1:3'])
})
