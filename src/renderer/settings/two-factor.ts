/*
 * Gives access to the store client's two-factor calls and turns their failures into messages for
 * the user. The calls are only typed here; the error texts are chosen separately, from whatever a
 * failed call has thrown.
 */
import type { Answer } from '../../shared/cloud/routes.ts'
import { t } from '../../shared/i18n/index.ts'
import { isStoreError } from '../../shared/store/index.ts'
import { getStoreClient } from '../../store/page/index.ts'

export interface TwoFactorCalls {
  twoFactor(): Promise<Answer<'GET /me/two-factor'>>
  setupTwoFactor(): Promise<Answer<'POST /me/two-factor/setup'>>
  enableTwoFactor(code: string): Promise<{ recoveryCodes: string[] }>
  regenerateRecoveryCodes(code: string): Promise<{ recoveryCodes: string[] }>
  disableTwoFactor(code: string): Promise<void>
}

/**
 * Typed as TwoFactorCalls, so that callers see just these five methods of `governance`.
 */
export const getTwoFactorCalls = (): TwoFactorCalls => getStoreClient().governance

/**
 * Falls back to the general text if the reason is no Error or its message is empty.
 */
export const failureText = (reason: unknown): string =>
  (reason instanceof Error && reason.message) || t('Something went wrong. Try again.')

/** Returns the message to show when the service has refused a two-factor code. */
export function twoFactorErrorText(error: unknown): string {
  if (!isStoreError(error)) return failureText(error)
  // `detail` has no known shape here, so a missing detail or code simply gives undefined, and the
  // checks on `error.code` still apply.
  const code = (error.detail as { code?: unknown } | null | undefined)?.code
  if (code === 'two_factor_invalid' || error.code === 'invalid') return t("That code didn't work. Try again.")
  if (code === 'rate_limited') return t('Too many tries. Try again in 10 minutes.')
  if (error.code === 'conflict') return t('This setup expired. Close this and start again.')
  return failureText(error)
}
