/*
 * Writes a small file into a store that runs in the test, then inserts its frame into an editor
 * with an empty document. The search hit carries only ids, so `insertSearchResult` has to open the
 * other file through the mocked `getStoreClient` and copy the frame from there. The same file is
 * then used for a layer that doesn't exist and for a viewer who may not copy.
 */
import { expect, test, vi } from 'vitest'
import { encodeMessage, type NodeChange } from '../../../shared/schema/index.ts'
import type { SearchHit, SearchKind, StoreRepositories } from '../../../shared/store/index.ts'
import { StoreInPage } from '../../../store/page/store.ts'
import { createTestEditor } from '../controller/fixture.ts'
import { EMPTY_DOCUMENT } from '../samples/empty.ts'
import { insertSearchResult } from './insert-result.ts'

/**
 * `vi.mock` calls are moved above the imports, so the object that their factories use must be
 * hoisted too. `api` is read when the client is requested, which lets the test fill it in later.
 */
const store = vi.hoisted(() => ({ api: null as unknown as StoreRepositories }))
vi.mock('../../../store/page/index.ts', () => ({ getStoreClient: () => store.api }))
vi.mock('../fonts/index.ts', () => ({ fonts: undefined }))

test('inserts the latest state of another file’s design, unless its owner forbids copying', async () => {
  store.api = (await StoreInPage.open()).api({})
  const { files, workspace } = store.api
  const { fileKey } = await workspace.createFile({ name: 'Screens' })
  // The new layers use the session id that the store assigns here, so the frame's id is only known
  // at run time.
  const { sessionID } = await files.open(fileKey, { mode: 'edit' })
  const page = { sessionID: 0, localID: 1 }
  const frame = { sessionID, localID: 1 }
  const nodeChanges = [
    {
      guid: frame,
      phase: 'CREATED',
      type: 'FRAME',
      name: 'Login',
      size: { x: 100, y: 100 },
      parentIndex: { guid: page, position: 'a' },
      transform: { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
    },
    {
      guid: { sessionID, localID: 2 },
      phase: 'CREATED',
      type: 'ROUNDED_RECTANGLE',
      name: 'Fresh',
      parentIndex: { guid: frame, position: 'a' },
      size: { x: 10, y: 10 },
    },
  ] as NodeChange[]
  const message = encodeMessage({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges, blobs: [] })
  // The layers exist only as this appended edit. Finding "Fresh" in the copy below shows that such
  // edits are included.
  await files.append(fileKey, { sessionID, batchSeq: 1, kind: 'edit', message })

  const ed = await createTestEditor(EMPTY_DOCUMENT)
  const hit = (nodeId: string, kind: SearchKind = 'frame') =>
    ({ doc: { fileKey, nodeId, pageId: '0:1', kind, name: 'Login' } }) as SearchHit
  const placed = await insertSearchResult(ed, hit(`${sessionID}:1`))
  expect(ed.engine.readNodes([placed!], { subtree: true }).map(({ name }) => name)).toEqual([
    'Login',
    'Fresh',
  ])
  // No layer has this id, so nothing is encoded and the result is null instead of an error.
  expect(await insertSearchResult(ed, hit('77:7'))).toBeNull()

  const shared = vi.spyOn(workspace, 'getFile').mockResolvedValue({ space: { kind: 'org' } } as never)
  // Extends the same object that `getStoreClient` returns, so the export check sees a viewer
  // without the right to export.
  Object.assign(store.api, {
    multiplayer: {
      fileState: async () => ({ role: 'viewer' }),
      fileInfo: async () => ({ access: { canExport: false } }),
    },
  })
  await expect(insertSearchResult(ed, hit(`${sessionID}:1`))).rejects.toThrow('doesn’t allow viewers to copy')
  shared.mockRestore()
})
