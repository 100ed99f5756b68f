import { type AiState, type AiTextAction, AI_ACTION_LABEL as LABEL } from '../../ai/service.ts'
import type { DraftSession } from './draft/plan.ts'
import type { AiFailure } from './failures.ts'

export interface AiRun {
  id: string
  action: AiTextAction
  /** What people read while it runs; English. */
  label: string
  fromPanel: boolean
}

export type AiBanner =
  /** Copies that were just made, which may want words of their own. */
  | { kind: 'replace-content'; refs: readonly string[] }
  /** `start`: the first screen. `isNewest`: nothing was changed since, so that an undo takes just these back. */
  | { kind: 'interactions'; count: number; start: string; isNewest: boolean }

/** Replaced as a whole with every change. */
export interface AiActionsState extends AiState {
  /** There is somebody to ask at all. */
  available: boolean
  run: AiRun | null
  error: AiFailure | null
  banner: AiBanner | null
  draft: DraftSession | null
  /** Null until somebody looked: whether a provider is connected. */
  hasProvider: boolean | null
}

/** Where the label itself, with "…", wouldn't say it well. */
const RUNNING_LABEL: Partial<Record<AiTextAction, string>> = {
  'rename-layers': 'Renaming layers…',
  rewrite: 'Rewriting text…',
  shorten: 'Shortening text…',
  translate: 'Translating text…',
  'replace-content': 'Replacing content…',
  'add-interactions': 'Adding interactions…',
  'first-draft': 'Making a first draft…',
}
export const runningLabel = (action: AiTextAction): string => RUNNING_LABEL[action] ?? `${LABEL[action]}…`

/** The undo step's name, too. */
export const ADD_INTERACTIONS = LABEL['add-interactions']
