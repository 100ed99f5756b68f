import { AI_MESSAGES, type AiErrorCode, AiRunError, errorMessageFor } from '../../../../shared/ai/errors.ts'
import { EngineBusy } from '../../agents/turns/turns.ts'
import type { AiTextAction } from '../../ai/service.ts'

export interface AiFailure {
  action: AiTextAction
  code: AiErrorCode
  /**
   * The message for the user. It is in English and is translated when shown, except for messages with numbers, which
   * are translated already.
   */
  message: string
}

/** An error that explains to the user why an action can't run, for example because nothing is selected. */
export class AiActionError extends Error {
  override readonly name = 'AiActionError'
  constructor(
    readonly code: AiErrorCode,
    message: string = AI_MESSAGES[code],
  ) {
    super(message)
  }
}

/** Thrown if a model's answer can't be used. The user only sees a general message instead of this error's text. */
export class AnswerError extends Error {
  override readonly name = 'AnswerError'
}

/** Returns the error to show to the user, or null if the user has cancelled the action. */
export function toAiFailure(action: AiTextAction, error: unknown): AiFailure | null {
  const failure = (code: AiErrorCode, message = AI_MESSAGES[code]) => ({ action, code, message })
  if (error instanceof AiRunError)
    return error.code === 'cancelled' ? null : failure(error.code, errorMessageFor(error.code, error.message))
  if (error instanceof AiActionError) return failure(error.code, error.message)
  if (error instanceof AnswerError) return failure('bad-output')
  if (error instanceof EngineBusy) return failure('busy')
  return failure('apply', (error instanceof Error && error.message) || undefined)
}
