import { Inflate } from 'fflate'
import { Decompress } from 'fzstd'
import { joinBytes } from '../bytes.ts'
import type { CanvasCodecs } from '../container/index.ts'
import { StoreError } from '../store/index.ts'

/** All that a document may unpack to. A few kilobytes can be made to fill any memory. */
export const MOST_BYTES = 2 ** 28

export const tooLarge = () => new StoreError('too-large', 'This file is too large to import')

interface Unpacker {
  push(chunk: Uint8Array, final: boolean): void
}

/** Decompressors that stop when everything unpacked so far is more than a file may hold. */
export function boundedCodecs(most = MOST_BYTES): CanvasCodecs {
  let left = most
  const unpack = (make: (take: (chunk: Uint8Array) => void) => Unpacker) => (bytes: Uint8Array) => {
    const chunks: Uint8Array[] = []
    const unpacker = make((chunk) => {
      left -= chunk.length
      if (left < 0) throw tooLarge()
      chunks.push(chunk)
    })
    // in pieces: the limit must hold before everything is unpacked
    for (let at = 0; at === 0 || at < bytes.length; at += PIECE) {
      unpacker.push(bytes.subarray(at, at + PIECE), at + PIECE >= bytes.length)
    }
    return joinBytes(chunks)
  }
  return {
    inflateRaw: unpack((take) => new Inflate(take)),
    zstdDecompress: unpack((take) => new Decompress(take)),
  }
}

const PIECE = 64 * 1024
