import { AI_MESSAGES, type AiErrorCode, AiRunError, aiMessage } from '../../../../shared/ai/errors.ts'
import { EngineBusy } from '../../agents/turns/turns.ts'
import type { AiTextAction } from '../../ai/service.ts'

export interface AiFailure {
  action: AiTextAction
  code: AiErrorCode
  /** English, unless there are numbers in it. */
  message: string
}

/** Why an action can't do what it was asked for. */
export class AiActionError extends Error {
  override readonly name = 'AiActionError'
  constructor(
    readonly code: AiErrorCode,
    message: string = AI_MESSAGES[code],
  ) {
    super(message)
  }
}

/** A model's answer that nothing can be made of; people read that something went wrong. */
export class AnswerError extends Error {
  override readonly name = 'AnswerError'
}

/** What people read of an error; null when they stopped the run themselves. */
export function failureOf(action: AiTextAction, error: unknown): AiFailure | null {
  const failure = (code: AiErrorCode, message = AI_MESSAGES[code]) => ({ action, code, message })
  if (error instanceof AiRunError)
    return error.code === 'cancelled' ? null : failure(error.code, aiMessage(error.code, error.message))
  if (error instanceof AiActionError) return failure(error.code, error.message)
  if (error instanceof AnswerError) return failure('bad-output')
  if (error instanceof EngineBusy) return failure('busy')
  return failure('apply', (error instanceof Error && error.message) || undefined)
}
