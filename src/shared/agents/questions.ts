/** What completes "{who} wants to {action}" on a card; the action is a text of the translations. */
export interface Confirmation {
  action: string
  target: string
  /** Shown under "Details". */
  preview?: string
}

/** What a question is about, by ids that only agents know: its owner reads names in their place. */
export type Subject =
  | { files: readonly string[]; folders: readonly string[] }
  | { version: unknown }
  | { comment: unknown }
  | { people: readonly string[] }
  | { plugin: unknown; command: unknown }
  | { invite: unknown; linkAccess: unknown }

/** As a tool asks it. */
export interface ToolQuestion extends Confirmation {
  about?: Subject
}

export interface AppWindowChoice {
  id: string
  name: string
  thumb: string
}

/** What the owner is asked: about a connector's tool, a place outside the file, or a step that can't be taken back. */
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
  /** The picked window. */
  windowId?: string
}

/** How long a question waits for its owner before it counts as a "no". */
export const QUESTION_PATIENCE_MS = 5 * 60_000

/** What agents gave as a text, no longer than a card has room for. */
export const shortText = (value: unknown, most = 300): string =>
  typeof value === 'string' ? value.slice(0, most) : ''
export const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : []
export const joined = (parts: readonly string[], between = ' · ') => parts.filter(Boolean).join(between)
