import { encodePixels } from '../../../shared/export/images.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { editorBridge } from '../route/spare-page.ts'
import { whenIdle } from '../session/scheduling.ts'
import { getEmbedder } from './embedder.ts'
import { SearchIndexer } from './indexer.ts'
import { SEARCH_MODELS } from './search-models.ts'
import { createEditorSearchSource } from './search-source.ts'

/** How long the mouse and keyboard must be unused before the next design is read or drawn, in ms. */
const INACTIVE_MS = 1000
/**
 * How long to wait for the browser to be idle, in ms. After that, indexing continues anyway: busy devices are rarely
 * idle, and a file can have hundreds of designs.
 */
const IDLE_MS = 1000

let current: SearchIndexer | null = null

/**
 * Indexes the next part of the open file at once, for example after the models were downloaded. Returns whether there
 * is more to index.
 */
export async function indexNextPart(): Promise<boolean> {
  const pass = await current?.runNewPass()
  return !!pass && pass.indexed > 0 && pass.left > 0
}

/**
 * Keeps the search index up to date with the open file. Does nothing outside the desktop application and for branches,
 * which aren't indexed.
 */
export function attachSearchIndexer(ed: EditorController): (() => void) | undefined {
  const { engine } = ed
  const { fileKey } = ed.source
  const api = editorBridge()?.ai
  if (!api || !fileKey || engine.destroyed) return
  const { search, workspace } = getStoreClient()
  const end = new AbortController()
  let lastInput = 0
  const note = () => {
    lastInput = performance.now()
  }
  for (const type of ['pointermove', 'pointerdown', 'wheel', 'keydown'])
    window.addEventListener(type, note, { capture: true, passive: true, signal: end.signal })

  const indexer = new SearchIndexer({
    source: createEditorSearchSource(ed, fileKey),
    repo: search,
    embedder: getEmbedder,
    enabled: async () => (await api.settings()).indexForSearch && !(await workspace.getFile(fileKey)).branch,
    encodePng: (image) => encodePixels(image, 'image/png'),
    now: Date.now,
    async whenInactive() {
      while (!end.signal.aborted && performance.now() - lastInput < INACTIVE_MS)
        await new Promise((done) => setTimeout(done, INACTIVE_MS))
      await ed.whenFree()
      await new Promise<void>((done) => whenIdle(done, IDLE_MS))
    },
    log: (message, error) => console.warn(message, error),
  })
  const offs = [
    engine.on('NODES_CHANGED', ({ refs }) => indexer.queueChangedLayers(refs)),
    engine.on('COMPONENTS_CHANGED', ({ refs }) => indexer.queueChangedLayers(refs)),
    engine.on('STRUCTURE_CHANGED', ({ parents }) => indexer.queueChangedLayers(parents)),
    // when the models are ready, designs that were indexed without them have to be indexed again
    api.onModelState(
      ({ id, state }) => state === 'ready' && SEARCH_MODELS.includes(id) && indexer.queueChangedLayers([]),
    ),
  ]
  current = indexer
  indexer.start()
  return () => {
    for (const off of offs) off()
    end.abort()
    indexer.stop()
    if (current === indexer) current = null
  }
}
