/**
 * An action that the user has to confirm on a card. `action` completes the question "{who} wants to {action}" and is
 * translated when the card is shown.
 */
export interface Confirmation {
  action: string
  target: string
  /** Text shown under "Details". */
  preview?: string
}

/**
 * The files, users or other items that a question is about. Agents only know their ids. Before the question is shown,
 * the ids are replaced with names.
 */
export type QuestionSubject =
  | { files: readonly string[]; folders: readonly string[] }
  | { version: unknown }
  | { comment: unknown }
  | { people: readonly string[] }
  | { plugin: unknown; command: unknown }
  | { invite: unknown; linkAccess: unknown }

/** A question that a tool asks the user before it runs. */
export interface ToolQuestion extends Confirmation {
  about?: QuestionSubject
}

export interface AppWindowChoice {
  id: string
  name: string
  thumb: string
}

/**
 * A question that the user has to answer before a tool runs. It is asked for a connector's tool, for access to
 * something outside the file, or for an action that can't be undone.
 */
export type ConsentQuestion =
  | { connectorId: string; connector: string; tool: string; args: unknown }
  | {
      tool: string
      args: unknown
      access: { capability: string; action: string; target: string; windows?: AppWindowChoice[] }
    }
  | { tool: string; confirm: Confirmation }

export type ConsentRequest = { reqId: number; chatId: string; turnId: string } & ConsentQuestion

export interface ConsentAnswer {
  allow: boolean
  remember?: boolean
  /** Id of the window that the user chose. */
  windowId?: string
}

/** How long a question waits for the user, in ms. After that it counts as answered with "no". */
export const QUESTION_PATIENCE_MS = 5 * 60_000

/** Returns a text from an agent, shortened to fit on a card. Returns "" if it isn't a string. */
export const truncateText = (value: unknown, maxLength = 300): string =>
  typeof value === 'string' ? value.slice(0, maxLength) : ''
export const filterStrings = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : []
export const joinNonEmpty = (parts: readonly string[], separator = ' · ') =>
  parts.filter(Boolean).join(separator)
