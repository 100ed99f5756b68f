/** The search index: what the designs of all files are called, say and look like. */

/** Widths of the two vectors: what the image-text model and the sentence model answer. */
export const CLIP_DIM = 512
export const TEXT_DIM = 384

export const SEARCH_KINDS = ['frame', 'component', 'componentSet'] as const
export type SearchKind = (typeof SEARCH_KINDS)[number]

/** One layer that can be found. Index files keep the fields in this order. */
export interface SearchDoc {
  fileKey: string
  fileName: string
  nodeId: string
  kind: SearchKind
  name: string
  pageId: string
  pageName: string
  /** A hash of what the layer holds; a "-" behind it says that its vectors are still missing. */
  version: string
  text: string
  width: number
  height: number
  /** ms since 1970, when the entry was made. */
  modifiedAt: number
}

export interface SearchVectors {
  clip: ArrayLike<number>
  text: ArrayLike<number>
}

export interface SearchEntry {
  doc: SearchDoc
  /** All zeros without the models. */
  vectors: SearchVectors
  /** A PNG. */
  thumb: Uint8Array
}

export interface SearchQuery {
  /** "modified" orders the most relevant ones by their time. */
  sort: 'relevance' | 'modified'
  kinds?: SearchKind[]
  fileKey?: string
  /** Only what this library could have published. */
  libraryKey?: string
  /** Looked for in names. */
  text?: string
  /** Of an image, or of the text in the same space. */
  clip?: ArrayLike<number>
  textVec?: ArrayLike<number>
  limit?: number
}

export interface SearchHit {
  doc: SearchDoc
  /** What the file is called as a library, which an organisation's has a key of its own for. */
  libraryKey: string
  /** 0 when the query had no vector. */
  score: number
  /** The name matched. */
  exact: boolean
}

export interface SearchRepository {
  upsert(entries: SearchEntry[]): Promise<void>
  /** Without ids the file's whole index goes. */
  remove(fileKey: string, nodeIds?: string[]): Promise<void>
  versions(fileKey: string): Promise<Record<string, string>>
  query(query: SearchQuery): Promise<SearchHit[]>
  thumb(fileKey: string, nodeId: string): Promise<Uint8Array | null>
  stats(): Promise<{ files: number; docs: number; bytes: number }>
  clear(): Promise<void>
}
