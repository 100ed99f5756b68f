import type { CanvasKit } from 'canvaskit-wasm'
import { documentOf, page, type TestEngine, testEngine } from '../../../../../engine/fixture.ts'
import { type Engine, OK } from '../../../../../engine/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { ImageService } from '../../images/image-service.ts'
import { createMemoryImageStore } from '../../source/image-store.ts'
import { PluginRun } from '../run/run.ts'
import type { PluginContext } from './context.ts'
import { createDocumentOps } from './ops.ts'

/** Dev resources for tests. There is a single link, which belongs to the first layer for which links are requested. */
const testLinks = () => {
  const link = { id: '1', nodeId: '', name: 'Link', url: 'https://example.com/1' }
  return {
    async links(_file: string, layers: readonly string[]) {
      link.nodeId ||= layers[0]
      return layers.includes(link.nodeId) ? [link] : []
    },
    editLink: async (_id: string, patch: object) => Object.assign(link, patch),
  }
}

/** Image store that takes 50 ms to save an image, as a disk would. */
const slowImageStore = () => {
  const { get, put } = createMemoryImageStore()
  const pause = () => new Promise((resolve) => setTimeout(resolve, 50))
  return { get, put: (bytes: Uint8Array, type: string) => pause().then(() => put(bytes, type)) }
}

/** Runs a plugin's code on a document without an editor around it. Returns everything that the plugin logged. */
export async function runPluginAndGetLog(
  engine: TestEngine,
  code: string,
  { editorType = 'vuzir' as 'vuzir' | 'dev' } = {},
): Promise<unknown[]> {
  const ed = {
    engine: Object.assign(engine, { destroyed: false, addImageBytes: async () => OK }),
    canvas: null,
    source: { sessionID: 1, fileKey: 'file', devMode: testLinks() },
    images: new ImageService(engine as unknown as Engine, slowImageStore()),
  } as unknown as EditorController
  const manifest = { id: 'tester', name: 'Tester', api: '1.0.0', main: 'code.js' }
  const logged: unknown[] = []
  const run: PluginRun = new PluginRun(
    { pluginId: 'tester', name: 'Tester', code, ui: {}, manifest, development: true, editorType },
    {
      engine: ed.engine,
      ops: (run) =>
        createDocumentOps({
          ed,
          pluginId: 'tester',
          manifest,
          editorType,
          flags: run.flags,
          write: () => run.write(),
        } satisfies PluginContext),
      tell: ({ kind, text }) => logged.push(`${kind}: ${text}`),
      log: (_level, ...values) => logged.push(...values),
      sliceTimeoutMs: 20_000,
    },
  )
  await run.start()
  await run.ended
  return logged
}

export const emptyDocument = (kit?: CanvasKit) => testEngine(documentOf(page('0:3', 'Page 2', '"')), 1, kit)
