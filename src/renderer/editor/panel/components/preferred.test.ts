import { expect, test } from 'vitest'
import type { ComponentAsset } from '../../components/component-index.ts'
import { changedPreferred } from './PreferredInstances.tsx'

const asset = (id: string, more: Partial<ComponentAsset> = {}): ComponentAsset => ({
  id,
  name: id,
  kind: 'component',
  target: id,
  page: '',
  pageName: '',
  frame: null,
  frameName: null,
  ...more,
})

test('preferred components are named by their published key, and none twice', () => {
  const star = asset('1:1', { key: 'star' })
  const set = asset('1:2', { kind: 'set' })
  const chosen = changedPreferred([{ type: 'COMPONENT', key: '1:1' }], [star, set], [])
  expect(chosen).toEqual([
    { type: 'COMPONENT', key: '1:1' },
    { type: 'STATE_GROUP', key: '1:2' },
  ])
  expect(changedPreferred(chosen, [], [star])).toEqual(chosen.slice(1))
})
