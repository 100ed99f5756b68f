/** Inserts search results into the open file, or opens the file that contains them. */
import { t } from '../../../shared/i18n/index.ts'
import { canExportFile } from '../../../shared/store/export-access.ts'
import type { SearchHit } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { pasteEncodedLayers } from '../clipboard/paste.ts'
import { componentIndexOf, insertInstance } from '../components/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { insertLibraryComponent } from '../libraries/import-assets.ts'
import { librariesOf } from '../libraries/library-index.ts'
import { openFile } from '../links/open-file.ts'
import { readNodeTable, toEngineMessage } from '../load/engine-document.ts'
import { viewDocument } from '../sides/document-view.ts'
import { fileKeysForEngine } from '../source/libraries.ts'

/**
 * Inserts a search result: an instance of a component, or a copy of a frame. Returns the id of the new layer, or null
 * if nothing could be inserted. Throws errors whose messages can be shown to the user.
 */
export async function insertSearchResult(
  ed: EditorController,
  { doc, libraryKey }: SearchHit,
): Promise<string | null> {
  const { fileKey, nodeId, pageId, kind } = doc
  const isHere = fileKey === ed.source.fileKey
  if (kind !== 'frame') {
    if (isHere) {
      const target = kind === 'component' ? nodeId : componentIndexOf(ed).assetOf(nodeId)?.target
      return target ? insertInstance(ed, target) : null
    }
    const libraries = librariesOf(ed)
    const isEnabled = libraries.get().enabled.includes(libraryKey)
    const manifest = isEnabled ? await libraries.manifest(libraryKey) : null
    const asset = manifest?.assets.find(({ guid, dependencyOnly }) => guid === nodeId && !dependencyOnly)
    if (asset) return insertLibraryComponent(ed, libraryKey, asset)
  }
  const bytes = isHere
    ? ed.engine.encodeSelectionKiwi({ refs: [nodeId] })
    : await encodeLayerFromFile(fileKey, pageId, nodeId)
  if (!bytes?.length || !(await ed.whenFree()) || pasteEncodedLayers(ed, bytes, null) === 0) return null
  return ed.selection[0] ?? null
}

/**
 * Copies a layer of another file, including changes that were made a moment ago. Returns it encoded, or null if it
 * doesn't exist any more.
 */
async function encodeLayerFromFile(
  fileKey: string,
  pageId: string,
  nodeId: string,
): Promise<Uint8Array | null> {
  const store = getStoreClient()
  if (!(await canExportFile(store, fileKey)))
    throw new Error(t('The owner of this file doesn’t allow viewers to copy or export it.'))
  const opened = await store.files.open(fileKey, { mode: 'view' })
  const { meta } = opened
  const main = meta.branch && (await store.workspace.getFile(meta.branch.mainFileKey).catch(() => null))
  const document = toEngineMessage(readNodeTable(opened))
  const side = await viewDocument(
    (hash) => store.blobs.get(hash).catch(() => null),
    (engine) => engine.load(document),
  )
  try {
    const { engine } = side
    const { key, ...names } = fileKeysForEngine(meta, main ?? undefined)
    engine.setFileKey(key, names)
    engine.setCurrentPage(pageId)
    return engine.readNode(nodeId, { fields: [] }) ? engine.encodeSelectionKiwi({ refs: [nodeId] }) : null
  } finally {
    side.end()
  }
}

export const openFileOfResult = ({ doc }: SearchHit): Promise<void> =>
  openFile(doc.fileKey, { title: doc.fileName, pageId: doc.pageId, nodeId: doc.nodeId })
