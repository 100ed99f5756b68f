import { expect, test } from 'vitest'
import { pickFilter } from './filters.ts'

test('choosing a filter again removes it, except the time, which stays until "Any time"', () => {
  const full = pickFilter({}, 'seat:full')
  expect(full).toEqual({ seat: 'full' })
  expect(pickFilter(full, 'seat:full').seat).toBeUndefined()
  expect(pickFilter({ lastActive: '30' }, 'active:30').lastActive).toBe('30')
  expect(pickFilter({ lastActive: '30' }, 'active:all').lastActive).toBeUndefined()
  expect(pickFilter({}, 'ws:a:b')).toEqual({ workspaceId: 'a:b' })
  expect(pickFilter(full, 'other:x')).toBe(full)
})
