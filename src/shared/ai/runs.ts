import type { AiAction } from './actions.ts'
import type { AiErrorCode } from './errors.ts'
import type { AiRunUsage } from './images.ts'
import type { AiRoute } from './settings.ts'

/** One question to a model, with the answer that comes back. */
export interface AiRunRequest {
  /** Unique; at most 100 characters. */
  runId: string
  action: AiAction
  route?: AiRoute
  system: string
  prompt: string
  /** `data` is base64. */
  images?: { name?: string; data: string }[]
  /** JSON Schema of the answer. */
  schema?: object
  maxOutputTokens?: number
  timeoutMs?: number
}

export type AiEvent =
  /** A new attempt: the streamed text starts over. */
  | { type: 'status'; text: string }
  | { type: 'delta'; text: string }
  | { type: 'usage'; usage: AiRunUsage }
  | { type: 'result'; text: string; json?: unknown }
  | { type: 'error'; code: AiErrorCode; message: string }
  /** The last one, once. */
  | { type: 'done'; cancelled?: boolean }
