import { expect, test } from 'vitest'
import { applyFilterEntry } from './filters.ts'

test('choosing a filter again removes it, except the time, which stays until "Any time"', () => {
  const full = applyFilterEntry({}, 'seat:full')
  expect(full).toEqual({ seat: 'full' })
  expect(applyFilterEntry(full, 'seat:full').seat).toBeUndefined()
  expect(applyFilterEntry({ lastActive: '30' }, 'active:30').lastActive).toBe('30')
  expect(applyFilterEntry({ lastActive: '30' }, 'active:all').lastActive).toBeUndefined()
  expect(applyFilterEntry({}, 'ws:a:b')).toEqual({ workspaceId: 'a:b' })
  expect(applyFilterEntry(full, 'other:x')).toBe(full)
})
