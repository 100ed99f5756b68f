import { E_INVALID } from '../engine.ts'
import type { Command } from '../hooks.ts'
import { type EngineInstance, Failed } from '../instance.ts'
import { NEW_TEXT, TextEdit, TYPED } from '../text/edit/textEdit.ts'

function takeBack(it: EngineInstance, redo: boolean) {
  // during a gesture it means "not this one"
  if (it.steps.open === 'gesture') return void it.input?.cancel()
  if (it.readOnly || it.steps.open) throw new Failed(E_INVALID)
  const { mode } = it
  if (!(mode instanceof TextEdit ? mode.undo(redo) : it.steps.undo(0, redo))) throw new Failed(E_INVALID)
  // a new text without its letters is nothing that anybody could see: beside its caret, both come and go at once
  const { undoLabel, redoLabel } = it.steps.undoState()
  if (!it.mode?.typing && undoLabel === NEW_TEXT && redoLabel === TYPED) it.steps.undo(0, redo)
}

export const historyCommands: Record<'UNDO' | 'REDO', Command> = {
  UNDO: {
    args: 'none',
    enabled: (it) => it.steps.undoState().canUndo,
    run: (it) => takeBack(it, false),
  },
  REDO: {
    args: 'none',
    enabled: (it) => it.steps.undoState().canRedo,
    run: (it) => takeBack(it, true),
  },
}
