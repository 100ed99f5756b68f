import { t } from '../shared/i18n/index.ts'
import { type FileMeta, StoreError } from '../shared/store/index.ts'

/** A `.fig` file made ready to become a file of the workspace. */
export interface PreparedImport {
  /** The whole document, encoded in the current schema, its layers in the given session. */
  message: Uint8Array
  name: string
  thumbnail: Uint8Array | null
  /** By digest. */
  images: Map<string, Uint8Array>
  blobRefs: string[]
  derivedDataVersion: number
  report?: { nodesIn: number; nodesOut: number } | null
}

export interface LocalCopy {
  /** The whole document, encoded in the current schema. */
  message: Uint8Array
  meta: FileMeta
  thumbnail: Uint8Array | null
  blobRefs: string[]
  blob: (id: string) => Promise<Uint8Array | null>
  now: number
  /** Write the copy although some images are missing. */
  partial: boolean
}

/** Reads and writes `.fig` files. */
export interface Interchange {
  prepareImport(bytes: Uint8Array, options: { name: string; sessionID: number }): Promise<PreparedImport>
  writeLocalCopy(copy: LocalCopy): Promise<Uint8Array>
}

const refuse = async () => {
  throw new StoreError('unavailable', t("Reading and writing .fig files isn't available here"))
}

/** For a store that was opened without one. */
export const noInterchange: Interchange = { prepareImport: refuse, writeLocalCopy: refuse }
