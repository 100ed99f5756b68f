import { expect, test } from 'vitest'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { SHAPE_PROPERTIES } from '../../../../shared/schema/index.ts'
import { look } from './select-same.ts'

const corners = (radius: number): Partial<NodeRecord> => ({
  rectangleTopLeftCornerRadius: radius,
  rectangleTopRightCornerRadius: radius,
  rectangleBottomRightCornerRadius: radius,
  rectangleBottomLeftCornerRadius: radius,
})
const looks = (fields: Partial<NodeRecord>) =>
  look({ guid: '1:1', type: 'ROUNDED_RECTANGLE', ...fields } as NodeRecord, SHAPE_PROPERTIES)

test('equal radii look the same however they are stored', () => {
  const one = looks({ cornerRadius: 8 })
  expect(looks({ cornerRadius: 8, ...corners(8), rectangleCornerRadiiIndependent: true })).toBe(one)
  expect(looks({ ...corners(8), rectangleCornerRadiiIndependent: true })).toBe(one)
  expect(looks({ cornerRadius: 8, ...corners(3) })).toBe(one)
  expect(
    looks({ ...corners(8), rectangleTopLeftCornerRadius: 2, rectangleCornerRadiiIndependent: true }),
  ).not.toBe(one)
  expect(looks({ cornerRadius: 0, ...corners(0) })).toBe(looks({}))
})
