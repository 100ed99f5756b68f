/*
 * Decoding with a given schema is refused here: neither argument is read, and every call throws
 * `unsupported-format`.
 */
import type { Message } from '../../shared/schema/index.ts'
import { StoreError } from '../../shared/store/index.ts'
import { t } from '../text.ts'

export function decodeWithSchema(_schema: Uint8Array, _message: Uint8Array): { message: Message } {
  throw new StoreError('unsupported-format', t('This file was written by another version of the application'))
}
