import { extendBox } from '../../src/shared/geometry/matrix.ts'
import { boundingBoxOnPage, storedNodeOf } from '../doc/layer-tree.ts'
import { E_INVALID, E_READONLY } from '../engine.ts'
import type { Command } from '../hooks.ts'
import { isCameraAutoPositioned, scrollIntoView, visiblePartOfPage } from '../input/camera.ts'
import { type EngineInstance, FailedWithStatus } from '../instance.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'
import { NEW_TEXT, TextEdit, TYPED } from '../text/edit/text-edit.ts'
import { defineCommand } from './command.ts'

function undoOrRedo(engine: EngineInstance, isRedo: boolean) {
  // during a drag or an open preview, undo cancels that instead of reverting an earlier step
  if (engine.steps.preview) return engine.steps.preview()
  if (engine.steps.open === 'gesture') return void engine.input?.cancel()
  if (engine.steps.open) throw new FailedWithStatus(E_INVALID)
  const { canUndo, canRedo } = engine.undoState()
  if (engine.readOnly && !(isRedo ? canRedo : canUndo)) throw new FailedWithStatus(E_READONLY)
  const { mode } = engine
  const wasEmpty = isViewEmpty(engine)
  if (!(mode instanceof TextEdit ? mode.undoOrRedo(isRedo) : engine.steps.undo(0, isRedo)))
    throw new FailedWithStatus(E_INVALID)
  // a new text and its first characters are separate steps, but the text alone would be invisible; undo or redo both
  // together
  const { undoLabel, redoLabel } = engine.steps.undoState()
  if (!engine.mode?.typing && undoLabel === NEW_TEXT && redoLabel === TYPED) engine.steps.undo(0, isRedo)
  if (isViewEmpty(engine)) scrollToSelectionAfterUndo(engine, isRedo, wasEmpty)
}

const isViewEmpty = (it: EngineInstance) =>
  !!it.shownPage && pageSceneOf(it, it.shownPage).countLayersIn(visiblePartOfPage(it), 1) === 0

/**
 * Scrolls to the undone change if the view would otherwise show an empty part of the page. After undoing something that
 * the user created in an empty area, the view stays, as the user probably wants to continue there.
 */
function scrollToSelectionAfterUndo(engine: EngineInstance, isRedo: boolean, wasViewEmpty: boolean) {
  const { selected } = engine
  if (selected.length === 0) return
  const edits = engine.steps.history(!isRedo).at(-1)?.edits.unpack()
  if (
    wasViewEmpty ||
    isCameraAutoPositioned(engine) ||
    selected.some((layer) => edits?.has(storedNodeOf(layer).key))
  )
    scrollIntoView(engine, selected.map((layer) => boundingBoxOnPage(layer)).reduce(extendBox))
}

export const historyCommands: Record<string, Command> = {
  UNDO: defineCommand(
    undefined,
    {},
    (it) => undoOrRedo(it, false),
    (it) => it.undoState().canUndo,
  ),
  REDO: defineCommand(
    undefined,
    {},
    (it) => undoOrRedo(it, true),
    (it) => it.undoState().canRedo,
  ),
}
