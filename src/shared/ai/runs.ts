import type { AiAction } from './actions.ts'
import type { AiErrorCode } from './errors.ts'
import type { AiRunUsage } from './images.ts'
import type { AiRoute } from './settings.ts'

/** A single prompt to a model, without a conversation. */
export interface AiRunRequest {
  /** Unique id of at most 100 characters. */
  runId: string
  action: AiAction
  route?: AiRoute
  system: string
  prompt: string
  /** Images for the model, with `data` as base64. */
  images?: { name?: string; data: string }[]
  /** JSON schema that the response must match. */
  schema?: object
  maxOutputTokens?: number
  timeoutMs?: number
}

export type AiEvent =
  /** A new attempt has started. Text received before in `delta` events is no longer valid. */
  | { type: 'status'; text: string }
  | { type: 'delta'; text: string }
  | { type: 'usage'; usage: AiRunUsage }
  | { type: 'result'; text: string; json?: unknown }
  | { type: 'error'; code: AiErrorCode; message: string }
  /** The last event of a run. It is sent exactly once. */
  | { type: 'done'; cancelled?: boolean }
