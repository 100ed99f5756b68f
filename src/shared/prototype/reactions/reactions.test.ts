import { expect, test } from 'vitest'
import type { EngineNodeChange, EnginePrototypeInteraction } from '../../schema/index.ts'
import { springSettleTime } from '../transition-easing.ts'
import {
  type DocumentLookup,
  type FoundLayer,
  interactionsToReactions,
  isDocShape,
  type OverlaySettingsWrite,
  parseDocumentInteractions,
  prototypeSettingsToFields,
  reactionToInteraction,
  readPrototypeSettings,
} from './index.ts'

const layer = (id: string, type: string, more: Partial<FoundLayer> = {}): FoundLayer => ({
  id,
  name: `Layer ${id}`,
  type,
  isStateGroup: false,
  parentType: 'CANVAS',
  parentIsStateGroup: false,
  pageId: '0:1',
  ...more,
})
const LAYERS = [
  layer('1:1', 'FRAME'),
  layer('1:2', 'FRAME', { parentType: 'SECTION' }),
  layer('1:3', 'TEXT', { parentType: 'FRAME' }),
  layer('1:4', 'SYMBOL', { parentType: 'FRAME', parentIsStateGroup: true }),
  layer('2:1', 'TEXT', { pageId: '0:9' }),
]
const VARIABLES = [
  { id: '5:1', name: 'count', resolvedType: 'FLOAT' },
  { id: '5:2', name: 'open', resolvedType: 'BOOLEAN' },
  { id: 'a1b2', name: 'brand', resolvedType: 'COLOR' },
] as const
let ids = 0
const lookup: DocumentLookup = {
  node: (id) => LAYERS.find((each) => each.id === id) ?? null,
  variable: (ref) => VARIABLES.find(({ id, name }) => id === ref || name === ref) ?? null,
  collection: (ref) =>
    ref === 'Theme' || ref === '6:1'
      ? { id: '6:1', name: 'Theme', modes: [{ modeId: '6:2', name: 'Dark' }] }
      : null,
  newId: () => `7:${++ids}`,
  record: (_, value) => value,
}

function convert(reaction: unknown, keptId?: string) {
  const errors: string[] = []
  const overlays: OverlaySettingsWrite[] = []
  const made = reactionToInteraction(reaction, lookup, LAYERS[0]!, '', errors, overlays, keptId)
  return { errors, overlays, made, event: made?.event, action: made?.actions?.[0] }
}
const trigger = (value: unknown) => convert({ trigger: value, actions: [] })
const action = (value: unknown) => convert({ trigger: 'ON_CLICK', action: value })
const transition = (value: unknown) => action({ type: 'BACK', transition: value })

test('accepts triggers as names or objects, with their own times and keys', () => {
  for (const [given, event] of [
    ['on_click', { interactionType: 'ON_CLICK' }],
    [null, { interactionType: 'NONE' }],
    [
      { type: 'MOUSE_ENTER', deprecatedVersion: true, delay: 0.5 },
      { interactionType: 'MOUSE_IN', interactionMaintained: true, interactionDuration: 0.5 },
    ],
    ['AFTER_TIMEOUT', { interactionType: 'AFTER_TIMEOUT', transitionTimeout: 0.8 }],
    [
      { type: 'AFTER_TIMEOUT', timeoutMs: 1500 },
      { interactionType: 'AFTER_TIMEOUT', transitionTimeout: 1.5 },
    ],
    [
      { type: 'ON_KEY_DOWN', keys: 'Shift+K' },
      { interactionType: 'ON_KEY_DOWN', keyTrigger: { keyCodes: [16, 75], triggerDevice: 'KEYBOARD' } },
    ],
    [
      { type: 'ON_KEY_DOWN', keys: ['F12'], keyCodes: [65], device: 'ps4' },
      { interactionType: 'ON_KEY_DOWN', keyTrigger: { keyCodes: [65], triggerDevice: 'PS4' } },
    ],
  ] as const)
    expect(trigger(given)).toMatchObject({ errors: [], event })
})

test('reports all problems of a call at once, each with its path', () => {
  const { errors } = convert({
    trigger: { type: 'AFTER_TIMEOUT', timeout: 10.5, delay: 1 },
    actions: [
      { type: 'NAVIGATE', destinationId: '1:1' },
      { type: 'CONDITIONAL', conditionalBlocks: [{ condition: 1, actions: [{ type: 'FLY' }] }] },
    ],
    colour: 'red',
  })
  expect(errors.map((each) => each.split(':')[0])).toEqual([
    '.colour',
    '.trigger.delay',
    '.trigger.timeout',
    '.actions[0].destinationId',
    '.actions[1].conditionalBlocks[0].condition',
    '.actions[1].conditionalBlocks[0].actions[0].type',
  ])
  expect(convert({ actions: [] }).errors).toEqual(['.trigger: needed ({type: "ON_CLICK"} …)'])
  expect(convert({ trigger: null }).errors).toEqual(['.actions: needed (a list of actions)'])
  expect(trigger('ON_KEY_DOWN').errors).toEqual(['.trigger: ON_KEY_DOWN needs keyCodes or keys'])
  expect(trigger({ type: 'ON_KEY_DOWN', keys: 'Foo' }).errors).toHaveLength(1)
})

test('accepts a longer stored delay again, but not as a new value', () => {
  const long = { trigger: { type: 'AFTER_TIMEOUT', timeout: 15 }, actions: [] }
  expect(convert(long).errors).toHaveLength(1)
  expect(convert(long, '3:3')).toMatchObject({ errors: [], made: { id: '3:3' } })
})

test('converts the direction and duration of transitions', () => {
  expect(transition({ type: 'PUSH', duration: 0.5 }).action).toMatchObject({
    transitionType: 'PUSH_FROM_RIGHT',
    transitionDuration: 0.5,
    easingType: 'OUT_CUBIC',
  })
  expect(
    transition({ type: 'slide_in', direction: 'top', durationMs: 300, duration: 9 }).action,
  ).toMatchObject({ transitionType: 'SLIDE_FROM_BOTTOM', transitionDuration: 0.3 })
  expect(transition({ type: 'DISSOLVE', direction: 'LEFT' }).errors).toHaveLength(1)
  expect(transition({ type: 'DISSOLVE', duration: 300 }).errors[0]).toContain(
    'for milliseconds pass durationMs',
  )
  expect(
    transition({ type: 'DISSOLVE', easing: { type: 'EASE_IN', easingFunctionSpring: {} } }).errors[0],
  ).toContain('only with type CUSTOM_SPRING (got "EASE_IN")')

  const [mass, stiffness, damping] = transition({ type: 'SMART_ANIMATE', easing: 'GENTLE' }).action!
    .easingFunction!
  expect(springSettleTime([mass!, stiffness!, damping!])).toBeCloseTo(0.3, 6)
  const bezier = { x1: 1.5, y1: 2, x2: -1, y2: 0 }
  const custom = { type: 'CUSTOM_CUBIC_BEZIER', easingFunctionCubicBezier: bezier }
  expect(transition({ type: 'DISSOLVE', easing: custom }).action!.easingFunction).toEqual([1, 2, 0, 0])
})

test("rejects destinations that prototypes can't go to", () => {
  const to = (type: string, destinationId: string) => action({ type, destinationId }).errors.join()
  expect(to('NAVIGATE', '1-2')).toBe('')
  expect(to('NAVIGATE', '1:1')).toContain("can't navigate to itself")
  expect(to('NAVIGATE', '1:3')).toContain('"Layer 1:3" (text) is not a top-level frame')
  expect(to('NAVIGATE', '2:1')).toContain('is on another page')
  expect(to('CHANGE_TO', '1:4')).toBe('')
  expect(to('CHANGE_TO', '1:2')).toContain('is not a variant')
  expect(to('SCROLL_TO', '1:3')).toBe('')
  expect(to('SCROLL_TO', '8:8')).toContain('no layer "8:8"')

  const overlay = { position: 'top_left', background: '#00000066', closeOnClickOutside: true }
  expect(action({ type: 'OPEN_OVERLAY', destinationId: '1:2', overlay })).toMatchObject({
    errors: [],
    action: { navigationType: 'OVERLAY', transitionNodeID: '1:2' },
    overlays: [
      {
        frame: '1:2',
        fields: {
          overlayPositionType: 'TOP_LEFT',
          overlayBackgroundAppearance: {
            backgroundType: 'SOLID_COLOR',
            backgroundColor: { r: 0, g: 0, b: 0, a: 0.4 },
          },
          overlayBackgroundInteraction: 'CLOSE_ON_CLICK_OUTSIDE',
        },
      },
    ],
  })
  expect(action({ type: 'NAVIGATE', destinationId: '1:2', overlay }).errors).toHaveLength(1)
})

test("rejects values that don't fit the variable's type", () => {
  const set = (variableId: string, variableValue: unknown) =>
    action({ type: 'SET_VARIABLE', variableId, variableValue })
  expect(set('count', 3).action).toEqual({
    connectionType: 'SET_VARIABLE',
    targetVariable: { id: { guid: '5:1' } },
    targetVariableData: { value: { floatValue: 3 }, dataType: 'FLOAT', resolvedDataType: 'FLOAT' },
  })
  expect(set('brand', '#f00').action).toMatchObject({
    targetVariable: { id: { assetRef: { key: 'a1b2' } } },
    targetVariableData: { value: { colorValue: { r: 1, g: 0, b: 0, a: 1 } } },
  })
  expect(set('open', { expressionFunction: 'and', expressionArguments: [true, 1] }).errors).toEqual([
    '.action.variableValue.expressionArguments[1]: a BOOLEAN value (got FLOAT 1)',
  ])
  const sum = { expressionFunction: 'ADD', expressionArguments: [{ type: 'VARIABLE_ALIAS', id: 'count' }, 1] }
  expect(set('count', sum).errors).toEqual([])
  expect(set('open', sum).errors[0]).toContain('the expression gives a FLOAT, a BOOLEAN is needed here')
  expect(set('open', { type: 'VARIABLE_ALIAS', id: 'count' }).errors[0]).toContain('count is FLOAT')
})

test('reactions stay the same after being written and read again', () => {
  const isMore = { expressionFunction: 'GREATER', expressionArguments: [{ type: 'ALIAS', id: '5:1' }, 3] }
  const given = {
    trigger: { type: 'MOUSE_LEAVE', delay: 0.25 },
    actions: [
      {
        type: 'NAVIGATE',
        destinationId: '1:2',
        preserveScrollPosition: true,
        extraScrollOffset: { x: 0, y: 8 },
        transition: {
          type: 'MOVE_OUT',
          direction: 'BOTTOM',
          matchLayers: true,
          duration: 0.8,
          easing: 'BOUNCY',
        },
      },
      { type: 'URL', url: 'https://example.com' },
      { type: 'SET_VARIABLE_MODE', variableCollectionId: 'Theme', variableModeId: 'Dark' },
      { type: 'UPDATE_MEDIA_RUNTIME', destinationId: '1:3', mediaAction: 'SKIP_TO', newTimestamp: 2 },
      {
        type: 'CONDITIONAL',
        conditionalBlocks: [
          {
            condition: isMore,
            actions: [{ type: 'SET_VARIABLE', variableId: 'brand', variableValue: '#12345678' }],
          },
          { actions: [{ type: 'CLOSE' }, { type: 'NONE' }] },
        ],
      },
    ],
  }
  const first = convert(given, '3:1')
  expect(first.errors).toEqual([])
  const [read] = interactionsToReactions([{ id: '3:0', isDeleted: true }, first.made!])
  expect(read).toMatchObject({ id: '3:1', index: 0, trigger: { type: 'MOUSE_LEAVE', delay: 0.25 } })
  const again = convert(read, '3:1')
  expect(again.errors).toEqual([])
  expect(again.made).toEqual(first.made)
})

test('reads old and incomplete interactions with their defaults', () => {
  const read = (interaction: EnginePrototypeInteraction) => interactionsToReactions([interaction])[0]
  expect(read({})).toEqual({ id: '', index: 0, trigger: { type: 'ON_CLICK' }, actions: [] })
  const moved = {
    connectionType: 'INTERNAL_NODE',
    transitionType: 'MAGIC_MOVE',
    transitionDuration: 0,
  } as const
  expect(read({ event: { interactionType: 'AFTER_TIMEOUT' }, actions: [moved] })).toMatchObject({
    trigger: { timeout: 0.8 },
    actions: [
      {
        navigation: 'NAVIGATE',
        transition: { type: 'SMART_ANIMATE', duration: 0.3, easing: { type: 'EASE_OUT' } },
      },
    ],
  })
  const own = [{ event: {}, actions: [] }]
  expect([isDocShape(own), isDocShape([{ trigger: null, actions: [] }]), isDocShape([])]).toEqual([
    true,
    false,
    false,
  ])
  expect(parseDocumentInteractions(own, lookup, 'reactions', [])[0]!.id).toMatch(/^7:/)
})

test('settings contain only values that differ from the defaults, and defaults are removed', () => {
  const node: Partial<EngineNodeChange> = {
    scrollDirection: 'NONE',
    scrollBehavior: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME',
    prototypeCursor: 'GRAB',
    prototypeScrollbarColor: { r: 1, g: 0, b: 0, a: 0.5 },
  }
  const settings = { scrollBehavior: 'FIXED', prototypeCursor: 'GRAB', prototypeScrollbarColor: '#FF000080' }
  expect(readPrototypeSettings(node)).toEqual(settings)

  const errors: string[] = []
  expect(
    prototypeSettingsToFields(
      { ...settings, overflowDirection: 'none', overlayStack: null },
      'nodes[0]',
      errors,
    ),
  ).toEqual({
    scrollDirection: null,
    overlayStack: null,
    prototypeCursor: 'GRAB',
    scrollBehavior: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME',
    prototypeScrollbarColor: { r: 1, g: 0, b: 0, a: 128 / 255 },
  })
  expect(errors).toEqual([])
  prototypeSettingsToFields({ prototypeCursor: 'paw', flowStartingPoint: { name: 'A' } }, 'nodes[0]', errors)
  expect(errors.map((each) => each.split(':')[0])).toEqual([
    'nodes[0].flowStartingPoint',
    'nodes[0].prototypeCursor',
  ])
})
