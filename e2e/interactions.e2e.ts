import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { layer, panelOf } from './panel.ts'
import { openSample, webBuild } from './web.ts'

const web = webBuild()
let page: Page
let hands: ReturnType<typeof panelOf>

const HOME = '9:1'
const NEXT = '9:2'
const BUTTON = '9:3'

beforeEach(async () => {
  page = await openSample(web, 'empty')
  hands = panelOf(page, page)
  const frame = { type: 'FRAME', size: { x: 240, y: 400 } }
  await hands.make(
    [
      layer(HOME, 'a', 320, 160, { ...frame, name: 'Home' }),
      layer(NEXT, 'b', 640, 160, { ...frame, name: 'Thanks' }),
      layer(BUTTON, 'a', 70, 300, { name: 'Buy', parentIndex: { guid: HOME, position: 'a' } }),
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

test('a button leads to another screen, each choice one named step', async () => {
  await hands.button('Add interaction').click()
  await choose('Destination', 'Thanks')
  await choose('Animation', 'Smart animate')
  await choose('Easing', 'Gentle')
  const [made] = await interactions(BUTTON)
  expect(made).toMatchObject({
    event: { interactionType: 'ON_CLICK' },
    actions: [{ transitionNodeID: NEXT, transitionType: 'SMART_ANIMATE', easingType: 'GENTLE_SPRING' }],
  })
  // a spring brings the time that it needs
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
  // its details went with it
  await page.getByRole('dialog', { name: 'Interaction', exact: true }).waitFor({ state: 'detached' })
})
