import { constants, inflateSync } from 'node:zlib'
import { TooLargeError } from '../../shared/svg/budget.ts'
import type { Inflate } from './pdf/pdf-file.ts'

/** Maximum size of all decompressed streams of a PDF, in bytes. */
const MAX_INFLATED_BYTES = 128 * 2 ** 20

/**
 * Creates the decompression function for one PDF. All streams of the file share the limit of `maxBytes` bytes, because
 * a few kilobytes of compressed data can expand to gigabytes.
 */
export function createLimitedInflate(maxBytes = MAX_INFLATED_BYTES): Inflate {
  let left = maxBytes
  return (bytes) => {
    try {
      // Z_SYNC_FLUSH accepts data that lacks its last byte. Where a stream's length is missing in the PDF, that byte
      // may have been mistaken for a line end and cut off.
      const out = inflateSync(bytes, { maxOutputLength: left, finishFlush: constants.Z_SYNC_FLUSH })
      left = Math.max(1, left - out.length)
      return out
    } catch (error) {
      if ((error as { code?: string }).code === 'ERR_BUFFER_TOO_LARGE') throw new TooLargeError('inflated')
      throw error
    }
  }
}
