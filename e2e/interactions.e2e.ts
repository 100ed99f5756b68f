import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import type { Engine } from '../engine/index.ts'
import { createLayerRecord, createPanelControls } from './panel.ts'
import { openSampleInEditor, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
let page: Page
let hands: ReturnType<typeof createPanelControls>

const HOME = '9:1'
const NEXT = '9:2'
const BUTTON = '9:3'
const OTHER = '9:4'
const FRAME = { type: 'FRAME', size: { x: 240, y: 400 } }

beforeEach(async () => {
  page = await openSampleInEditor(web, 'empty')
  hands = createPanelControls(page, page)
  await hands.make(
    [
      createLayerRecord(HOME, 'a', 320, 160, { ...FRAME, name: 'Home' }),
      createLayerRecord(NEXT, 'b', 640, 160, { ...FRAME, name: 'Thanks' }),
      createLayerRecord(BUTTON, 'a', 70, 300, { name: 'Buy', parentIndex: { guid: HOME, position: 'a' } }),
    ],
    [BUTTON],
  )
  await page.getByRole('tab', { name: 'Prototype', exact: true }).click()
})

const choose = async (field: string, option: string) => {
  await page.getByRole('combobox', { name: field, exact: true }).click()
  await page.getByRole('option', { name: option, exact: true }).click()
}
const interactions = async (ref: string) => (await hands.node(ref)).prototypeInteractions ?? []

test('a button links to another screen, and each setting is one named undo step', async () => {
  await hands.button('Add interaction').click()
  await choose('Destination', 'Thanks')
  await choose('Animation', 'Smart animate')
  await choose('Easing', 'Gentle')
  const [made] = await interactions(BUTTON)
  expect(made).toMatchObject({
    event: { interactionType: 'ON_CLICK' },
    actions: [{ transitionNodeID: NEXT, transitionType: 'SMART_ANIMATE', easingType: 'GENTLE_SPRING' }],
  })
  // choosing a spring also sets the duration that it needs
  expect(made!.actions![0]!.transitionDuration).toBeGreaterThan(0.3)

  await page.getByRole('button', { name: 'Add action', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Open link', exact: true }).click()
  await page.getByRole('textbox', { name: 'Link', exact: true }).fill('https://example.org')
  await page.keyboard.press('Enter')
  expect((await interactions(BUTTON))[0]!.actions).toHaveLength(2)

  const steps = []
  for (let i = 0; i < 6; i++) steps.push(await hands.undo())
  expect(steps).toEqual([
    'Edit link',
    'Add action',
    'Edit easing',
    'Edit animation',
    'Edit destination',
    'Add interaction',
  ])
  expect(await interactions(BUTTON)).toEqual([])
  // the dialog with the interaction's details closes when the interaction is deleted
  await page.getByRole('dialog', { name: 'Interaction', exact: true }).waitFor({ state: 'detached' })
})

test('dragging a handle of the easing curve is one undo step, and typed numbers move the handle', async () => {
  await hands.button('Add interaction').click()
  await choose('Animation', 'Dissolve')
  await choose('Easing', 'Custom bezier')
  const curve = async () =>
    (await interactions(BUTTON))[0]!.actions![0]!.easingFunction!.map((each) => Math.round(each * 100) / 100)
  // a custom curve starts with the previous easing
  expect(await curve()).toEqual([0, 0, 0.58, 1])
  const knob = (await page.locator('.curve-knob').last().boundingBox())!
  await page.mouse.move(knob.x + knob.width / 2, knob.y + knob.height / 2)
  await page.mouse.down()
  await page.mouse.move(knob.x - 20, knob.y - 400, { steps: 5 })
  await page.mouse.up()
  const dragged = await curve()
  expect(dragged[2]).toBeLessThan(0.5)
  expect(dragged[3]).toBe(1.5)
  expect(await hands.undo()).toBe('Edit easing')
  expect(await curve()).toEqual([0, 0, 0.58, 1])
  const numbers = page.getByRole('textbox', { name: 'Curve', exact: true })
  await numbers.fill('0.25, 0.1 0.25 1')
  await numbers.press('Enter')
  expect(await curve()).toEqual([0.25, 0.1, 0.25, 1])
})

test('prototype links are created, redirected, dropped and deleted on the canvas', async () => {
  const at = (ref: string, dx: number, dy: number) =>
    page.evaluate(
      ([layer, x, y]) => {
        const { engine, canvas } = window.__quorixEditor!
        const box = engine.pageBox([layer])!
        const camera = engine.getCamera()
        const place = canvas!.getBoundingClientRect()
        return [
          place.x + camera.x + (box.x + box.width * x) * camera.zoom,
          place.y + camera.y + (box.y + box.height * y) * camera.zoom,
        ] as const
      },
      [ref, dx, dy] as const,
    )
  const drag = async (from: readonly [number, number], to: readonly [number, number]) => {
    await page.mouse.move(...from)
    await page.mouse.down()
    await page.mouse.move((from[0] + to[0]) / 2, (from[1] + to[1]) / 2, { steps: 3 })
    await page.mouse.move(...to, { steps: 3 })
    await page.mouse.up()
  }
  const leads = async () => (await interactions(BUTTON)).map(({ actions }) => actions?.[0]?.transitionNodeID)
  const details = page.getByRole('dialog', { name: 'Interaction', exact: true })
  await hands.make(
    [createLayerRecord(OTHER, 'c', 640, 580, { ...FRAME, name: 'Sorry', size: { x: 240, y: 100 } })],
    [BUTTON],
  )

  await drag(await at(BUTTON, 1, 0.5), await at(NEXT, 0.5, 0.5))
  expect(await leads()).toEqual([NEXT])
  await details.waitFor()
  await page.keyboard.press('Escape')

  // drag the end of a link to another screen
  const [x, y] = await at(NEXT, 0, 0.5)
  await drag([x - 8, y], await at(OTHER, 0.5, 0.5))
  expect(await leads()).toEqual([OTHER])
  expect(await hands.undo()).toBe('Edit destination')
  expect(await leads()).toEqual([NEXT])

  // clicking a link selects it, so Delete removes the link and keeps its layer
  await page.mouse.click(x - 8, y)
  await details.waitFor()
  await page.evaluate(() => window.__quorixEditor!.focusCanvas())
  await page.keyboard.press('Delete')
  expect(await leads()).toEqual([])
  expect((await hands.node(BUTTON)).name).toBe('Buy')
  await hands.undo()

  // dropping the end of a link on an empty area deletes the link
  await drag([x - 8, y], [x - 40, y + 300])
  expect(await leads()).toEqual([])
})

test('a condition is typed with a variable from the list, and its else branch leads to another screen', async () => {
  const [count, flag] = await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', {}).created
    const make = (type: string, name: string, value: unknown) =>
      engine.runCommand('CREATE_VARIABLE', { collection, type, name, value }).created[0]!
    return [make('FLOAT', 'count', 4), make('BOOLEAN', 'flag', true)]
  })
  await hands.make([createLayerRecord(OTHER, 'c', 640, 580, { ...FRAME, name: 'Sorry' })], [BUTTON])
  await hands.button('Add interaction').click()
  await choose('Action', 'Conditional')
  await page.getByRole('button', { name: 'Condition', exact: true }).click()
  const line = page.getByRole('textbox', { name: 'Expression', exact: true })
  await line.waitFor()
  await page.keyboard.type('count > 3 and fl')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await line.waitFor({ state: 'detached' })
  const conditional = async () => (await interactions(BUTTON))[0]!.actions![0]!
  const alias = (guid: string | undefined) => ({ value: { alias: { guid } } })
  expect((await conditional()).conditionalActions![0]!.condition!.value!.expressionValue).toMatchObject({
    expressionFunction: 'AND',
    expressionArguments: [
      {
        value: {
          expressionValue: {
            expressionFunction: 'GREATER',
            expressionArguments: [alias(count), { value: { floatValue: 3 } }],
          },
        },
      },
      alias(flag),
    ],
  })

  await page.getByRole('button', { name: 'Add action to else', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Navigate to', exact: true }).click()
  await choose('Destination', 'Thanks')
  expect((await conditional()).conditionalActions![1]!.actions).toMatchObject([{ transitionNodeID: NEXT }])
  await page.getByRole('button', { name: 'Add action to branch', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Back', exact: true }).click()
  await choose('Action', 'Navigate to')
  await choose('Destination', 'Sorry')
  await page.keyboard.press('Escape')

  // the condition is true: 4 is greater than 3 and the boolean variable is true
  await page.getByRole('button', { name: 'Present', exact: true }).click()
  const shown = () =>
    page.evaluate(() => {
      const player = (window as { __quorixPresent?: Engine }).__quorixPresent
      return player?.presentState({ peek: true })?.screen ?? null
    })
  await expect.poll(shown).toBe(HOME)
  const [x, y] = await page.evaluate((button) => {
    const player = (window as { __quorixPresent?: Engine }).__quorixPresent!
    const { viewScale, screen } = player.presentState({ peek: true })!
    const [own, around] = [player.pageBox([button])!, player.pageBox([screen!])!]
    const canvas = player.canvas!.getBoundingClientRect()
    const left = canvas.x + Math.max(0, (canvas.width - around.width * viewScale) / 2)
    const top = canvas.y + Math.max(0, (canvas.height - around.height * viewScale) / 2)
    return [
      left + (own.x + own.width / 2 - around.x) * viewScale,
      top + (own.y + own.height / 2 - around.y) * viewScale,
    ] as const
  }, BUTTON)
  await page.mouse.click(x, y)
  await expect.poll(shown).toBe(OTHER)
  await page.keyboard.press('Escape')
  await expect.poll(shown).toBe(null)

  const steps = []
  for (let i = 0; i < 8; i++) steps.push(await hands.undo())
  expect(steps).toEqual([
    'Edit destination',
    'Edit action',
    'Add action',
    'Edit destination',
    'Add action',
    'Edit conditional',
    'Edit action',
    'Add interaction',
  ])
})

test('invalid input for a number variable is reported and changes nothing', async () => {
  await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', {}).created
    engine.runCommand('CREATE_VARIABLE', { collection, type: 'FLOAT', name: 'count', value: 4 })
  })
  await hands.button('Add interaction').click()
  await choose('Action', 'Set variable')
  await page.getByRole('combobox', { name: 'Variable', exact: true }).click()
  await page.getByRole('option', { name: /count/ }).click()
  const field = page.getByRole('textbox', { name: 'Value', exact: true })
  const given = async () =>
    (await interactions(BUTTON))[0]!.actions![0]!.targetVariableData?.value?.floatValue
  for (const text of ['7', 'count + 1']) {
    await field.fill(text)
    await field.press('Enter')
    expect(await given()).toBe(7)
  }
  await page.getByText('“count + 1” isn’t a number').waitFor()
})

test('interactions of many layers are edited at once; flows are added, named and sorted', async () => {
  const both = [HOME, NEXT]
  await hands.make([], [HOME])
  await choose('Cursor', 'Crosshair')
  await hands.select(both)
  await hands.button('Add interaction').click()
  await choose('Overflow', 'Vertical')
  await choose('Cursor', 'Open hand')
  expect(await hands.values(both, 'prototypeCursor')).toEqual(['GRAB', 'GRAB'])
  expect(await hands.values(both, 'scrollDirection')).toEqual(['VERTICAL', 'VERTICAL'])
  const ids = (await Promise.all(both.map(interactions))).map(([one]) => one?.id)
  expect(new Set(ids).size).toBe(2)
  expect(await hands.undo()).toBe('Prototype cursor')
  expect(await hands.values(both, 'prototypeCursor')).toEqual(['CROSSHAIR', undefined])

  for (const ref of both) {
    await hands.select([ref])
    await hands.button('Add starting point').click()
  }
  await hands.type('Edit flow title', '  Thank you ')
  await hands.button('Show prototype settings').click()
  const flows = hands.panel.getByRole('region', { name: 'Flows' }).getByRole('button')
  const names = async () => (await flows.allInnerTexts()).map((text) => text.split(/\s*\n\s*/)[0])
  expect(await names()).toEqual(['Flow 1', 'Thank you'])
  const grips = hands.panel.locator('.panel-grip')
  await grips.last().hover()
  await page.mouse.down()
  const first = (await flows.first().boundingBox())!
  await page.mouse.move(first.x - 4, first.y - 4, { steps: 5 })
  await page.mouse.up()
  await expect.poll(names).toEqual(['Thank you', 'Flow 1'])
  expect(await hands.undo()).toBe('Reorder flows')

  await choose('Device', 'iPhone 16')
  expect((await hands.node('0:1')).prototypeDevice).toMatchObject({
    type: 'PRESET',
    size: { x: 393, y: 852 },
  })
})
