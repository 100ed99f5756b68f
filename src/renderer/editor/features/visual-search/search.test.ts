/*
 * Exercises `VisualSearch` with fake services, so no index, model or image file is needed. `open`
 * builds a search whose repository finds two designs, and each test swaps only the services it
 * cares about. The tests write to `state` directly, call an action, await it and read the state
 * again. They cover the order of overlapping searches, similarity to a layer, and the messages for
 * missing models or unreadable images.
 */
import { expect, test, vi } from 'vitest'
import type { SearchHit, SearchQuery } from '../../../../shared/store/index.ts'
import type { Embedder } from '../../search/embedder.ts'
import { VisualSearch, type VisualSearchServices } from './search.ts'

const hit = (nodeId: string) => ({ doc: { fileKey: 'f', nodeId, name: nodeId }, score: 1 }) as SearchHit
const image = { width: 1, height: 1, pixels: new Uint8ClampedArray(4) }
const vector = async () => new Float32Array(1)
const embedder: Embedder = { image: vector, embedTextForImages: vector, text: vector }

function open(parts: Partial<VisualSearchServices> = {}) {
  const query = vi.fn(async (_query: SearchQuery) => [hit('a'), hit('b')])
  const search = new VisualSearch({
    repo: { query },
    embedder: async () => embedder,
    models: null,
    source: { fileKey: 'f', pixels: async (nodeId) => (nodeId === 'empty' ? null : image) },
    decode: async () => image,
    indexMoreDesigns: async () => false,
    ...parts,
  })
  return { search, query, state: search.state.get }
}

test('shows the results of the latest search, even if an earlier one finishes later', async () => {
  // Keeps the resolver of each query, so that the test decides which search is answered first.
  const answers: ((hits: SearchHit[]) => void)[] = []
  const query = () => new Promise<SearchHit[]>((done) => answers.push(done))
  const { search, state } = open({ repo: { query } })
  search.state.set({ text: 'old' })
  const old = search.search()
  // `search` awaits the embedder before it queries, so the query isn't there yet when the call
  // returns.
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  search.state.set({ text: 'new' })
  const latest = search.search()
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  answers[1]!([hit('new')])
  await latest
  answers[0]!([hit('old')])
  await old
  expect(state()).toMatchObject({ hits: [hit('new')], busy: false })
})

test('leaves a layer out of the designs that are similar to it', async () => {
  // The fake repository returns both `a` and `b` whatever the query, so `a` can only disappear
  // through the `origin` of the image.
  const { search, state } = open()
  await search.searchSimilarTo({ nodeId: 'a', name: 'Card' })
  expect([state().image?.label, state().hits]).toEqual(['Card', [hit('b')]])
  await search.searchSimilarTo(null)
  expect([state().error, state().hits]).toEqual(['Select a layer to find more like it.', null])
  await search.searchSimilarTo({ nodeId: 'empty', name: '' })
  expect(state().error).toBe("The selection couldn't be drawn.")
})

test('without the models, finds names by text, and asks for the download to search with an image', async () => {
  const { search, state, query } = open({ embedder: async () => null })
  search.state.set({ text: 'login' })
  await search.search()
  expect([state().semantic, query.mock.calls[0]![0]]).toEqual([
    false,
    { sort: 'relevance', limit: 120, text: 'login' },
  ])
  // Reading the image succeeds here. The search after it fails, which also clears the hits of the
  // text search.
  await search.searchByImage(new Blob())
  expect(state()).toMatchObject({ error: 'Download the models to search with an image.', hits: null })
  const broken = open({ decode: async () => Promise.reject(new Error('no picture')) })
  await broken.search.searchByImage(new Blob())
  expect(broken.state().error).toBe("The image couldn't be read.")
})
