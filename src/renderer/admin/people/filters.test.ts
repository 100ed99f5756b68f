/*
 * Checks how toggleFilter sets, clears and ignores filters.
 */
import { expect, test } from 'vitest'
import { toggleFilter } from './filters.ts'

test('choosing a filter again removes it, except the time, which stays until "Any time"', () => {
  const full = toggleFilter({}, 'seat:full')
  expect(full).toEqual({ seat: 'full' })
  expect(toggleFilter(full, 'seat:full').seat).toBeUndefined()
  expect(toggleFilter({ lastActive: '30' }, 'active:30').lastActive).toBe('30')
  expect(toggleFilter({ lastActive: '30' }, 'active:all').lastActive).toBeUndefined()
  // Only the first colon separates filter and value.
  expect(toggleFilter({}, 'ws:a:b')).toEqual({ workspaceId: 'a:b' })
  // toBe requires the very same object, not an equal copy.
  expect(toggleFilter(full, 'other:x')).toBe(full)
})
