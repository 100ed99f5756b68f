/*
 * Builds files for library tests on a real in-page store and real editors, replacing only the
 * parts that would need live events or a server. Files from one factory share a store, so what one
 * publishes can be added to another. Each file keeps its latest metadata in a variable that its
 * library access reads through getters.
 */
import { runCommandOrThrow } from '../../../../engine/components/fixture.ts'
import type { TestEngine } from '../../../../engine/fixture.ts'
import type { FileMeta, StoreClient } from '../../../shared/store/index.ts'
import { StoreInPage } from '../../../store/page/store.ts'
import { createTestEditor } from '../controller/fixture.ts'
import { EMPTY_DOCUMENT } from '../samples/empty.ts'
import { createLibraryAccess } from '../source/libraries.ts'
import { createPublishDraft } from './publishing/publish-draft.ts'
import { publishLibrary } from './publishing/publish-library.ts'

/** Creates an empty workspace in memory. The returned function adds a file and opens it in a new editor. */
export async function createTestFileFactory() {
  const api = (await StoreInPage.open()).api({})
  const { libraries, workspace } = api
  const folder = await workspace.createFolder({ name: 'Systems' })
  return async (name: string) => {
    let meta: FileMeta = await workspace.createFile({ name, folderId: folder.id })
    const { fileKey } = meta
    const ed = await createTestEditor(EMPTY_DOCUMENT)
    const own: Record<string | symbol, unknown> = {
      watch: () => () => {},
      // Adding or removing a library returns new metadata. Keeping it here is what lets the editor
      // see its current list of libraries, since no file events arrive.
      async setEnabled(...args: Parameters<typeof libraries.setEnabled>) {
        meta = await libraries.setEnabled(...args)
      },
    }
    // The replacements above take precedence; everything else goes to the store's own library
    // methods.
    const answers = new Proxy(libraries, { get: (_, key) => own[key] ?? boundMember(libraries, key) })
    const files = { ...workspace, watch: () => () => {} }
    const multiplayer = { watchUploads: () => () => {}, watch: () => () => {}, fileState: async () => ({}) }
    const client = { libraries: answers, workspace: files, blobs: { url: () => '' }, multiplayer }
    const file = {
      fileKey,
      // These are getters because the metadata object is replaced later. A plain property would
      // keep the state from when the file was created.
      get meta() {
        return meta
      },
      get place() {
        return meta
      },
      get origin() {
        return meta
      },
      onFileMeta: () => () => {},
    }
    Object.assign(ed.source, { libraries: createLibraryAccess(client as unknown as StoreClient, file) })
    ed.engine.setFileKey(fileKey)
    return {
      ed,
      fileKey,
      engine: ed.engine as unknown as TestEngine,
      // Creates a frame on the first page and turns it into a component, whose id is returned. The
      // title also serves as the position among the siblings, so layers are ordered by title, not
      // by creation.
      component(title: string) {
        const guid = ed.engine.newGuid()
        const parentIndex = { guid: ed.engine.pages()[0]!.guid, position: title }
        const size = { x: 40, y: 40 }
        const layer = { guid, phase: 'CREATED', type: 'FRAME', name: title, parentIndex, size }
        ed.engine.applyChanges({ nodeChanges: [layer] } as never, 'user')
        return runCommandOrThrow(ed.engine as unknown as TestEngine, 'CREATE_COMPONENT', { refs: [guid] })[0]!
      },
      async publish() {
        const draft = await createPublishDraft(ed)
        const { created, modified, removed } = draft.preview
        // Selects every created, modified and removed asset, so a test publishes all of these
        // changes at once.
        const selected = new Set([...created, ...modified, ...removed].map(({ key }) => key))
        return publishLibrary(ed, draft, { selected, description: '' })
      },
    }
  }
}

/**
 * Methods are bound to the real object, as they would otherwise run with the proxy as their
 * receiver.
 */
function boundMember(target: object, key: string | symbol) {
  const value = (target as Record<string | symbol, unknown>)[key]
  return typeof value === 'function' ? value.bind(target) : value
}
