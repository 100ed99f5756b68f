import { t, tp } from '../../../shared/i18n/index.ts'
import { showToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { setLibraryEnabled } from './enable-library.ts'
import { listLibraryAssetCopies, listOwnAssets } from './library-copies.ts'
import { type LibraryState, librariesOf } from './library-index.ts'
import { pastedFrom } from './published-marks.ts'

/** Returns the keys of the libraries from which the file contains copied assets. */
export const usedLibraryKeys = ({ engine, source }: EditorController): ReadonlySet<string> =>
  new Set(
    source.libraries && !engine.destroyed ? listLibraryAssetCopies(engine).map(({ library }) => library) : [],
  )

/** Returns the libraries whose assets came into the file with a paste, and that the user can still add to the file. */
function unaddedLibraries(
  { on, enabled, available }: LibraryState,
  keysBeforePaste: ReadonlySet<string>,
  keysAfterPaste: ReadonlySet<string>,
): { library: string; name: string }[] {
  if (!on) return []
  return [...keysAfterPaste].flatMap((library) => {
    const found =
      !keysBeforePaste.has(library) &&
      !enabled.includes(library) &&
      available.find((each) => each.fileKey === library)
    return found ? [{ library, name: found.name }] : []
  })
}

function offerToAddLibraries(
  ed: EditorController,
  libraries: readonly { library: string; name: string }[],
): void {
  const [first, ...more] = libraries
  if (!first) return
  const n = libraries.length
  showToast({
    message:
      more.length > 0
        ? t("Pasted from {n} libraries this file hasn't added", { n })
        : t("Pasted from {name}, a library this file hasn't added", { name: first.name }),
    action: {
      label: more.length > 0 ? t('Add libraries') : t('Add library'),
      onAction: () => {
        for (const { library } of libraries) setLibraryEnabled(ed, library, true).catch(() => {})
      },
    },
  })
}

/**
 * Counts the selected components that another library has published, and that were pasted here. Publishing this file
 * moves them here.
 */
function countPastedPublishedComponents({ engine, selection }: EditorController): number {
  const assets = listOwnAssets(engine, { listOnly: true, within: selection })
  const nodes = engine.readNodes(
    assets.map(({ id }) => id),
    { fields: ['libraryMoveInfo'] },
  )
  const moving = new Set(nodes.flatMap((node) => (pastedFrom(node) ? node.guid : [])))
  // Count a component set as one component, not each of its variants.
  return assets.filter(({ id, componentSetId = '' }) => moving.has(id) && !moving.has(componentSetId)).length
}

function offerToPublish(ed: EditorController, componentCount: number): void {
  if (componentCount === 0) return
  const action = { label: t('Publish…'), onAction: () => ed.ui.set({ publishOpen: true }) }
  showToast({
    message: tp(
      componentCount,
      'Pasted a published component. Publish this file to move it here.',
      'Pasted {n} published components. Publish this file to move them here.',
    ),
    // Leave out the button in Drafts, because these files can't be published.
    ...(!ed.source.libraries?.inDrafts() && { action }),
  })
}

/**
 * Shows suggestions after a paste: to publish this file if pasted components should move to it, and to add the
 * libraries from which the pasted assets come.
 */
export function offerLibraryActions(ed: EditorController, keysBeforePaste: ReadonlySet<string>): void {
  if (ed.source.libraries) offerToPublish(ed, countPastedPublishedComponents(ed))
  const libraries = librariesOf(ed)
  const after = usedLibraryKeys(ed)
  if ([...after].every((library) => keysBeforePaste.has(library))) return
  void libraries
    .refresh()
    .then(() => offerToAddLibraries(ed, unaddedLibraries(libraries.get(), keysBeforePaste, after)))
}
