/*
 * Checks how `combinedState` merges one field's state across layers.
 */
import { expect, test } from 'vitest'
import { combinedState } from './states.ts'

test('the button adds a keyframe if one of the layers has none at the playhead', () => {
  const keyframe = { id: 'k', value: { type: 'FLOAT', value: 1 } } as const
  const states = {
    a: { OPACITY: { state: 'keyframe', keyframe } },
    b: { OPACITY: { state: 'track' } },
  } as const
  // The keyframe of `a` stays in the list although the state is only `track`.
  expect(combinedState(states, ['a', 'b'], 'OPACITY')).toEqual({ state: 'track', keyframes: [keyframe] })
  expect(combinedState(states, ['a'], 'OPACITY').state).toBe('keyframe')
  // No layers gives `none`, not `keyframe`.
  expect(combinedState(states, [], 'OPACITY').state).toBe('none')
})
