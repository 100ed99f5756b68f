/*
 * Checks that the memory source folds reported changes into the document it loads, and that saved
 * versions are independent copies. The fixture lists its nodes in an order that loading must
 * correct, and the tests refer to nodes by ID.
 */
import { expect, test } from 'vitest'
import type { EngineNodeChange } from '../../../shared/schema/index.ts'
import { createMemorySource } from './memory-source.ts'

const node = (
  guid: string,
  parent: string | null,
  position: string,
  more: EngineNodeChange = {},
): EngineNodeChange => ({
  guid,
  type: 'FRAME',
  ...(parent ? { parentIndex: { guid: parent, position } } : {}),
  ...more,
})
const change = (nodeChanges: EngineNodeChange[], blobs?: string[]) => ({
  type: 'NODE_CHANGES' as const,
  sessionID: 1,
  nodeChanges,
  ...(blobs ? { blobs } : {}),
})
/**
 * Two siblings share a position, so their IDs decide the order, while 9:9 has no parent and comes
 * after the document.
 */
const document = () => [
  node('1:2', '0:1', '"'),
  node('1:1', '0:1', '"'),
  node('9:9', null, ''),
  node('0:1', '0:0', '!', { type: 'CANVAS' }),
  node('0:0', null, '', { type: 'DOCUMENT' }),
]

test('keeps the document up to date, with parents first and no duplicate blobs', async () => {
  const source = createMemorySource({ nodeChanges: document(), blobs: ['AA=='] })
  const ids = async () => (await source.load()).nodeChanges.map((each) => each.guid)
  expect(await ids()).toEqual(['0:0', '0:1', '1:1', '1:2', '9:9'])
  const geometry = (commandsBlob: number) => ({ fillGeometry: [{ commandsBlob }] }) as EngineNodeChange
  source.onChanges(
    change(
      [
        { guid: '1:1', ...geometry(0) },
        { guid: '1:2', ...geometry(1) },
      ],
      ['AQ==', 'AA=='],
    ),
    { kind: 'USER' },
  )
  // An update for the unknown node 7:7 must be ignored and not create it.
  source.onChanges(
    change([
      { guid: '7:7', name: 'nobody' },
      { guid: '1:1', phase: 'REMOVED' },
      { guid: '1:2', name: 'Two' },
    ]),
    { kind: 'USER' },
  )
  const { nodeChanges, blobs } = await source.load()
  expect(blobs).toEqual(['AA==', 'AQ=='])
  // The message numbered this blob 1, but its content was already stored as blob 0.
  expect(nodeChanges.find((each) => each.guid === '1:2')).toMatchObject({ name: 'Two', ...geometry(0) })
  expect(await ids()).toEqual(['0:0', '0:1', '1:2', '9:9'])
})

test('versions stay as they were saved', async () => {
  const source = createMemorySource({ nodeChanges: document() }, { versions: true })
  const saved = await source.saveVersion?.({ title: 'First' })
  source.onChanges(change([{ guid: '1:1', phase: 'REMOVED' }]), { kind: 'USER' })
  const version = await source.openVersion?.(saved?.id ?? '')
  expect(version?.nodeChanges).toHaveLength(5)
  // Changes the returned copy; opening the version again must still give five nodes.
  version?.nodeChanges.pop()
  expect((await source.openVersion?.('v1'))?.nodeChanges).toHaveLength(5)
  // Spaces alone count as no title.
  expect(await source.updateVersion?.('v1', { title: '   ' })).toMatchObject({ title: null })
  await expect(source.openVersion?.('v2')).rejects.toThrow("This version doesn't exist")
})
