/*
 * Checks the prototype helpers by calling them directly with small literal interactions, actions
 * and ids, without an editor or a stored document. The tests share no mutable state and can run in
 * any order; on builds an interaction and values turns a menu into one string. Several tests go
 * there and back, such as from an action kind to an action and back, or from seconds to text and
 * back. Others compare two modules, so that spring times and device ids stay the same in the
 * prototype, motion and export code.
 */
import { expect, test } from 'vitest'
import { convertDeviceIdForExport } from '../interchange/export-devices.ts'
import { springSettlingTime } from '../motion/easing-curves.ts'
import type { EnginePrototypeAction, EnginePrototypeInteraction, InteractionType } from '../schema/index.ts'
import {
  type ActionKind,
  actionKind,
  actionKindMenuEntries,
  addActionMenuEntries,
  createActionOfKind,
  videoActionLabel,
} from './actions.ts'
import { DEVICE_MODELS, deviceScreenSize, findDevicePreset } from './devices.ts'
import {
  nextFlowName,
  replaceLiveInteractions,
  summarizeInteraction,
  triggerShortLabel,
} from './interactions.ts'
import { keyCodesOfPress, keyTriggerLabel } from './key-triggers.ts'
import { isScreen, orderPresentationScales } from './screens.ts'
import {
  changeSpringDuration,
  easeTransitionProgress,
  easingForCurveEditor,
  easingFunctionFromCurveEditor,
  springParametersOf,
  springSettleTime,
} from './transition-easing.ts'
import { animationAndDirectionOf, listAnimationChoices, transitionTypeOf } from './transitions.ts'
import { changeTriggerType, triggerConflictKey, triggerMenuEntries, unavailableTriggers } from './triggers.ts'
import { formatMediaTime, parseMediaTime } from './video-time.ts'

/**
 * The spread comes after interactionType, so a type inside event would win. Without further
 * arguments the interaction has only its trigger and an empty action list.
 */
const on = (
  interactionType: InteractionType,
  event: EnginePrototypeInteraction['event'] = {},
  actions: EnginePrototypeAction[] = [],
): EnginePrototypeInteraction => ({ event: { interactionType, ...event }, actions })
/**
 * Separators are plain strings and stay as "-", so comparing the one joined string checks the
 * entries, their order and their grouping at once.
 */
const values = (entries: readonly (string | { value: string })[]) =>
  entries.map((entry) => (typeof entry === 'string' ? entry : entry.value)).join(' ')

test('disables triggers that would fire together with another one of the layer', () => {
  // The list passed on contains mine itself, as a layer's full list would. The same object has to
  // be in both arguments.
  const mine = on('ON_HOVER')
  const without = (...others: EnginePrototypeInteraction[]) => unavailableTriggers(mine, [mine, ...others])
  // Of these four, only ON_CLICK is reported as taken.
  expect([...without(on('ON_CLICK'), on('ON_KEY_DOWN'), on('DRAG'), on('AFTER_TIMEOUT'))]).toEqual([
    'ON_CLICK',
  ])
  // A delay makes a difference: MOUSE_IN after 0.5 seconds blocks nothing, while MOUSE_IN without
  // a delay takes up the menu entry MOUSE_ENTER.
  expect([...without(on('MOUSE_IN', { interactionDuration: 0.5 }))]).toEqual([])
  expect([...without(on('MOUSE_IN'))]).toEqual(['MOUSE_ENTER'])
  // An interaction's current trigger stays available, even if another interaction has the same one.
  expect([...without(on('ON_HOVER'))]).toEqual([])

  const keys = { keyTrigger: { keyCodes: [75, 16] } }
  // The codes 75 and 16 come out as 16,75, so two interactions with the same keys conflict in
  // whatever order the keys were recorded. An event without a device counts as KEYBOARD.
  expect(triggerConflictKey(on('ON_KEY_DOWN', keys).event)).toBe('ON_KEY_DOWN:KEYBOARD:16,75')
  // A timeout of 0 gives the same conflict key as one of 0.8 seconds.
  expect(triggerConflictKey({ interactionType: 'AFTER_TIMEOUT', transitionTimeout: 0 })).toBe(
    'AFTER_TIMEOUT:0.8',
  )
})

test("disables triggers that don't suit the interaction's actions", () => {
  // The interaction is alone in its list, so a disabled entry can only come from its own actions,
  // not from a conflict with another trigger.
  const allowed = (...actions: EnginePrototypeAction[]) => {
    const interaction = on('AFTER_TIMEOUT', {}, actions)
    const off = unavailableTriggers(interaction, [interaction])
    return values(triggerMenuEntries(true, off).filter((entry) => entry !== '-' && !entry.disabled))
  }
  const link: EnginePrototypeAction = { connectionType: 'URL' }
  // The link sits in the second block and the first block has no actions field, so the search has
  // to go into nested blocks and cope with missing lists.
  const inBranch = { connectionType: 'CONDITIONAL', conditionalActions: [{}, { actions: [link] }] } as const
  expect(allowed(inBranch as never)).toBe('NONE ON_CLICK ON_DOUBLE_CLICK MOUSE_UP AFTER_TIMEOUT')
  const back: EnginePrototypeAction = { connectionType: 'BACK' }
  expect(allowed(back)).not.toContain('ON_HOVER')
  // The limit depends on the number of actions: one BACK rules out ON_HOVER, two of them don't.
  expect(allowed(back, back)).toContain('ON_HOVER')
  expect(allowed({ connectionType: 'UPDATE_MEDIA_RUNTIME' })).not.toMatch(/DRAG|ON_PRESS|ON_HOVER/)
})

test('changing the trigger keeps only the settings that both triggers have', () => {
  const enter = on('MOUSE_IN', { interactionDuration: 0.5 }, [{ connectionType: 'BACK' }])
  const leave = changeTriggerType(enter, 'MOUSE_LEAVE')
  // toEqual ignores properties that are undefined, so this checks the values that remain and not
  // whether a dropped key is absent from the object.
  expect(leave).toEqual({
    event: { interactionType: 'MOUSE_LEAVE', interactionMaintained: true, interactionDuration: 0.5 },
    actions: enter.actions,
  })
  expect(changeTriggerType(leave, 'AFTER_TIMEOUT').event).toEqual({
    interactionType: 'AFTER_TIMEOUT',
    transitionTimeout: 0.8,
  })
  const key = on('ON_KEY_DOWN', { keyTrigger: { keyCodes: [65] } })
  expect(changeTriggerType(key, 'ON_MEDIA_HIT').event).toEqual({
    interactionType: 'ON_MEDIA_HIT',
    mediaHitTime: 0,
  })
  // Choosing the current trigger again must not reset its settings: the recorded key 65 survives.
  expect(changeTriggerType(key, 'ON_KEY_DOWN')).toEqual(key)
})

test('changing the kind of an action keeps the destination and transition if both kinds have them', () => {
  const push: EnginePrototypeAction = {
    connectionType: 'INTERNAL_NODE',
    navigationType: 'NAVIGATE',
    transitionNodeID: '1:2',
    transitionType: 'PUSH_FROM_LEFT',
    transitionDuration: 0,
    easingType: 'CUSTOM_CUBIC',
    easingFunction: [0, 0, 1, 1],
  }
  // The destination and the custom curve carry over, but the duration of 0 is replaced by 0.3.
  expect(createActionOfKind('OVERLAY', push)).toEqual({
    ...push,
    navigationType: 'OVERLAY',
    transitionDuration: 0.3,
  })
  // These kinds lead to other layers than NAVIGATE does, so the frame 1:2 can't stay as their
  // destination.
  expect(createActionOfKind('CHANGE_TO', push)).not.toHaveProperty('transitionNodeID')
  expect(createActionOfKind('SCROLL_TO', push)).not.toHaveProperty('transitionNodeID')
  expect(createActionOfKind('URL', push)).toEqual({
    connectionType: 'URL',
    connectionURL: '',
    openUrlInNewTab: true,
  })
  // Video actions hand their target layer on to each other, but not to NAVIGATE, which needs a
  // frame.
  const play = { ...createActionOfKind('VIDEO_PLAY', push), transitionNodeID: '1:3' }
  expect(createActionOfKind('VIDEO_JUMP', play)).toMatchObject({
    transitionNodeID: '1:3',
    mediaSkipByAmount: 5,
  })
  expect(createActionOfKind('NAVIGATE', play)).not.toHaveProperty('transitionNodeID')

  const choices = { changeTo: true, conditional: true, video: true }
  // With all choices switched on, each enabled entry must produce an action that is recognised as
  // the same kind. A kind added to the menu but not to both functions fails here.
  for (const entry of actionKindMenuEntries(choices))
    if (entry !== '-' && !entry.disabled) {
      const kind = entry.value as ActionKind
      expect(actionKind(createActionOfKind(kind, push))).toBe(kind)
    }
  expect(values(addActionMenuEntries({ changeTo: false, conditional: false, video: false }))).toBe(
    'NAVIGATE BACK SCROLL_TO URL - OVERLAY SWAP CLOSE - SET_VARIABLE SET_VARIABLE_MODE - ANIMATION_PLAY ANIMATION_PLAYHEAD',
  )
})

test('converts transitions to an animation with a direction, and back', () => {
  // The direction is the opposite of the side in the stored name: FROM_LEFT gives RIGHT, and
  // TO_TOP gives DOWN.
  expect(animationAndDirectionOf('PUSH_FROM_LEFT')).toEqual({ animation: 'PUSH', direction: 'RIGHT' })
  expect(animationAndDirectionOf('MOVE_OUT_TO_TOP')).toEqual({ animation: 'MOVE_OUT', direction: 'DOWN' })
  expect(animationAndDirectionOf('MAGIC_MOVE').animation).toBe('SMART_ANIMATE')
  expect(animationAndDirectionOf(undefined)).toEqual({ animation: 'INSTANT', direction: 'LEFT' })
  // Only the animation is compared after the round trip, not the direction, because an animation
  // such as INSTANT has none to store.
  for (const { value } of listAnimationChoices('NAVIGATE', 'ON_CLICK'))
    for (const direction of ['LEFT', 'RIGHT', 'UP', 'DOWN'] as const)
      expect(animationAndDirectionOf(transitionTypeOf(value, direction)).animation).toBe(value)
  const allowed = listAnimationChoices('SWAP', 'DRAG').filter(({ disabled }) => !disabled)
  expect(values(allowed)).toBe('SMART_ANIMATE MOVE_IN')
})

test('springs keep their damping ratio when their duration changes', () => {
  // SPRING ignores the stored numbers, while CUSTOM_SPRING keeps its damping of 10 and replaces
  // only the unusable stiffness of 0.
  expect(springParametersOf('SPRING', [1, 500, 5])).toEqual([1, 100, 15])
  expect(springParametersOf('CUSTOM_SPRING', [1, 0, 10])).toEqual([1, 100, 10])
  expect(springParametersOf('SPRING_PRESET_TWO')).toEqual([1, 600, 15])
  // The damping ratio is damping / (2 × √(stiffness × mass)): 15 / 20 before and 24 / 32 after,
  // both 0.75.
  expect(changeSpringDuration([1, 100, 15], 0.5)).toEqual([1, 256, 24])
  // Here √stiffness is 8 / 0.7 rounded to 11.43. Its square is 130.6449, and 2 × 0.75 × 11.43
  // gives the damping of 17.145.
  const [, stiffness, damping] = changeSpringDuration([1, 100, 15], 0.7)
  expect([stiffness, damping]).toEqual([expect.closeTo(130.6449, 6), expect.closeTo(17.145, 6)])
  // A duration of 0 would otherwise lead to a division by zero, and so to Infinity or NaN.
  expect(changeSpringDuration([1, 100, 0], 0).every(Number.isFinite)).toBe(true)
  expect(springSettleTime([1, 100, 15])).toBe(springSettlingTime({ mass: 1, stiffness: 100, damping: 15 }))

  // Bounce is 1 minus the damping ratio: 0.25 means a ratio of 0.75, which is a damping of 15 at
  // stiffness 100.
  expect(
    easingFunctionFromCurveEditor({ type: 'CUSTOM_SPRING', easingFunctionSpring: { bounce: 0.25 } }),
  ).toEqual([1, 100, 15])
  // Full bounce would mean no damping at all, so the damping stops at 0.2. The fourth number of
  // the previous function is kept.
  expect(
    easingFunctionFromCurveEditor(
      { type: 'CUSTOM_SPRING', easingFunctionSpring: { bounce: 1 } },
      [1, 100, 3, 7],
    ),
  ).toEqual([1, 100, 0.2, 7])
  expect(easingForCurveEditor('CUSTOM_SPRING', [1, 100, 0])?.easingFunctionSpring).toEqual({ bounce: 1 })
  expect(easingForCurveEditor('GENTLE_SPRING')).toBeNull()
})

test('transitions support every stored easing and end at their target', () => {
  const half = (easingType?: string, easingFunction?: number[]) =>
    easeTransitionProgress({ easingType, easingFunction } as never, 0.5)
  const easeOut = half('OUT_CUBIC')
  // A missing or unknown easing, and a custom curve without its numbers, must behave exactly like
  // OUT_CUBIC instead of failing.
  for (const other of [undefined, 'HOLD', 'CUSTOM_CUBIC', 'FROM_THE_FUTURE'])
    expect(half(other)).toBe(easeOut)
  expect(half('IN_CUBIC')).toBe(half('EASE_IN'))
  expect(half('LINEAR')).toBeCloseTo(0.5, 6)
  // This curve stays flat for long and rises late: halfway through it has reached only about
  // 0.009.
  expect(half('CUSTOM_CUBIC', [1, 0, 1, 0])).toBeLessThan(0.2)
  // A spring without damping would swing on for ever, so the end value has to be set and not
  // computed.
  expect(easeTransitionProgress({ easingType: 'CUSTOM_SPRING', easingFunction: [1, 100, 0] }, 1)).toBe(1)
})

test('records each key once and lists modifiers in their usual order', () => {
  const up = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false }
  expect(keyCodesOfPress({ ...up, keyCode: 75, ctrlKey: true, shiftKey: true })).toEqual([17, 16, 75])
  // Pressing Shift alone also sets shiftKey, which would record 16 twice without the check in
  // keyCodesOfPress.
  expect(keyCodesOfPress({ ...up, keyCode: 16, shiftKey: true })).toEqual([16])
  // The second Meta key keeps its own code 93, and 91 isn't added in front of it.
  expect(keyCodesOfPress({ ...up, keyCode: 93, metaKey: true })).toEqual([93])
  expect(keyTriggerLabel([65, 17], true)).toBe('⌃A')
  expect(keyTriggerLabel([16, 17, 112], false)).toBe('Ctrl+Shift+F1')
  // These calls leave out isMac and so depend on the system. That works because a label of at most
  // one ordinary key has no symbol or separator that differs. 98 is digit 2 of the number pad (98
  // - 96).
  expect([keyTriggerLabel(), keyTriggerLabel([98]), keyTriggerLabel([39])]).toEqual(['', '2', '→'])
})

test('describes an interaction in one line', () => {
  const names: Record<string, string> = { '1:1': 'Cart', '1:2': 'Size=Large, State=Hover' }
  // The lookup returns null for an unknown id, as for a layer that no longer exists.
  const line = (action?: EnginePrototypeAction) =>
    summarizeInteraction(on('ON_CLICK', {}, action ? [action] : []), (id) => names[id] ?? null).action
  const to = (kind: ActionKind, transitionNodeID?: string) =>
    line({
      ...createActionOfKind(kind),
      ...(transitionNodeID && { transitionNodeID: transitionNodeID as never }),
    })
  // An unknown destination and a missing one read the same.
  expect([to('NAVIGATE', '1:1'), to('NAVIGATE', '9:9'), to('NAVIGATE')]).toEqual(['Cart', 'None', 'None'])
  expect(to('CHANGE_TO', '1:2')).toBe('Large, Hover')
  const url = (connectionURL: string) => line({ connectionType: 'URL', connectionURL })
  // The web scheme is cut off whatever its case, but mailto: stays because the rest alone would
  // not show what the link does.
  expect([url('HTTPS://a.b/c'), url('mailto:a@b.c'), url('')]).toEqual(['a.b/c', 'mailto:a@b.c', 'None'])
  expect([line(), line({ connectionType: 'BACK' })]).toEqual(['None', 'Back'])
  expect(videoActionLabel(createActionOfKind('VIDEO_JUMP'))).toBe('Jump forward 5s')
  expect(triggerShortLabel(on('ON_MEDIA_HIT', { mediaHitTime: 61.5 }))).toBe('Video hits 1:01.5')
})

test('keeps deleted interactions after the live ones', () => {
  const [one, gone, two] = [
    { id: '1:1' },
    { id: '1:2', isDeleted: true },
    { id: '1:3', isDeleted: false },
  ] as const
  // The new order of the live interactions is taken over, and the deleted one moves to the end
  // instead of being lost.
  expect(replaceLiveInteractions<EnginePrototypeInteraction>([one, gone], [two, one])).toEqual([
    two,
    one,
    gone,
  ])
  expect(replaceLiveInteractions<EnginePrototypeInteraction>([one], [])).toBeNull()
  // Names of another form don't count: there are three names, but the next number is 3, not 4.
  expect(nextFlowName(['Flow 1', 'Checkout', 'Flow 2'])).toBe('Flow 3')
})

test('parses formatted video times', () => {
  for (const seconds of [0, 7, 61.5, 59.996, 754, 0.25]) {
    const text = formatMediaTime(seconds)
    // One decimal means a tolerance of 0.05, enough for 59.996, which comes back as 60.
    expect(parseMediaTime(text)).toBeCloseTo(seconds, 1)
  }
  // Rounding to hundredths has to come before the split into minutes and seconds, or this would
  // read "0:60".
  expect(formatMediaTime(59.996)).toBe('1:00')
  expect([' 1:02:03 ', '1,5', '.5'].map(parseMediaTime)).toEqual([3723, 1.5, 0.5])
  expect(['', '1:', 'soon', '-3', '1:2:3:4'].map(parseMediaTime)).toEqual([null, null, null, null, null])
})

test('finds devices by the longest matching id', () => {
  // The && passes a null result on, so an unknown id can be compared with null.
  const found = (id: string) =>
    findDevicePreset(id) && [findDevicePreset(id)!.preset[0], findDevicePreset(id)!.model]
  // IPHONE_16 and IPHONE_16_PRO also begin this id. Only the longest match leaves a valid colour
  // as the rest.
  expect(found('IPHONE_16_PRO_MAX_DESERT_TITANIUM')).toEqual(['IPHONE_16_PRO_MAX', 'DESERT_TITANIUM'])
  expect(found('IPHONE_16_PRO')).toEqual(['IPHONE_16_PRO', 'BLACK_TITANIUM'])
  expect(found('APPLE_WATCH')).toEqual(['APPLE_WATCH', ''])
  // GOLD isn't a colour of this device, so the whole id is refused instead of falling back to the
  // default colour.
  expect([found(''), found('IPHONE_16_GOLD')]).toEqual([null, null])
  // Exports name a device in its default colour like the device without a colour.
  for (const [id, [model]] of Object.entries(DEVICE_MODELS))
    expect(convertDeviceIdForExport(`${id}_${model![0]}`), id).toBe(convertDeviceIdForExport(id))

  const turned = { type: 'PRESET', presetIdentifier: 'IPHONE_16', rotation: 'CCW_90' } as const
  // A quarter turn swaps the sides: 393 × 852 becomes 852 × 393.
  expect(deviceScreenSize(turned)).toEqual({ x: 852, y: 393 })
  expect(deviceScreenSize({ ...turned, type: 'PRESENTATION' })).toBeNull()
})

test('screens are frames and components directly on the page or in a section', () => {
  expect(isScreen({ type: 'SYMBOL' }, 'SECTION')).toBe(true)
  // Each row breaks one condition: the parent, resizeToFit, isStateGroup or the layer type.
  for (const [layer, parent] of [
    [{ type: 'FRAME' }, 'FRAME'],
    [{ type: 'FRAME', resizeToFit: true }, 'CANVAS'],
    [{ type: 'FRAME', isStateGroup: true }, 'CANVAS'],
    [{ type: 'TEXT' }, 'CANVAS'],
  ] as const)
    expect(isScreen(layer, parent)).toBe(false)
  // With a device and a first frame 1440 wide, ACTUAL moves to the front although only FILL was
  // stored.
  expect(orderPresentationScales({ scaleOrder: ['FILL'], device: true, firstFrameWidth: 1440 })[0]).toBe(
    'ACTUAL',
  )
  expect(orderPresentationScales({ scaleOrder: ['FILL'] })).toEqual(['FILL'])
})
