/*
 * Turns whatever a failed action threw into text for the user. For store errors the specific
 * detail code is tried before the general error code, since it explains more than a plain
 * “forbidden”. Otherwise the error's own message is used, and a generic text if there is none.
 */
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import { isStoreError } from '../../../shared/store/index.ts'

const BY_DETAIL: Record<string, string> = {
  seat_required: 'Your seat can’t edit design files. Ask to upgrade.',
  admins_only: 'Only admins can do this in this organization.',
  guest_blocked: 'Guests can’t be invited to this organization.',
  not_admin: 'Only admins can do this.',
  limited: 'You don’t have access to this folder.',
}
/**
 * For these codes the error's own message is shown unchanged, if it has one.
 */
const CODES_WITH_MESSAGE = new Set(['quota_exceeded', 'account_suspended', 'capacity_reached'])

/** Returns the message to show when an action on an organisation has failed. */
export function orgErrorMessage(error: unknown): string {
  const message = error instanceof Error ? error.message : typeof error === 'string' ? error : ''
  if (isStoreError(error)) {
    const detail = isObject(error.detail) ? String(error.detail.code ?? '') : ''
    // `hasOwn` keeps a code such as 'toString' from matching an inherited property.
    if (Object.hasOwn(BY_DETAIL, detail)) return t(BY_DETAIL[detail]!)
    if (CODES_WITH_MESSAGE.has(detail) && message) return message
    if (error.code === 'offline') return t('You’re offline. Try again when you’re back online.')
    if (error.code === 'conflict')
      return message ? message.charAt(0).toLocaleUpperCase() + message.slice(1) : t('That name is taken.')
    if (error.code === 'forbidden') return t('You don’t have permission to do this.')
  }
  return message || t('Something went wrong')
}
