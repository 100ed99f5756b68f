import type { Lacking } from '../export/pipeline.ts'
import type { PreviewOptions, PreviewRecord } from '../preview/package.ts'

export interface PreviewContent {
  /** The whole document as an encoded message. */
  snapshot: Uint8Array
  options: PreviewOptions
}

/** Read-only copies of files: published at an address, or written as one HTML file. */
export interface PreviewsRepository {
  /** Whether this person can publish, and why not. */
  status(): Promise<{ publish: boolean; reason: string | null }>
  /** Those of whoever is logged in come first. */
  list(fileKey?: string): Promise<PreviewRecord[]>
  publish(fileKey: string, content: PreviewContent): Promise<PreviewRecord>
  stop(previewId: string): Promise<void>
  /** Answers the ids of those that are gone. */
  sweepExpired(): Promise<string[]>
  exportHtml(
    fileKey: string,
    content: PreviewContent,
    path: string,
  ): Promise<{ path: string; bytes: number; images: number; lacking?: Lacking }>
}
