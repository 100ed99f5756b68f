import type { CommandName } from '../../../../../engine/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { refusalText } from '../../controller/refusals.ts'
import { engineRun } from '../../variables/run.ts'

/** A step of several commands is done whole or not at all: a refusal ends it. Answers what was made. */
export function mustRun(ed: EditorController, name: CommandName, args: Record<string, unknown>): string[] {
  const { ok, created, refusal } = engineRun(ed, name, args)
  if (ok) return created
  throw new Error(refusal ? refusalText(refusal) : `The engine refused ${name}`)
}
