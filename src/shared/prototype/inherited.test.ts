import { expect, test } from 'vitest'
import type { InteractionType, PrototypeInteraction } from '../schema/index.ts'
import { ownOf, replacesInherited, withInherited } from './inherited.ts'

const on = (localID: number, interactionType: InteractionType, isDeleted?: true): PrototypeInteraction => ({
  id: { sessionID: 1, localID },
  event: { interactionType },
  actions: [{ connectionType: 'BACK' }],
  ...(isDeleted && { isDeleted }),
})
const [hover, click, own] = [on(1, 'ON_HOVER'), on(2, 'ON_CLICK'), on(9, 'ON_CLICK')]
const changed = { ...hover, actions: [] }

test.each([
  ['both count', [hover], [own], [hover, own]],
  ['the own one wins where both have the same trigger', [hover, click], [own], [hover, own]],
  ['a changed one stands in the component’s place', [hover, click], [changed], [changed, click]],
  ['one that was taken off stays away', [hover], [on(1, 'ON_HOVER', true)], [on(1, 'ON_HOVER', true)]],
  ['an empty list does without any', [hover, click], [], []],
  ['a component gets one later', [hover, on(3, 'DRAG')], [hover, own], [hover, on(3, 'DRAG'), own]],
])('%s', (_, theirs, mine, seen) => expect(withInherited(theirs, mine)).toEqual(seen))

test('an own one replaces another of the same trigger, not itself', () => {
  expect([own, click, hover].map((mine) => replacesInherited([click], mine))).toEqual([true, false, false])
})

test('an instance keeps only what differs, and what it no longer overrides comes back', () => {
  const theirs = [hover, click]
  const added = ownOf(theirs, undefined, [hover, own])
  // the click was shown, and somebody took it away
  expect(added).toEqual([own, { ...click, isDeleted: true }])
  expect(ownOf(theirs, undefined, theirs)).toBeUndefined()
  const mine = ownOf(theirs, undefined, [...theirs, own])
  expect(mine).toEqual([own])
  const shown = withInherited(theirs, mine)
  expect(shown).toEqual([hover, own])
  // with the own one gone, the component's click counts again
  expect(withInherited(theirs, ownOf(shown, mine, [hover]))).toContainEqual(click)
})
