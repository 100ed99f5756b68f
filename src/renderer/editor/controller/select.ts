import type { EditorController } from './controller.ts'
import { upFrom } from './geometry.ts'

/** One post of a board is on the screen, and nothing else of its page. */
export const showsOnePost = ({ ui }: Pick<EditorController, 'ui'>): boolean => {
  const { mode, socialView } = ui.get()
  return mode === 'social' && socialView === 'asset'
}

/** Somebody is in the middle of a text, a path or a gradient: another selection would end it, and each letter typed on is a shortcut. */
export const isMidEdit = ({ engine }: Pick<EditorController, 'engine'>): boolean =>
  Boolean(engine.textEdit || engine.vectorEdit || engine.paintEdit)

/** Selects layers on their page, which comes into view when it is another one. Ids of what is gone count for nothing. */
export function applySelection(ed: EditorController, ids: readonly string[], zoom = false): void {
  const { engine } = ed
  if (engine.destroyed) return
  const there = engine.readNodes(ids, { fields: [] }).map(({ guid }) => guid)
  const [first] = there
  if (!first) return
  let page: string | undefined
  for (const node of upFrom(ed, first)) if (node.type === 'CANVAS') page = node.guid
  if (page && page !== engine.getSelection().pageId) engine.setCurrentPage(page)
  engine.setSelection(there)
  if (zoom && !showsOnePost(ed)) engine.command('ZOOM_TO_SELECTION', { most: 1 })
}

/** Runs something that selects layers; whatever of the selection is still there comes back. */
export function keepingSelection<Result>({ engine }: EditorController, run: () => Result): Result {
  const { refs } = engine.getSelection()
  const result = run()
  engine.setSelection(engine.readNodes(refs, { fields: [] }).map(({ guid }) => guid))
  return result
}
