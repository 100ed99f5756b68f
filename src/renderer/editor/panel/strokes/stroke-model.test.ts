/*
 * Checks how `strokeSideOf` and `strokeSideFields` convert between one weight for all sides and a
 * weight per side.
 */
import { expect, test } from 'vitest'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { strokeSideFields, strokeSideOf } from './stroke-model.ts'

const box = (fields: Partial<NodeRecord>): NodeRecord => ({ guid: '1:1', type: 'RECTANGLE', ...fields })

test('changing which sides have a stroke keeps the weights', () => {
  const top = box({
    strokeWeight: 1,
    borderStrokeWeightsIndependent: true,
    borderTopWeight: 2,
    borderRightWeight: 0,
    borderBottomWeight: 0,
    borderLeftWeight: 0,
  })
  expect(strokeSideOf(top)).toBe('TOP')
  expect(strokeSideFields(top, 'CUSTOM')).toMatchObject({ borderTopWeight: 2, borderLeftWeight: 0 })
  // The result is 2, the largest side weight, and not the `strokeWeight` of 1, which doesn't count
  // while the sides are independent.
  expect(strokeSideFields(top, 'ALL')).toEqual({ borderStrokeWeightsIndependent: false, strokeWeight: 2 })
  const plain = box({ strokeWeight: 3 })
  expect(strokeSideOf(plain)).toBe('ALL')
  // The leftover top weight of 2 must be ignored here, because the sides no longer have weights of
  // their own.
  const thinner = box({ ...top, borderStrokeWeightsIndependent: false, strokeWeight: 1 })
  expect(strokeSideFields(thinner, 'TOP')).toMatchObject({ strokeWeight: 1, borderTopWeight: 1 })
  expect(strokeSideFields(plain, 'LEFT')).toMatchObject({ borderLeftWeight: 3, borderTopWeight: 0 })
})
