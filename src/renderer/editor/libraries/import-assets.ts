import { OK } from '../../../../engine/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import { type AssetVersion, createAssetFinder, withDependencies } from '../../../shared/store/index.ts'
import { showToast } from '../../design/index.ts'
import { insertInstance } from '../components/actions.ts'
import type { EditorController } from '../controller/controller.ts'
import { applyOrgDefaultModes } from './default-modes.ts'
import { listLibraryAssetCopies } from './library-copies.ts'
import { librariesOf } from './library-index.ts'

export type LibraryPayload = AssetVersion & { message: Uint8Array }

/** Returns the node ids of the file's copies of a library's assets, by asset key. */
const copyIdsByKey = ({ engine }: EditorController, library: string) =>
  new Map(
    listLibraryAssetCopies(engine).flatMap((copy) => (copy.library === library ? [[copy.key, copy.id]] : [])),
  )

/**
 * Downloads assets together with everything that they need. Leaves out assets that the file already has. Throws an
 * error if the library can't be read.
 */
async function downloadMissingAssets(
  ed: EditorController,
  libraryKey: string,
  wantedAssets: readonly AssetVersion[],
): Promise<LibraryPayload[]> {
  const access = ed.source.libraries
  const held = copyIdsByKey(ed, libraryKey)
  const lacking = wantedAssets.filter(({ key }) => !held.has(key))
  if (!access || lacking.length === 0) return []
  const payloads = await access.payloads(libraryKey, lacking, { withDependencies: true })
  await notifyLostDependencies(
    ed,
    libraryKey,
    lacking,
    new Set([...held.keys(), ...payloads.map(({ key }) => key)]),
  )
  return payloads.filter(({ key }) => !held.has(key))
}

/** Tells the user if imported assets need other assets that the library has lost. */
async function notifyLostDependencies(
  ed: EditorController,
  libraryKey: string,
  wantedAssets: readonly AssetVersion[],
  availableKeys: ReadonlySet<string>,
): Promise<void> {
  const manifest = await librariesOf(ed).manifest(libraryKey)
  if (!manifest) return
  const find = createAssetFinder([manifest])
  const needed = await withDependencies(async (key, versionHash) => find(key, versionHash), wantedAssets)
  const lost = needed.flatMap(({ key, versionHash }) =>
    availableKeys.has(key) ? [] : (find(key, versionHash) ?? []),
  )
  if (lost.length === 0) return
  const names = lost.map(({ asset }) => `“${asset.name}”`).join(', ')
  showToast({ message: t('It came without {names}: the library has lost that.', { names }) })
}

/**
 * Adds downloaded assets to the document. Returns the ids of their copies by asset key. If the document can't be
 * changed now, the result is empty.
 */
function importPayloads(
  ed: EditorController,
  library: string,
  payloads: readonly LibraryPayload[],
): Map<string, string> {
  if (payloads.length === 0) return new Map()
  const { status, assets } = ed.engine.importAssets([...payloads], { libraryKey: library })
  if (status === OK) applyOrgDefaultModes(ed, library, assets)
  return new Map(status === OK ? assets.map(({ key, id }) => [key, id]) : [])
}

/**
 * Returns the id of the file's copy of a library asset. If there is no copy yet, the asset is imported, without an undo
 * step. Returns null if the library no longer has the asset, or if the file was closed in the meantime.
 */
export async function importAsset(
  ed: EditorController,
  libraryKey: string,
  assetKey: string,
): Promise<string | null> {
  const held = copyIdsByKey(ed, libraryKey).get(assetKey)
  if (held) return held
  const manifest = await librariesOf(ed).manifest(libraryKey)
  const asset = manifest?.assets.find((each) => each.key === assetKey)
  if (!asset || ed.engine.destroyed) return null
  const payloads = await downloadMissingAssets(ed, libraryKey, [asset])
  if (!(await ed.whenFree())) return null
  return (
    importPayloads(ed, libraryKey, payloads).get(assetKey) ??
    copyIdsByKey(ed, libraryKey).get(assetKey) ??
    null
  )
}

/**
 * Inserts an instance of a library component, at a point of the canvas or in the centre of the view. Returns null if
 * the component no longer exists or can't be inserted there. Throws an error if the library can't be read.
 */
export async function insertLibraryComponent(
  ed: EditorController,
  libraryKey: string,
  asset: AssetVersion,
  position?: { x: number; y: number },
): Promise<string | null> {
  const payloads = await downloadMissingAssets(ed, libraryKey, [asset])
  if (!(await ed.whenFree())) return null
  const main =
    importPayloads(ed, libraryKey, payloads).get(asset.key) ?? copyIdsByKey(ed, libraryKey).get(asset.key)
  return main ? insertInstance(ed, main, position) : null
}
