import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../../engine/fixture.ts'
import { readUnits } from '../../../../shared/dev/units.ts'
import { codeOf } from './copy-code.ts'

test('code of a frame, with all that shows in it, in each language', async () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', name: 'Card */ body { }' }),
      layer('1:2', '1:1', '!', { name: 'Hidden', visible: false, type: 'FRAME' }),
      layer('1:3', '1:2', '!', { name: 'In hidden' }),
      layer('1:4', '1:1', '"', { name: 'Shown' }),
    ),
  )
  const all = await codeOf(engine, ['1:1'], 'css-all')
  expect(all.match(/^\/\*.*/gm)).toEqual(['/* Card * / body { } */', '/* Shown */'])
  // who asks for a hidden layer gets it
  expect(await codeOf(engine, ['1:2'], 'css-all')).toMatch(/^\/\* Hidden \*\/\n/)
  // what is copied along counts from the layer that holds it; alone it would say nothing
  expect(all.match(/position: \w+/g)).toEqual(['position: relative', 'position: absolute'])
  expect(await codeOf(engine, ['1:1'], 'css')).not.toContain('position')
  expect(await codeOf(engine, ['1:1'], 'css')).toContain('width: 100px;')
  expect(await codeOf(engine, ['1:1'], 'ios')).toContain('.frame(')
  expect(await codeOf(engine, ['1:1'], 'android')).toContain('Modifier')
  expect(await codeOf(engine, ['9:9'], 'css')).toBe('')
  const units = readUnits('{"unit":{"css":"rem"}}')
  expect(await codeOf(engine, ['1:1'], 'css', units)).toContain('width: 6.25rem;')
})
