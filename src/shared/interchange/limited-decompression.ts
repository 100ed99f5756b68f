import { Inflate } from 'fflate'
import { Decompress } from 'fzstd'
import { joinBytes } from '../bytes.ts'
import type { CanvasCodecs } from '../container/index.ts'
import { StoreError } from '../store/index.ts'

/**
 * The maximum size of an unpacked document in bytes. A malicious file of a few kilobytes could otherwise fill the
 * memory.
 */
export const MAX_UNPACKED_BYTES = 2 ** 28

export const fileTooLargeError = () => new StoreError('too-large', 'This file is too large to import')

interface Unpacker {
  push(chunk: Uint8Array, final: boolean): void
}

/**
 * Returns decompressors with a common limit. They fail as soon as they have unpacked more than `maxUnpackedBytes` bytes
 * in total.
 */
export function createSizeLimitedCodecs(maxUnpackedBytes = MAX_UNPACKED_BYTES): CanvasCodecs {
  let left = maxUnpackedBytes
  const unpack = (make: (take: (chunk: Uint8Array) => void) => Unpacker) => (bytes: Uint8Array) => {
    const chunks: Uint8Array[] = []
    const unpacker = make((chunk) => {
      left -= chunk.length
      if (left < 0) throw fileTooLargeError()
      chunks.push(chunk)
    })
    // unpacked piece by piece, so that the limit applies before the memory is full
    for (let at = 0; at === 0 || at < bytes.length; at += PIECE_BYTES) {
      unpacker.push(bytes.subarray(at, at + PIECE_BYTES), at + PIECE_BYTES >= bytes.length)
    }
    return joinBytes(chunks)
  }
  return {
    inflateRaw: unpack((take) => new Inflate(take)),
    zstdDecompress: unpack((take) => new Decompress(take)),
  }
}

const PIECE_BYTES = 64 * 1024
