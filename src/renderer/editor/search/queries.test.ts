/*
 * Checks how user input becomes a query, which hits are dropped afterwards, and how the states of
 * two models are merged into one download. The index and the models are fakes with fixed answers,
 * so the tests look mainly at the query that was sent and at what is left of the hits.
 */
import { expect, test, vi } from 'vitest'
import type { SearchHit, SearchQuery } from '../../../shared/store/index.ts'
import type { Embedder } from './embedder.ts'
import { runSearch } from './queries.ts'
import {
  combineModelStates,
  downloadSearchModels,
  type ModelCalls,
  searchModelsState,
} from './search-models.ts'
import { findSimilarComponents } from './similar-components.ts'

/**
 * One number is enough to tell which method made a vector: 1 for an image, 2 for text compared
 * with images, 3 for text.
 */
const vector = (value: number) => new Float32Array([value])
const embedder: Embedder = {
  image: async () => vector(1),
  embedTextForImages: async () => vector(2),
  text: async () => vector(3),
}
const image = { width: 1, height: 1, pixels: new Uint8ClampedArray(4) }
const hit = (nodeId: string, exact = false) =>
  ({ doc: { fileKey: 'f', nodeId, name: nodeId }, libraryKey: 'f', score: 1, exact }) as SearchHit

/**
 * Returns the same hits whatever the query is, so a hit that is missing from a result was removed
 * by the tested code. `asked` gives the latest query.
 */
function index(...hits: SearchHit[]) {
  const query = vi.fn(async (_query: SearchQuery) => hits)
  return { query, asked: () => query.mock.calls.at(-1)?.[0] }
}

test('searches by text, or only by image if both are given', async () => {
  const repo = index(hit('a'), hit('b'))
  // Blank text ends the search before the index is asked.
  expect(await runSearch(repo, { text: '  ' }, embedder)).toEqual({ hits: [], semantic: false })
  expect(repo.query).not.toHaveBeenCalled()
  await runSearch(repo, { text: ' login ', limit: 3 }, null)
  // Without models the text is still searched, trimmed and without vectors.
  expect(repo.asked()).toEqual({ sort: 'relevance', limit: 3, text: 'login' })
  await runSearch(repo, { text: 'login', sort: 'modified' }, embedder)
  expect(repo.asked()).toEqual({ sort: 'modified', text: 'login', clip: vector(2), textVec: vector(3) })
  const { hits } = await runSearch(
    repo,
    { text: 'login', image, exclude: { fileKey: 'f', nodeId: 'a' } },
    embedder,
  )
  // The text is left out because an image is given. `exclude` isn't part of the query either: "a"
  // is filtered from the hits after the index has returned them.
  expect([repo.asked(), hits]).toEqual([{ sort: 'relevance', clip: vector(1) }, [hit('b')]])
  // Unlike text, an image has nothing to fall back on without the models, so the search rejects.
  await expect(runSearch(repo, { image }, null)).rejects.toThrow(
    'Download the models to search with an image.',
  )
})

test('leaves out similar components that are already listed or match by name', async () => {
  const repo = index(hit('a'), hit('b', true), hit('c'))
  const listed = [{ libraryKey: 'f', nodeId: 'a' }]
  // "a" is already listed under the same library and id, and "b" is an exact match, so only "c"
  // remains.
  expect(await findSimilarComponents(repo, 'button', listed, null, embedder)).toEqual([hit('c')])
  expect(repo.asked()).toMatchObject({ kinds: ['component', 'componentSet'], limit: 13 })
  // The fake index would still return hits here, but without models the result is empty.
  expect(await findSimilarComponents(repo, 'button', listed, null, null)).toEqual([])
})

const info = [
  { id: 'clip-vit-b32', files: [{ size: 100 }] },
  { id: 'minilm-l6', files: [{ size: 20 }] },
]

test('shows both models as one download, and fetches only the missing one', async () => {
  const asked: string[] = []
  const api = {
    models: async () => ({ info, state: [{ id: 'clip-vit-b32', state: 'ready', bytes: 100 }] }),
    onModelState: () => () => {},
    async modelDownload({ id }: { id: string }) {
      asked.push(id)
      // A failed download resolves with an error state instead of rejecting.
      // `downloadSearchModels` has to turn this into the rejection expected below.
      return asked.length === 1
        ? { id, state: 'error', bytes: 20, error: 'The disk is full.' }
        : { id, state: 'ready', bytes: 20 }
    },
  } as unknown as ModelCalls
  // The size covers both models, 100 + 20, although only the second one is missing.
  expect(await searchModelsState(api)).toEqual({ state: 'absent', bytes: 120, missing: ['minilm-l6'] })
  const heard = vi.fn()
  await expect(downloadSearchModels(api, heard)).rejects.toThrow('The disk is full.')
  await downloadSearchModels(api, heard)
  // The second attempt asks for the same model again. The one that is ready isn't requested in
  // either attempt.
  expect([asked, heard.mock.calls.at(-1)![0].state]).toEqual([['minilm-l6', 'minilm-l6'], 'ready'])
  expect((await searchModelsState(null)).state).toBe('unavailable')
  // A model that is ready counts as fully received: 100 + 5 = 105 of 120 bytes. One that is still
  // downloading is listed as missing.
  expect(
    combineModelStates([
      { id: 'a', state: 'ready', bytes: 100 },
      { id: 'b', state: 'downloading', bytes: 20, received: 5 },
    ]),
  ).toEqual({ state: 'downloading', bytes: 120, received: 105, missing: ['b'] })
})
