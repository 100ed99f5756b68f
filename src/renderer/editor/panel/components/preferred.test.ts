/*
 * Covers preferred components in two stages: editing the list of entries, and replacing local ids
 * with keys when a library is published. The first test uses plain assets and a stub for keys,
 * while the second works on a document in a test editor.
 */
import { expect, test } from 'vitest'
import { documentOf, layer } from '../../../../../engine/fixture.ts'
import { ensureComponentKey } from '../../components/actions.ts'
import type { ComponentAsset } from '../../components/component-index.ts'
import { createTestEditor } from '../../controller/fixture.ts'
import { storePreferredInstanceKeys } from '../../libraries/publishing/publish-draft.ts'
import { updatePreferredInstances } from './PreferredInstancesButton.tsx'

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

test('preferred components are stored by their published key, without duplicates', () => {
  const star = asset('1:1', { key: 'star' })
  const set = asset('1:2', { kind: 'set' })
  // Stands in for creating a key, with a result that shows which asset had none.
  const keyOf = ({ id, key }: ComponentAsset) => key ?? `made for ${id}`
  // Star is already listed under its id `1:1`, so adding it again must neither duplicate the entry
  // nor change it to `star`. The set is new and gets the type `STATE_GROUP`.
  const chosen = updatePreferredInstances([{ type: 'COMPONENT', key: '1:1' }], [star, set], [], keyOf)
  expect(chosen).toEqual([
    { type: 'COMPONENT', key: '1:1' },
    { type: 'STATE_GROUP', key: 'made for 1:2' },
  ])
  // Removing Star must find the entry stored under its id, although `keyOf` returns `star` for it.
  expect(updatePreferredInstances(chosen, [], [star], keyOf)).toEqual(chosen.slice(1))
})

test('publishing replaces the ids of preferred components by keys, which are valid in every file', async () => {
  const ed = await createTestEditor(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Star' }),
      layer('1:2', '0:1', '"', {
        type: 'SYMBOL',
        name: 'Card',
        componentPropDefs: [
          {
            id: '1:9',
            name: 'Icon',
            type: 'INSTANCE_SWAP',
            preferredValues: { instanceSwapValues: [{ type: 'COMPONENT', key: '1:1' }] },
          },
        ],
      } as object),
    ),
  )
  // Star's key is read before the ids are replaced, so that the stored entry can be compared with
  // it below.
  const key = ensureComponentKey(ed, { id: '1:1' })
  expect(key).toMatch(/^[0-9a-f]{40}$/)
  storePreferredInstanceKeys(ed.engine)
  const [def] = ed.engine.readNode('1:2')!.componentPropDefs!
  expect(def!.preferredValues?.instanceSwapValues).toEqual([{ type: 'COMPONENT', key }])
})
