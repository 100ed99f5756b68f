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

test('code of a document in Display P3 says the colours that its canvas shows', async () => {
  const color = (r: number, g: number, b: number) => ({ r, g, b, a: 1 })
  const fill = (paint: object) => ({ fillPaints: [{ visible: true, opacity: 1, ...paint }] }) as never
  const transform = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }
  const gradient = (...colors: object[]) =>
    fill({
      type: 'GRADIENT_LINEAR',
      stops: colors.map((each, position) => ({ position, color: each })),
      transform,
    })
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', fill({ type: 'SOLID', color: color(0, 1, 0) })),
      layer('1:2', '0:1', '"', fill({ type: 'SOLID', color: color(0.5, 0.4, 0.3) })),
      layer('1:3', '0:1', '#', gradient(color(0, 1, 0), color(1, 0, 0))),
      // sRGB has both, but mixes them otherwise
      layer('1:4', '0:1', '$', gradient(color(0.9, 0.3, 0.2), color(0.5, 0.9, 0.4))),
      layer('1:5', '0:1', '%', gradient(color(0, 0, 0), color(1, 1, 1))),
    ),
  )
  engine.setProps(['0:0'], { documentColorProfile: 'DISPLAY_P3' })
  const code = (ref: string) => codeOf(engine, [ref], 'css')
  expect(await code('1:1')).toContain('background: color(display-p3 0 1 0);')
  expect(await code('1:2')).toContain('background: #846549;')
  // half way the canvas shows half of each
  expect(await code('1:3')).toContain(
    'linear-gradient(90deg in display-p3, color(display-p3 0 1 0) 0%, color(display-p3 1 0 0) 100%)',
  )
  expect(await code('1:4')).toContain('linear-gradient(90deg in display-p3, #')
  expect(await code('1:5')).toContain('linear-gradient(90deg, #000 0%, #fff 100%)')
  expect(await codeOf(engine, ['1:2'], 'ios')).toContain('Color(red: 0.519, green: 0.395, blue: 0.284)')
})
