/*
 * Builds the editor objects that the panels expect around an engine that already holds the
 * document. The document source answers reads from the loaded preview and rejects writes, and
 * links and code mappings are offered only if the manifest permits inspecting. The caller must run
 * the returned `end` before it destroys the engine.
 */
import type { Engine } from '../../../engine/index.ts'
import type { CodeConnectMapping } from '../../shared/dev/connect/mapping.ts'
import type { DevResourceRecord } from '../../shared/dev/resource.ts'
import { EditorController } from '../editor/controller/controller.ts'
import { EngineStore } from '../editor/controller/engine-store.ts'
import { provideForModes } from '../editor/controller/modes.ts'
import type { DevModeAccess, DocumentSource } from '../editor/source/document-source.ts'
import type { LoadedPreview } from './load-preview.ts'

/**
 * Being async, this returns a rejected promise instead of throwing at the call, and
 * `Promise<never>` fits methods with any promised result.
 */
const refuseChange = async (): Promise<never> => {
  throw new Error('A preview is only read')
}

/** Returns the links and code mappings that a preview contains. They can't be changed. */
function createReadOnlyDevModeAccess({ manifest }: LoadedPreview): DevModeAccess | undefined {
  const given = manifest.devMode
  if (!given || !manifest.options.inspect) return undefined
  const links = given.devResources as DevResourceRecord[]
  const mappings = given.codeConnect as CodeConnectMapping[]
  return {
    links: async (_file, layers) => links.filter(({ nodeId }) => layers.includes(nodeId)),
    // Mappings belong to one file, so a request with another file key gets an empty list.
    mappings: async (file) => (file === given.fileKey ? mappings : []),
    addLink: refuseChange,
    editLink: refuseChange,
    removeLink: refuseChange,
    setMapping: refuseChange,
    removeMapping: refuseChange,
    reportStatus: refuseChange,
    // Resolves instead of rejecting, so that merely looking at a layer causes no error.
    viewed: async () => {},
    onChange: () => () => {},
  }
}

/** Creates an editor for a document that can only be read, because the panels of Dev Mode need one. */
export function createPreviewEditor(
  engine: Engine,
  preview: LoadedPreview,
): { ed: EditorController; end(): void } {
  const { fileName, options, devMode } = preview.manifest
  provideForModes({ viewOnly: () => true })
  const access = createReadOnlyDevModeAccess(preview)
  // `load` refuses because the engine received its document before this function was called.
  const source: DocumentSource = {
    fileName,
    sessionID: 1,
    location: '',
    images: { get: preview.image, put: refuseChange },
    load: refuseChange,
    onChanges() {},
    flush: async () => {},
    ...(devMode && access && { fileKey: devMode.fileKey, devMode: access }),
  }
  const store = new EngineStore(engine)
  const ed = new EditorController(engine, store, source, {
    mode: 'dev',
    isPreview: true,
    exportBlocked: !options.export,
  })
  return {
    ed,
    // The controller goes before the store it was built on. The engine is left to the caller.
    end() {
      ed.dispose()
      store.dispose()
    },
  }
}
