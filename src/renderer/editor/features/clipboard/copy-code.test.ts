/*
 * Runs `generateCodeForLayers` on small documents built in memory, without an editor or a
 * clipboard. The first test covers which layers are written, how their names are escaped, and the
 * effect of format and units. The second covers how colours and gradients of a Display P3 document
 * are expressed.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../../engine/fixture.ts'
import { parseUnitSettings } from '../../../../shared/dev/units.ts'
import { generateCodeForLayers } from './copy-code.ts'

test('writes the code of a frame and its visible layers in each language', async () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', name: 'Card */ body { }' }),
      layer('1:2', '1:1', '!', { name: 'Hidden', visible: false, type: 'FRAME' }),
      layer('1:3', '1:2', '!', { name: 'In hidden' }),
      layer('1:4', '1:1', '"', { name: 'Shown' }),
    ),
  )
  const all = await generateCodeForLayers(engine, ['1:1'], 'css-all')
  // The list checks both content and order. `1:2` is never queued, so its child `1:3` isn't
  // reached either.
  expect(all.match(/^\/\*.*/gm)).toEqual(['/* Card * / body { } */', '/* Shown */'])
  // a hidden layer is included if it is copied itself
  expect(await generateCodeForLayers(engine, ['1:2'], 'css-all')).toMatch(/^\/\* Hidden \*\/\n/)
  // copied children are positioned relative to the layer that contains them; a single layer needs no position
  expect(all.match(/position: \w+/g)).toEqual(['position: relative', 'position: absolute'])
  // Only `css-all` adds the properties for nesting, so the same frame has no position here.
  expect(await generateCodeForLayers(engine, ['1:1'], 'css')).not.toContain('position')
  expect(await generateCodeForLayers(engine, ['1:1'], 'css')).toContain('width: 100px;')
  expect(await generateCodeForLayers(engine, ['1:1'], 'ios')).toContain('.frame(')
  expect(await generateCodeForLayers(engine, ['1:1'], 'android')).toContain('Modifier')
  // An id without a layer adds nothing to the result, and joining an empty list gives an empty
  // string.
  expect(await generateCodeForLayers(engine, ['9:9'], 'css')).toBe('')
  const units = parseUnitSettings('{"unit":{"css":"rem"}}')
  // The 100px from above become 6.25rem, at 16 pixels per rem.
  expect(await generateCodeForLayers(engine, ['1:1'], 'css', units)).toContain('width: 6.25rem;')
})

test('writes the colours of a Display P3 document as the canvas shows them', async () => {
  const color = (r: number, g: number, b: number) => ({ r, g, b, a: 1 })
  const fill = (paint: object) => ({ fillPaints: [{ visible: true, opacity: 1, ...paint }] }) as never
  // The identity matrix runs the gradient from left to right, hence the `90deg` below.
  const transform = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }
  // The index serves as the stop's position, so this works for two colours: 0 and 1 become 0% and
  // 100%.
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
      // both colours exist in sRGB, but sRGB would mix them differently
      layer('1:4', '0:1', '$', gradient(color(0.9, 0.3, 0.2), color(0.5, 0.9, 0.4))),
      layer('1:5', '0:1', '%', gradient(color(0, 0, 0), color(1, 1, 1))),
    ),
  )
  engine.setProps(['0:0'], { documentColorProfile: 'DISPLAY_P3' })
  const code = (ref: string) => generateCodeForLayers(engine, [ref], 'css')
  expect(await code('1:1')).toContain('background: color(display-p3 0 1 0);')
  // This colour also exists in sRGB, so it is converted and written as an ordinary hex value.
  expect(await code('1:2')).toContain('background: #846549;')
  // the gradient is mixed in Display P3, as on the canvas
  expect(await code('1:3')).toContain(
    'linear-gradient(90deg in display-p3, color(display-p3 0 1 0) 0%, color(display-p3 1 0 0) 100%)',
  )
  expect(await code('1:4')).toContain('linear-gradient(90deg in display-p3, #')
  // Greys mix the same way in both colour spaces, so the gradient doesn't have to name one.
  expect(await code('1:5')).toContain('linear-gradient(90deg, #000 0%, #fff 100%)')
  // The same colour as `#846549` above, as fractions: 0.519 × 255 is about 132, or 84 in
  // hexadecimal.
  expect(await generateCodeForLayers(engine, ['1:2'], 'ios')).toContain(
    'Color(red: 0.519, green: 0.395, blue: 0.284)',
  )
})
