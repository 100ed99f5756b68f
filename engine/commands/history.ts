import { E_INVALID } from '../engine.ts'
import type { Command } from '../hooks.ts'
import { type EngineInstance, Failed } from '../instance.ts'

function takeBack(it: EngineInstance, redo: boolean) {
  // during a gesture it means "not this one"
  if (it.steps.open === 'gesture') return void it.input?.cancel()
  if (it.readOnly || it.steps.open) throw new Failed(E_INVALID)
  if (!it.steps.undo(0, redo)) throw new Failed(E_INVALID)
}

export const historyCommands: Record<'UNDO' | 'REDO', Command> = {
  UNDO: {
    args: 'none',
    enabled: (it) => (it as EngineInstance).steps.undoState().canUndo,
    run: (it) => takeBack(it as EngineInstance, false),
  },
  REDO: {
    args: 'none',
    enabled: (it) => (it as EngineInstance).steps.undoState().canRedo,
    run: (it) => takeBack(it as EngineInstance, true),
  },
}
