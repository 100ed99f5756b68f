/**
 * What a document's file is called. Ids mean something in their own file only, so whatever leaves it says which one that
 * is, and whatever comes in is read by it.
 */
export interface FileNames {
  /** What its ids and its library go by. A branch goes by its main file's: it has that one's layers and assets. */
  key: string
  /** Where links to its layers lead. */
  address: string
  /** What else it is called, or was before it moved to an organisation. */
  others: readonly string[]
  /** The file's library is known under its key; else its marks of publishing are somebody else's. */
  isLibrary: boolean
}

export const UNNAMED: FileNames = { key: '', address: '', others: [], isLibrary: true }

/** Whether ids and assets of a file by that name are this document's own. */
export const isCalled = ({ key, address, others }: FileNames, name: string | undefined): boolean =>
  !!name && (name === key || name === address || others.includes(name))

/** Another file, from which layers were pasted. */
export interface Elsewhere {
  /** Empty where nobody knows. */
  file: string
  isCut: boolean
}
