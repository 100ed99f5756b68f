import { type CommandName, OK, type Refusal } from '../../../../engine/index.ts'
import { showToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { tellRefusal } from '../controller/refusals.ts'

/**
 * Collections, variables, styles and components are changed by the engine's commands alone: panels, agents and plugins
 * share one road, with one set of rules.
 */
export interface Ran {
  ok: boolean
  /** Ids of what was made, the principal one first. */
  created: string[]
  refusal?: Refusal
}

export function engineRun(ed: EditorController, name: CommandName, args: Record<string, unknown>): Ran {
  if (ed.engine.destroyed) return { ok: false, created: [] }
  const { status, created, error } = ed.engine.runCommand(name, args)
  return { ok: status === OK, created, ...(error && { refusal: error }) }
}

export const engineDid = (ed: EditorController, name: CommandName, args: Record<string, unknown>): boolean =>
  engineRun(ed, name, args).ok

/** The same; whoever sits before the screen is told why it was refused. */
export function engineDidOrTold(
  ed: EditorController,
  name: CommandName,
  args: Record<string, unknown>,
): boolean {
  const { ok, refusal } = engineRun(ed, name, args)
  if (refusal) tellRefusal(refusal)
  return ok
}

/** Tells a refusal that people should see, in the words of what they were doing; others stay silent. */
export function tell(ran: Ran, sentences: Readonly<Record<string, () => string>>): Ran {
  const sentence = ran.refusal && sentences[ran.refusal.code]
  if (sentence) showToast({ kind: 'error', message: sentence() })
  return ran
}
