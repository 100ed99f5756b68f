/**
 * The keys by which a document's file is known. Ids are only unique within one file, so layers that are copied to
 * another file carry the key of the file they come from.
 */
export interface FileKeys {
  /**
   * The key that identifies the file's layers and library assets. A branch has the key of its main file, because both
   * contain the same layers and assets.
   */
  key: string
  /**
   * The key that is used in links to the file's layers. Unlike `key`, it differs between a branch and its main file.
   */
  address: string
  /** Other keys of the file, for example from before it was moved to an organisation. */
  others: readonly string[]
  /**
   * Whether the file's library is published under `key`. If not, its assets may be marked as published only because
   * they were copied from another file.
   */
  isLibrary: boolean
}

export const NO_FILE_KEYS: FileKeys = { key: '', address: '', others: [], isLibrary: true }

/** Whether `fileKey` is one of the keys of this file, so that ids and assets with this key belong to the document. */
export const isKeyOfFile = ({ key, address, others }: FileKeys, fileKey: string | undefined): boolean =>
  !!fileKey && (fileKey === key || fileKey === address || others.includes(fileKey))

/** The other file from which pasted layers come. */
export interface PasteOrigin {
  /** The key of the other file. Empty if it is unknown. */
  file: string
  /** Whether the layers were cut there, and not copied. */
  isCut: boolean
}
