import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { createLayerRecord, createPanelControls } from './panel.ts'
import { openSampleInEditor, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
let page: Page
let hands: ReturnType<typeof createPanelControls>
beforeEach(async () => {
  page = await openSampleInEditor(web, 'empty')
  hands = createPanelControls(page, page)
})

const A = '9:1'
const B = '9:2'
const both = [A, B]

test('changing a field for different layers changes each from its own value', async () => {
  const { field, values, type, scrub, undo } = hands
  await hands.make(
    [
      createLayerRecord(A, 'a', 500, 200, { cornerRadius: 10 }),
      createLayerRecord(B, 'b', 700, 200, { cornerRadius: 20 }),
    ],
    both,
  )
  const radii = () => values(both, 'cornerRadius')
  expect(await field('Corner radius').getAttribute('placeholder')).toBe('Mixed')

  await field('Corner radius').click()
  await page.keyboard.press('ArrowUp')
  expect(await radii()).toEqual([11, 21])
  // Control+Z also works while the field has the focus, unless something has been typed there
  await page.keyboard.press('Control+z')
  expect(await radii()).toEqual([10, 20])
  await page.keyboard.type('5')
  await page.keyboard.press('Control+z')
  expect([await radii(), await field('Corner radius').inputValue()]).toEqual([[10, 20], ''])
  await page.keyboard.press('Escape')
  await page.keyboard.press('Control+Shift+z')
  expect(await radii()).toEqual([11, 21])

  // a cancelled drag restores the values and adds no undo step
  await scrub('Corner radius', 24)
  expect(await radii()).not.toEqual([11, 21])
  await page.keyboard.press('Escape')
  await page.mouse.up()
  expect(await radii()).toEqual([11, 21])

  await scrub('Corner radius', 24)
  await page.mouse.up()
  const [a, b] = (await radii()) as [number, number]
  expect(a).toBeGreaterThan(15)
  expect(b - a).toBe(10)
  expect(await undo()).toBe('Corner radius')
  expect(await radii()).toEqual([11, 21])

  await type('Corner radius', 'm/2')
  expect(await radii()).toEqual([5.5, 10.5])
  await type('Corner radius', '10+5*2')
  expect(await radii()).toEqual([20, 20])
  expect(await field('Corner radius').inputValue()).toBe('20')
  await type('Corner radius', '50%')
  expect(await radii()).toEqual([10, 10])
  for (const _ of [0, 1, 2]) expect(await undo()).toBe('Corner radius')
  expect(await radii()).toEqual([11, 21])

  // a negative corner radius makes the corner concave, for all corners or a single one
  await type('Corner radius', '-8')
  expect(await values(both, 'invertedCornerMask')).toEqual([15, 15])
  expect(await field('Corner radius').inputValue()).toBe('-8')
  await hands.button('Individual corners').click()
  await type('Top left corner radius', '6')
  expect(await values(both, 'invertedCornerMask')).toEqual([14, 14])
  expect((await hands.node(A)).rectangleTopLeftCornerRadius).toBe(6)

  // corners with different radii keep their differences, and dragging the value down stops at 0
  await hands.select([A])
  await type('Corner radius', '4')
  await type('Top left corner radius', '9')
  await field('Corner radius').click()
  await page.keyboard.press('ArrowUp')
  const corners = async () => {
    const { rectangleTopLeftCornerRadius: left, rectangleBottomRightCornerRadius: right } =
      await hands.node(A)
    return [left, right]
  }
  expect(await corners()).toEqual([10, 5])
  await scrub('Corner radius', -60)
  await page.mouse.up()
  expect(await corners()).toEqual([0, 0])
  expect((await hands.node(A)).invertedCornerMask ?? 0).toBe(0)
})

test('changing a number starts from the value shown, also in a group and for automatic values', async () => {
  const { field, values, scrub } = hands
  const G = '9:3'
  const inside = (ref: string, position: string, x: number) =>
    createLayerRecord(ref, position, x, 0, { parentIndex: { guid: G, position } })
  await hands.make(
    [
      createLayerRecord(G, 'a', 500, 200, {
        type: 'FRAME',
        resizeToFit: true,
        size: { x: 300, y: 50 },
        fillPaints: [],
      }),
      inside(A, 'a', 0),
      inside(B, 'b', 200),
    ],
    both,
  )
  const before = Number((await hands.node(G)).transform!.m02)
  await scrub('X-position', 40)
  await page.mouse.up()
  const after = Number((await hands.node(G)).transform!.m02)
  expect(after).toBeGreaterThan(before)
  expect(after - before).toBeLessThanOrEqual(40)
  expect((await values(both, 'transform')).map((place) => place!.m02)).toEqual([0, 200])

  await hands.make(
    [
      createLayerRecord('9:5', 'c', 500, 500, {
        type: 'TEXT',
        textData: { characters: 'Soup' },
        fontSize: 20,
      }),
    ],
    ['9:5'],
  )
  expect(await field('Line height').inputValue()).toBe('')
  await field('Line height').click()
  await page.keyboard.press('ArrowUp')
  expect((await hands.node('9:5')).lineHeight).toMatchObject({ value: 25, units: 'PIXELS' })
})

test('the fields for position, rotation and size show and change the engine’s values', async () => {
  const { field, node, type } = hands
  await hands.make(
    [
      createLayerRecord(A, 'a', 500, 200),
      createLayerRecord(B, 'b', 700, 300, { proportionsConstrained: true }),
    ],
    [A],
  )
  expect(await field('X-position').inputValue()).toBe('500')
  await type('X-position', '520.5')
  await type('Rotation', '90')
  const turned = await node(A)
  // the layer rotates around its centre
  const { m00, m01, m02, m10, m11, m12 } = turned.transform!
  expect([m00 * 50 + m01 * 25 + m02, m10 * 50 + m11 * 25 + m12]).toEqual([
    expect.closeTo(570.5),
    expect.closeTo(225),
  ])
  expect(m10).toBeCloseTo(-1)
  expect(await field('Rotation').inputValue()).toBe('90°')
  await type('Rotation', '0')
  expect(await field('X-position').inputValue()).toBe('520.5')
  expect((await node(A)).transform).toMatchObject({ m00: 1, m01: 0, m10: 0, m11: 1 })

  await hands.select([B])
  await type('Width', '200')
  expect((await node(B)).size).toEqual({ x: 200, y: 100 })
  await type('Height', '0')
  expect((await node(B)).size!.y).toBeCloseTo(0.01)
  expect(await hands.undo()).toBe('Height')

  // a group gets exactly the typed width, although a rotated layer in it keeps its size
  const turn = { m00: 0.8, m01: -0.6, m02: 60, m10: 0.6, m11: 0.8, m12: 0 }
  const inside = (guid: string, position: string, more = {}) =>
    createLayerRecord(guid, position, 0, 0, { parentIndex: { guid: '7:1', position }, ...more })
  await hands.make(
    [
      createLayerRecord('7:1', 'c', 500, 500, { type: 'FRAME', resizeToFit: true, fillPaints: [] }),
      inside('7:2', 'a'),
      inside('7:3', 'b', { transform: turn }),
    ],
    ['7:1'],
  )
  await type('Width', '400')
  expect(await field('Width').inputValue()).toBe('400')
  expect((await node('7:3')).size).toEqual({ x: 100, y: 50 })
  await hands.select([B])

  // a size dragged down to the minimum and back keeps its proportions
  const at = await hands.scrub('Width', -600)
  expect((await node(B)).size!.x).toBeCloseTo(0.01)
  await page.mouse.move(at.x + 40, at.y, { steps: 5 })
  await page.mouse.up()
  const { x: width, y: height } = (await node(B)).size!
  expect(width / height).toBeCloseTo(2)
  expect(await hands.undo()).toBe('Width')

  // if the selection changes during a drag, the first layer keeps its last value and the new selection isn't changed
  await hands.scrub('X-position', 30)
  const reached = (await node(B)).transform!.m02
  expect(reached).toBeGreaterThan(710)
  await hands.select([A])
  await page.mouse.up()
  expect(await hands.values(both, 'transform')).toMatchObject([
    { m02: expect.closeTo(520.5) },
    { m02: reached },
  ])
  expect(await hands.undo()).toBe('X-position')
  expect((await node(B)).transform!.m02).toBe(700)

  // the same applies to a typed value when another layer is clicked
  await hands.select([A])
  await field('Opacity').click()
  await page.keyboard.type('40')
  const [x, y] = await page.evaluate(() => {
    const { engine, canvas } = window.__quorixEditor!
    const { x, y, zoom } = engine.getCamera()
    const box = canvas!.getBoundingClientRect()
    return [box.left + 780 * zoom + x, box.top + 300 * zoom + y]
  })
  await page.mouse.click(x!, y!)
  expect(await hands.selection()).toEqual([B])
  expect((await hands.values(both, 'opacity')).map((opacity) => opacity ?? 1)).toEqual([
    expect.closeTo(0.4),
    1,
  ])

  // after a click in the panel, Space pans the canvas and doesn't press the button again
  await hands.button('Add fill').click()
  await page.keyboard.press('Space')
  expect((await node(B)).fillPaints).toHaveLength(2)
  await hands.undo()
})

test('layers without auto layout can be spaced evenly, and resizing a group scales its layers', async () => {
  const { field, node, type } = hands
  const C = '9:3'
  await hands.make(
    [
      createLayerRecord(A, 'a', 400, 200),
      createLayerRecord(B, 'b', 512, 200),
      createLayerRecord(C, 'c', 620, 200),
    ],
    [A, B, C],
  )
  expect(await field('Horizontal spacing').getAttribute('placeholder')).toBe('Mixed')
  const places = async () => Promise.all([A, B, C].map(async (ref) => (await node(ref)).transform!.m02))
  // A percentage scales each gap separately. Dragging the gaps below zero and back keeps their differences
  await type('Horizontal spacing', '50%')
  expect(await places()).toEqual([400, 506, 610])
  const press = await hands.scrub('Horizontal spacing', -60)
  expect(await places()).toEqual([400, 476, 550])
  await page.mouse.move(press.x, press.y, { steps: 4 })
  await page.mouse.up()
  expect(await places()).toEqual([400, 506, 610])
  await type('Horizontal spacing', '-10')
  expect(await field('Horizontal spacing').inputValue()).toBe('-10')
  await type('Horizontal spacing', '20')
  expect(await places()).toEqual([400, 520, 640])

  await page.evaluate(() => window.__quorixEditor!.engine.command('GROUP'))
  await type('Width', '680')
  expect((await node(C)).size!.x).toBeCloseTo(200)
  expect(await hands.undo()).toBe('Width')
  // drag the width down to the minimum and back
  const at = await hands.scrub('Width', -900)
  await page.mouse.move(at.x, at.y, { steps: 4 })
  await page.mouse.up()
  expect((await node(C)).size!.x).toBeCloseTo(100)
  await type('Width', '680')
  const [group] = await hands.selection()
  expect((await node(group!)).size!.x).toBeCloseTo(680)
  expect(await field('Horizontal spacing').inputValue()).toBe('40')

  // resizing a boolean group or a repeat also scales its layers
  const first = { parentIndex: { guid: '9:5', position: 'a' }, transform: undefined }
  for (const fields of [
    { type: 'BOOLEAN_OPERATION', booleanOperation: 'UNION' },
    { type: 'TRANSFORM', transformModifiers: [{ type: 'REPEAT', count: 2 }] },
  ]) {
    await hands.make(
      [createLayerRecord('9:5', 'd', 500, 500, fields), createLayerRecord('9:6', 'a', 0, 0, first)],
      ['9:5'],
    )
    await type('Width', '300')
    expect((await hands.values(['9:5', '9:6'], 'size')).map((size) => size!.x)).toEqual([300, 300])
    await page.evaluate(() => window.__quorixEditor!.engine.command('DELETE'))
  }
})

test('constraints are set in a diagram of the frame, and a frame becomes a section and back', async () => {
  const { button, node, panel } = hands
  const frame = createLayerRecord(A, 'a', 400, 200, { type: 'FRAME', size: { x: 200, y: 200 }, name: 'Box' })
  await hands.make(
    [frame, createLayerRecord(B, 'a', 20, 20, { parentIndex: { guid: A, position: 'a' } })],
    [B],
  )
  await button('Constraints').click()
  const constraint = async () => (await node(B)).horizontalConstraint
  const widget = panel.getByRole('group', { name: 'Constraint widget' })
  for (const [side, modifiers, expected] of [
    ['Right', ['Shift'], 'STRETCH'],
    ['Left', ['Shift'], 'MAX'],
    ['Center horizontally', [], 'CENTER'],
    ['Center horizontally', [], 'SCALE'],
    ['Left', [], 'MIN'],
  ] as const) {
    await widget
      .getByRole('button', { name: side, exact: true })
      .click({ modifiers: [...modifiers], position: { x: 3, y: 3 } })
    expect(await constraint()).toBe(expected)
  }
  // constraints that are set on a group apply to the layers in the group, and the panel shows the constraints of these
  // layers
  await page.evaluate(() => window.__quorixEditor!.engine.command('GROUP'))
  const right = widget.getByRole('button', { name: 'Right', exact: true })
  await right.click({ position: { x: 3, y: 3 } })
  expect([await constraint(), await right.getAttribute('aria-pressed')]).toEqual(['MAX', 'true'])
  await page.evaluate(() => window.__quorixEditor!.engine.command('UNGROUP'))

  await hands.select([A])
  const kind = (name: string) => button(`${name}, Frame Dimension Presets`)
  await kind('Frame').click()
  await page.getByRole('menuitemcheckbox', { name: 'Section' }).click()
  expect((await node(A)).type).toBe('SECTION')
  expect((await node(B)).parentIndex!.guid).toBe(A)
  expect(await hands.undo()).toBe('Convert to section')
  expect(await node(A)).toMatchObject({ type: 'FRAME', name: 'Box' })
  await kind('Frame').click()
  await page.getByRole('menuitem', { name: /^A4/ }).click()
  expect((await node(A)).size).toEqual({ x: 595, y: 842 })
})

test('a page with the default colour looks dark in the dark theme, but is stored as light', async () => {
  await page.emulateMedia({ colorScheme: 'dark' })
  const color = hands.field('Color')
  await expect.poll(() => color.inputValue()).toBe('242424')
  const stored = () =>
    page.evaluate(() => {
      const { r, g, b, a } = window.__quorixEditor!.engine.pages()[0]!.backgroundColor
      return [r, g, b, a].map((channel) => Math.round(channel * 255))
    })
  /** Returns the red value of an empty part of the canvas. */
  const seen = () =>
    page.evaluate(() => {
      const pixel = new OffscreenCanvas(1, 1).getContext('2d')!
      pixel.drawImage(window.__quorixEditor!.engine.canvas!, -700, -400)
      return pixel.getImageData(0, 0, 1, 1).data[0]
    })
  const before = await stored()
  await expect.poll(seen).toBe(0x24)
  await hands.type('Color opacity', '50')
  await expect.poll(seen).toBeGreaterThan(0x80)
  expect(await stored()).toEqual([245, 245, 245, 128])
  expect(await hands.undo()).toBe('Page colour')
  await hands.type('Color', 'ff0000')
  expect(await stored()).toEqual([255, 0, 0, 255])
  await hands.type('Color', '242424')
  expect(await stored()).toEqual(before)
})

test('in a small window the panel scrolls to its last section', async () => {
  await page.setViewportSize({ width: 720, height: 450 })
  await hands.make([createLayerRecord(A, 'a', 100, 100)], [A])
  await page.getByRole('heading', { name: 'Position' }).hover()
  await page.mouse.wheel(0, 2000)
  const last = page.getByRole('heading', { name: 'Export' })
  const isSeen = (heading: Element) => {
    const { x, y } = heading.getBoundingClientRect()
    return heading.contains(document.elementFromPoint(x + 4, y + 4))
  }
  await expect.poll(() => last.evaluate(isSeen)).toBe(true)
})

test('font features are switched on and off for the selected words', async () => {
  const text = {
    type: 'TEXT',
    textData: { characters: '2027 and 1999' },
    fontSize: 20,
    fontName: { family: 'Inter', style: 'Regular', postscript: '' },
  }
  await hands.make([createLayerRecord('9:5', 'c', 500, 500, text)], ['9:5'])
  const openDetails = async () => {
    await hands.button('Type settings').click()
    await page.getByRole('tab', { name: 'Details' }).click()
  }
  const feature = (name: string) => page.getByRole('switch', { name })
  const isOn = (name: string) => feature(name).getAttribute('aria-checked')
  await openDetails()
  await feature('Tabular numbers').click()
  await page.keyboard.press('Escape')
  await page.evaluate(() => window.__quorixEditor!.focusCanvas())
  await page.keyboard.press('Enter')
  await page.keyboard.press('Home')
  for (let i = 0; i < 4; i++) await page.keyboard.press('Shift+ArrowRight')
  await openDetails()
  await feature('Tabular numbers').click()
  const run = async () => (await hands.node('9:5')).textData!.styleOverrideTable![0]
  expect(await run()).toMatchObject({ toggledOnOTFeatures: [] })
  expect(await isOn('Tabular numbers')).toBe('false')

  // For the whole text, a feature that only some words use is shown as off. Switching another feature doesn't change it
  // for those words
  await page.keyboard.press('Escape')
  await page.evaluate(() => window.__quorixEditor!.focusCanvas())
  await page.keyboard.press('Escape')
  await openDetails()
  expect(await isOn('Tabular numbers')).toBe('false')
  await feature('Slashed zero').click()
  expect(await isOn('Slashed zero')).toBe('true')
  expect([await run(), await hands.node('9:5')]).toMatchObject([
    { toggledOnOTFeatures: ['ZERO'] },
    { toggledOnOTFeatures: ['TNUM', 'ZERO'] },
  ])
  await feature('Slashed zero').click()
  expect(await isOn('Slashed zero')).toBe('false')
})

test('a colour picked from the screen looks the same in a document of Display P3', async () => {
  await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    engine.setProps(['0:0'], { documentColorProfile: 'DISPLAY_P3' })
    const EyeDropper = class {
      open = async () => ({ sRGBHex: '#ff0000' })
    }
    Object.assign(window, { EyeDropper })
  })
  const fill = { type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 }, opacity: 1, visible: true }
  await hands.make([createLayerRecord(A, 'a', 500, 200, { fillPaints: [fill] })], [A])
  await page.click('[data-paints="fillPaints"] .ds-color-swatch')
  await page.getByRole('button', { name: 'Sample color' }).click()
  const color = async () => (await hands.node(A)).fillPaints![0]!.color!
  await expect.poll(async () => (await color()).r).toBeCloseTo(0.917, 2)
  expect((await color()).g).toBeCloseTo(0.2, 2)
})
