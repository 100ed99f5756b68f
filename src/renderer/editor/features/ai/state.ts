import { type AiState, type AiTextAction, AI_ACTION_LABEL as LABEL } from '../../ai/service.ts'
import type { DraftSession } from './draft/plan.ts'
import type { AiFailure } from './failures.ts'

export interface AiRun {
  id: string
  action: AiTextAction
  /** The text that is shown while the action runs. It is in English and is translated when shown. */
  label: string
  fromPanel: boolean
}

export type AiBanner =
  /** Offers to replace the texts in layers that the user has just duplicated. */
  | { kind: 'replace-content'; refs: readonly string[] }
  /**
   * Reports how many links were added. `start` is the first screen. `isNewest` means that the document hasn't changed
   * since then, so the links can be undone with one click.
   */
  | { kind: 'interactions'; count: number; start: string; isNewest: boolean }

/** The state of the AI actions in an open file. Each change replaces this object. */
export interface AiActionsState extends AiState {
  /** Whether AI actions are available at all, which is only so in the desktop application. */
  available: boolean
  run: AiRun | null
  error: AiFailure | null
  banner: AiBanner | null
  draft: DraftSession | null
  /** Whether an AI service is connected; null until that has been checked. */
  hasProvider: boolean | null
}

/** The text that is shown while an action runs. For actions without one, "…" is added to their label. */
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

/** The label of the action that links screens. It is also the name of its undo step. */
export const ADD_INTERACTIONS = LABEL['add-interactions']
