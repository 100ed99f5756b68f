/*
 * Calls the prototype tools by name through a test agent, and checks their answers as well as what
 * the engine has stored. `json` reads the answers of calls that succeed, and `text` the messages
 * of refused ones. The tools are registered once for all tests, while `screens` creates a new
 * agent and layers for each test that needs a document.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createTestAgent } from '../../../agents/tools/fixture.ts'
import { registerFeature } from '../../../registry.ts'
import { tools } from './index.ts'
import { parseDeviceArg } from './settings.ts'

/**
 * Does nothing until `registerFeature` returns the real function, so `afterAll` can call it even
 * if the setup fails.
 */
let forget = () => {}
beforeAll(() => {
  forget = registerFeature('prototype', { tools: async () => tools })
})
afterAll(() => forget())

async function screens() {
  const it = await createTestAgent()
  const { created, nodes } = await it.json('create_nodes', {
    nodes: [
      { type: 'FRAME', name: 'Home', children: [{ type: 'RECTANGLE', name: 'Button' }] },
      { type: 'FRAME', name: 'Menu' },
    ],
  })
  // Relies on the two frames coming first in `created`, in the order given. The button is nested,
  // so it is looked up by name instead.
  const [home, menu] = created.map(({ id }: { id: string }) => id)
  const button = nodes.find(({ name }: { name: string }) => name === 'Button').nodeId
  return { ...it, home, menu, button } as typeof it & Record<'home' | 'menu' | 'button', string>
}

const CLICK = { type: 'ON_CLICK' }

test('adds, updates and removes interactions', async () => {
  const { ed, json, text, home, menu, button } = await screens()
  const actions = [{ type: 'OPEN_OVERLAY', destinationId: menu, overlay: { position: 'TOP_LEFT' } }]
  // The button is named twice but must get one interaction, which the single reaction below shows.
  const added = await json('add_interaction', { nodeIds: [button, button], trigger: CLICK, actions })
  expect(added.nodes).toMatchObject([{ nodeId: button, reactions: [{ index: 0, trigger: CLICK }] }])
  // The overlay's position is stored on the frame that opens, not on the button.
  expect(ed.engine.readNode(menu)?.overlayPositionType).toBe('TOP_LEFT')
  await json('add_interaction', {
    nodeId: button,
    trigger: { type: 'ON_HOVER' },
    actions: [{ type: 'BACK' }],
  })
  // With exactly one reaction, the added null becomes `second`. A further reaction would take its
  // place and fail the next check.
  const [first, second] = added.nodes[0].reactions.concat(null)
  expect(second).toBeNull()
  // The index points to the second interaction and the id to the first. The id wins, and the
  // actions, which aren't given, stay as they were.
  const edited = await json('update_interaction', {
    nodeId: button,
    index: 1,
    interactionId: first.id,
    trigger: { type: 'ON_PRESS' },
  })
  expect(edited.nodes[0].reactions).toMatchObject([
    { id: first.id, trigger: { type: 'ON_PRESS' }, actions: first.actions },
    { trigger: { type: 'ON_HOVER' } },
  ])
  expect(await text('update_interaction', { nodeId: button, index: 2, trigger: CLICK })).toBe(
    `index: 0–1 (${button} has 2 interactions).`,
  )
  // an error for one of the layers leaves all of them unchanged
  const bad = { nodeIds: [home, button], trigger: {}, actions: [{ type: 'NAVIGATE', destinationId: home }] }
  // Both mistakes are reported in one message, without the leading dots of their paths.
  expect(await text('add_interaction', bad)).toMatch(/^trigger\.type: .*; actions\[0\]\.destinationId: /)
  // The list has one entry per layer, and the button's two interactions share it. A length of 1
  // thus shows that Home got none.
  expect((await json('get_prototype')).interactions).toHaveLength(1)
  expect(await text('remove_interaction', { nodeIds: [home, button], index: 0 })).toContain('pass all: true')
  await json('remove_interaction', { nodeId: button, index: 0 })
  // Home has no interactions, which `all` accepts, although an index would be refused for it.
  await json('remove_interaction', { nodeIds: [home, button], all: true })
  expect(ed.engine.readNode(button)?.prototypeInteractions ?? []).toEqual([])
  expect(await text('remove_interaction', { nodeId: button, index: 0 })).toBe(
    `${button} has no interactions.`,
  )
  // '0:1' is the id of Page 1.
  expect(await text('add_interaction', { nodeId: '0:1', trigger: CLICK, actions })).toContain('is a page')
})

test('adds flows one after the other, and keeps their names when they change', async () => {
  const { json, text, home, menu, button } = await screens()
  // Without a name the flow gets a generated one, which is 'Flow 1' on a page without flows.
  await json('set_flow_starting_point', { nodeId: home })
  const { flows } = await json('set_flow_starting_point', {
    nodeId: menu,
    name: ' Menu ',
    description: 'All',
  })
  expect(flows).toMatchObject([
    { nodeId: home, name: 'Flow 1' },
    { nodeId: menu, name: 'Menu', description: 'All' },
  ])
  // Only the description is given, so the flow must keep its name and also its place at the start
  // of the list.
  const changed = await json('set_flow_starting_point', { nodeId: home, description: 'Start' })
  expect(changed.flows[0]).toMatchObject({ name: 'Flow 1', description: 'Start' })
  // The button lies within Home, not directly on the page.
  expect(await text('set_flow_starting_point', { nodeId: button })).toContain('is not a top-level frame')
  expect((await json('remove_flow_starting_point', { nodeId: home })).flows).toHaveLength(1)
  expect(await text('remove_flow_starting_point', { nodeId: home })).toBe(
    '"Home" is not a flow starting point.',
  )
})

test('sets the device of a page and the scrolling of layers', async () => {
  const { ed, json, text, home } = await screens()
  const nodes = [{ nodeId: home, overflowDirection: 'VERTICAL' }]
  // The page is requested by its name here, and the size in the answer comes from the preset.
  const set = await json('set_prototype_settings', { pageId: 'Page 1', device: 'IPHONE_16', nodes })
  expect(set).toMatchObject({
    device: { type: 'PRESET', presetIdentifier: 'IPHONE_16', size: { x: 393, y: 852 } },
    settings: [{ nodeId: home, overflowDirection: 'VERTICAL' }],
  })
  // Null removes the device, whereas leaving it out would keep it. Without a page id, the agent's
  // current page is used.
  expect((await json('set_prototype_settings', { device: null })).device).toBeNull()
  const wrong = await text('set_prototype_settings', {
    device: 'PHONE',
    nodes: [{ nodeId: home, colour: 1 }],
  })
  // The wrong device doesn't stop the layers from being checked, so both messages arrive together.
  expect(wrong).toMatch(/^device\.presetIdentifier: PHONE is not .*; nodes\[0\]\.colour: unknown setting/)
  expect(await text('set_prototype_settings')).toBe('Nothing to set: device, backgroundColor or nodes.')
  expect(await text('get_prototype', { pageId: 'Page 3' })).toContain('has Page 1 (0:1), Page 2 (0:9)')
  // `overflowDirection` is stored as `scrollDirection`, and the later calls have left it in place.
  expect(ed.engine.readNode(home)?.scrollDirection).toBe('VERTICAL')
})

// The cases cover a plain string, a type in lower case, and a custom size whose type is derived
// from its parts.
test.each([
  ['PRESENTATION', { type: 'PRESENTATION' }],
  [{ type: 'none' }, null],
  [
    { size: { width: 390, height: 844 }, rotation: 'landscape' },
    { type: 'CUSTOM', size: { x: 390, y: 844 }, rotation: 'CCW_90' },
  ],
])('the device %j is read', (given, device) => {
  expect(parseDeviceArg(given, [])).toEqual(device)
})
