import type { EditorController } from './controller.ts'
import { layerAndAncestors } from './geometry.ts'

/** Whether the social mode shows a single post instead of the whole page. */
export const isSinglePostShown = ({ ui }: Pick<EditorController, 'ui'>): boolean => {
  const { mode, socialView } = ui.get()
  return mode === 'social' && socialView === 'asset'
}

/**
 * Whether the user is editing a text, a path or a gradient. The selection shouldn't be changed then: this would end the
 * editing, and the next characters that the user types would trigger shortcuts.
 */
export const isEditingContent = ({ engine }: Pick<EditorController, 'engine'>): boolean =>
  Boolean(engine.textEdit || engine.vectorEdit || engine.paintEdit)

/**
 * Selects layers and switches to their page if it isn't the current one. Layers that no longer exist are ignored.
 * `zoomToSelection` also moves the view to them.
 */
export function selectOnTheirPage(
  ed: EditorController,
  ids: readonly string[],
  zoomToSelection = false,
): void {
  const { engine } = ed
  if (engine.destroyed) return
  const there = engine.readNodes(ids, { fields: [] }).map(({ guid }) => guid)
  const [first] = there
  if (!first) return
  let page: string | undefined
  for (const node of layerAndAncestors(ed, first)) if (node.type === 'CANVAS') page = node.guid
  if (page && page !== engine.getSelection().pageId) engine.setCurrentPage(page)
  engine.setSelection(there)
  if (zoomToSelection && !isSinglePostShown(ed)) engine.command('ZOOM_TO_SELECTION', { most: 1 })
}

/**
 * Runs a function that may change the selection, then selects the same layers as before. Layers that no longer exist
 * are left out.
 */
export function runKeepingSelection<Result>({ engine }: EditorController, run: () => Result): Result {
  const { refs } = engine.getSelection()
  const result = run()
  engine.setSelection(engine.readNodes(refs, { fields: [] }).map(({ guid }) => guid))
  return result
}
