import { OK } from '../../../../engine/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import { type AssetVersion, entryFinder, withDependencies } from '../../../shared/store/index.ts'
import { showToast } from '../../design/index.ts'
import { insertInstance } from '../components/actions.ts'
import type { EditorController } from '../controller/controller.ts'
import { applyDefaultModes } from './default-modes.ts'
import { copiesIn } from './held.ts'
import { librariesOf } from './library-index.ts'

export type LibraryPayload = AssetVersion & { message: Uint8Array }

/** The file's copies of a library's assets: asset key to node id. */
const copiesFrom = ({ engine }: EditorController, library: string) =>
  new Map(copiesIn(engine).flatMap((copy) => (copy.library === library ? [[copy.key, copy.id]] : [])))

/** The wanted assets and what they need, without those that the file holds already. Fails as the store does. */
async function fetchForImport(
  ed: EditorController,
  library: string,
  wants: readonly AssetVersion[],
): Promise<LibraryPayload[]> {
  const access = ed.source.libraries
  const held = copiesFrom(ed, library)
  const lacking = wants.filter(({ key }) => !held.has(key))
  if (!access || lacking.length === 0) return []
  const payloads = await access.payloads(library, lacking, { withDependencies: true })
  await tellLost(ed, library, lacking, new Set([...held.keys(), ...payloads.map(({ key }) => key)]))
  return payloads.filter(({ key }) => !held.has(key))
}

/** Names what these assets need and the library has lost: they come without it. */
async function tellLost(
  ed: EditorController,
  library: string,
  wants: readonly AssetVersion[],
  come: ReadonlySet<string>,
): Promise<void> {
  const manifest = await librariesOf(ed).manifest(library)
  if (!manifest) return
  const find = entryFinder([manifest])
  const needed = await withDependencies(async (key, versionHash) => find(key, versionHash), wants)
  const lost = needed.flatMap(({ key, versionHash }) => (come.has(key) ? [] : (find(key, versionHash) ?? [])))
  if (lost.length === 0) return
  const names = lost.map(({ asset }) => `“${asset.name}”`).join(', ')
  showToast({ message: t('It came without {names}: the library has lost that.', { names }) })
}

/** Asset key to the id of its copy, new or not; nothing when the document takes none now. */
function importCopies(
  ed: EditorController,
  library: string,
  payloads: readonly LibraryPayload[],
): Map<string, string> {
  if (payloads.length === 0) return new Map()
  const { status, assets } = ed.engine.importAssets([...payloads], { libraryKey: library })
  if (status === OK) applyDefaultModes(ed, library, assets)
  return new Map(status === OK ? assets.map(({ key, id }) => [key, id]) : [])
}

/**
 * The file's copy of a library's asset, brought in first where there is none. Null when the library no longer has the
 * asset, or the file was closed meanwhile. The copy comes outside of anybody's undo history.
 */
export async function ensureCopy(ed: EditorController, library: string, key: string): Promise<string | null> {
  const held = copiesFrom(ed, library).get(key)
  if (held) return held
  const manifest = await librariesOf(ed).manifest(library)
  const asset = manifest?.assets.find((each) => each.key === key)
  if (!asset || ed.engine.destroyed) return null
  const payloads = await fetchForImport(ed, library, [asset])
  if (!(await ed.whenFree())) return null
  return importCopies(ed, library, payloads).get(key) ?? copiesFrom(ed, library).get(key) ?? null
}

/**
 * An instance of a library's component, at a point of the canvas or in the middle of the view. Null when there is no such
 * component, or no place for it. Fails when the library can't be read.
 */
export async function insertLibraryComponent(
  ed: EditorController,
  library: string,
  asset: AssetVersion,
  at?: { x: number; y: number },
): Promise<string | null> {
  const payloads = await fetchForImport(ed, library, [asset])
  if (!(await ed.whenFree())) return null
  const main = importCopies(ed, library, payloads).get(asset.key) ?? copiesFrom(ed, library).get(asset.key)
  return main ? insertInstance(ed, main, at) : null
}
