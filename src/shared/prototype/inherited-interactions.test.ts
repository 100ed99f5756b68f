import { expect, test } from 'vitest'
import type { InteractionType, PrototypeInteraction } from '../schema/index.ts'
import {
  createInteractionOverrides,
  mergeInheritedInteractions,
  replacesInheritedInteraction,
} from './inherited-interactions.ts'

const on = (localID: number, interactionType: InteractionType, isDeleted?: true): PrototypeInteraction => ({
  id: { sessionID: 1, localID },
  event: { interactionType },
  actions: [{ connectionType: 'BACK' }],
  ...(isDeleted && { isDeleted }),
})
const [hover, click, own] = [on(1, 'ON_HOVER'), on(2, 'ON_CLICK'), on(9, 'ON_CLICK')]
const changed = { ...hover, actions: [] }

test.each([
  ['combines interactions with different triggers', [hover], [own], [hover, own]],
  ["the instance's interaction replaces one with the same trigger", [hover, click], [own], [hover, own]],
  ['a changed interaction keeps its index', [hover, click], [changed], [changed, click]],
  ['a deleted interaction stays deleted', [hover], [on(1, 'ON_HOVER', true)], [on(1, 'ON_HOVER', true)]],
  ['an empty list removes all interactions', [hover, click], [], []],
  [
    'includes interactions that the component gets later',
    [hover, on(3, 'DRAG')],
    [hover, own],
    [hover, on(3, 'DRAG'), own],
  ],
])('%s', (_, theirs, mine, seen) => expect(mergeInheritedInteractions(theirs, mine)).toEqual(seen))

test("an instance's interaction replaces another one with the same trigger, but not itself", () => {
  expect([own, click, hover].map((mine) => replacesInheritedInteraction([click], mine))).toEqual([
    true,
    false,
    false,
  ])
})

test('stores only differences, and restores inherited interactions that are no longer replaced', () => {
  const theirs = [hover, click]
  const added = createInteractionOverrides(theirs, undefined, [hover, own])
  // The user saw the component's click interaction and deleted it.
  expect(added).toEqual([own, { ...click, isDeleted: true }])
  expect(createInteractionOverrides(theirs, undefined, theirs)).toBeUndefined()
  const mine = createInteractionOverrides(theirs, undefined, [...theirs, own])
  expect(mine).toEqual([own])
  const shown = mergeInheritedInteractions(theirs, mine)
  expect(shown).toEqual([hover, own])
  // Without the instance's own click interaction, the component's one applies again.
  expect(mergeInheritedInteractions(theirs, createInteractionOverrides(shown, mine, [hover]))).toContainEqual(
    click,
  )
})
