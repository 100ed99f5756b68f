import type { ImportedAsset } from '../../../../engine/index.ts'
import { updatedModeChoices } from '../../../shared/variables/records.ts'
import { idText } from '../../../shared/variables/values.ts'
import type { EditorController } from '../controller/controller.ts'
import { librariesOf } from './library-index.ts'
import { writeWithoutUndo } from './published-marks.ts'

/**
 * Sets the default modes of imported variable collections on every page, if the organisation has chosen default modes
 * for the library. Like the import itself, this isn't an undo step.
 */
export function applyOrgDefaultModes(
  ed: EditorController,
  libraryKey: string,
  importedAssets: readonly ImportedAsset[],
): void {
  const { available } = librariesOf(ed).get()
  const wanted = available.find(({ fileKey }) => fileKey === libraryKey)?.org?.defaultModes ?? []
  if (wanted.length === 0) return
  const { engine } = ed
  for (const { id, key, kind, created } of importedAssets) {
    const mode = wanted.find(({ collectionKey }) => collectionKey === key)?.modeId
    if (!created || kind !== 'VARIABLE_COLLECTION' || !mode) continue
    const modes = engine.readNode(id, { fields: ['variableSetModes'] })?.variableSetModes ?? []
    if (!modes.some((each) => idText(each.id) === mode)) continue
    const pages = engine.readNodes(
      engine.pages().map(({ guid }) => guid),
      { fields: ['variableModeBySetMap'] },
    )
    writeWithoutUndo(
      engine,
      pages.map((page) => ({ guid: page.guid, variableModeBySetMap: updatedModeChoices(page, id, mode) })),
    )
  }
}
