import {
  createLocalFigCopy,
  type LocalCopy,
  type LocalCopyInput,
  type PreparedFigImport,
  prepareFigImport,
} from '../shared/interchange/index.ts'

/** Converts between documents and `.fig` files. */
export interface Interchange {
  prepareImport(bytes: Uint8Array, options: { name: string; sessionID: number }): Promise<PreparedFigImport>
  writeLocalCopy(copy: LocalCopyInput): Promise<LocalCopy>
}

/** Converts on the calling thread. The store process reads `.fig` files on a worker thread instead. */
export const interchange: Interchange = {
  prepareImport: (bytes, options) => prepareFigImport(bytes, options, sha1Hex),
  writeLocalCopy: createLocalFigCopy,
}

export async function sha1Hex(bytes: Uint8Array): Promise<string> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-1', bytes as Uint8Array<ArrayBuffer>))
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
