/*
 * Checks how the keyframe states of several layers combine for one field.
 */
import { expect, test } from 'vitest'
import { combineKeyframeStates } from './keyframe-states.ts'

test('the button adds a keyframe if one of the layers has none at the playhead', () => {
  const keyframe = { id: 'k', value: { type: 'FLOAT', value: 1 } } as const
  const states = {
    a: { OPACITY: { state: 'keyframe', keyframe } },
    b: { OPACITY: { state: 'track' } },
  } as const
  // `b` turns the state into `track`, yet the keyframe of `a` is still listed.
  expect(combineKeyframeStates(states, ['a', 'b'], 'OPACITY')).toEqual({
    state: 'track',
    keyframes: [keyframe],
  })
  expect(combineKeyframeStates(states, ['a'], 'OPACITY').state).toBe('keyframe')
  // An empty selection must not count as "all have one".
  expect(combineKeyframeStates(states, [], 'OPACITY').state).toBe('none')
})
