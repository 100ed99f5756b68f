/** The search index of all files. It contains the names, texts and appearance of their designs. */

/**
 * The length of the vectors that describe a layer. `CLIP_DIM` is for vectors that are computed from images or texts,
 * `TEXT_DIM` for those from sentences.
 */
export const CLIP_DIM = 512
export const TEXT_DIM = 384

export const SEARCH_KINDS = ['frame', 'component', 'componentSet'] as const
export type SearchKind = (typeof SEARCH_KINDS)[number]

/** A layer in the search index. Index files contain its fields in this order. */
export interface SearchDoc {
  fileKey: string
  fileName: string
  nodeId: string
  kind: SearchKind
  name: string
  pageId: string
  pageName: string
  /** A hash of the layer's contents. A "-" at the end means that the vectors haven't been computed yet. */
  version: string
  text: string
  width: number
  height: number
  /** When the layer was added to the index, in milliseconds since 1970. */
  modifiedAt: number
}

export interface SearchVectors {
  clip: ArrayLike<number>
  text: ArrayLike<number>
}

export interface SearchEntry {
  doc: SearchDoc
  /**
   * The vectors that describe the layer's appearance and texts. All values are 0 if the models that compute them aren't
   * installed.
   */
  vectors: SearchVectors
  /** A thumbnail of the layer, as a PNG. */
  thumb: Uint8Array
}

export interface SearchQuery {
  /** "modified" shows the most relevant results too, but sorts them by time. */
  sort: 'relevance' | 'modified'
  kinds?: SearchKind[]
  fileKey?: string
  /** Limits the results to components that this library may have published. */
  libraryKey?: string
  /** A text to search for in names. */
  text?: string
  /** The vector of the image or text to search for. Vectors of images and of texts can be compared with each other. */
  clip?: ArrayLike<number>
  textVec?: ArrayLike<number>
  limit?: number
}

export interface SearchHit {
  doc: SearchDoc
  /** The key of the file as a library. It differs from the file's key if the file belongs to an organisation. */
  libraryKey: string
  /** How similar the result is to the query's vectors. 0 if the query has none. */
  score: number
  /** Whether the name contains the search text. */
  exact: boolean
}

export interface SearchRepository {
  upsert(entries: SearchEntry[]): Promise<void>
  /** Removes layers from the index. Without `nodeIds`, removes the whole file. */
  remove(fileKey: string, nodeIds?: string[]): Promise<void>
  versions(fileKey: string): Promise<Record<string, string>>
  query(query: SearchQuery): Promise<SearchHit[]>
  thumb(fileKey: string, nodeId: string): Promise<Uint8Array | null>
  stats(): Promise<{ files: number; docs: number; bytes: number }>
  clear(): Promise<void>
}
