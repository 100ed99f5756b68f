import { constants, inflateSync } from 'node:zlib'
import { TooLarge } from '../../shared/svg/budget.ts'
import type { Inflate } from './pdf/file.ts'

const MOST = 128 * 2 ** 20

/** For one file, whose streams share the limit: a few kilobytes can hold gigabytes. */
export function boundedInflate(most = MOST): Inflate {
  let left = most
  return (bytes) => {
    try {
      // where a stream's length isn't told, its last byte may pass for a line end and be missing here
      const out = inflateSync(bytes, { maxOutputLength: left, finishFlush: constants.Z_SYNC_FLUSH })
      left = Math.max(1, left - out.length)
      return out
    } catch (error) {
      if ((error as { code?: string }).code === 'ERR_BUFFER_TOO_LARGE') throw new TooLarge('inflated')
      throw error
    }
  }
}
