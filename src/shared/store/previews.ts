import type { MissingContent } from '../export/render-export.ts'
import type { PreviewOptions, PreviewRecord } from '../preview/preview-package.ts'

export interface PreviewContent {
  /** The whole document, as an encoded message. */
  snapshot: Uint8Array
  options: PreviewOptions
}

/** Read-only copies of files. They are published at a URL or saved as a single HTML file. */
export interface PreviewsRepository {
  /** Returns whether the user can publish a preview, and the reason if not. */
  status(): Promise<{ publish: boolean; reason: string | null }>
  /** Lists the published previews. Those of the signed-in user come first. */
  list(fileKey?: string): Promise<PreviewRecord[]>
  publish(fileKey: string, content: PreviewContent): Promise<PreviewRecord>
  stop(previewId: string): Promise<void>
  /** Deletes expired previews and returns their ids. */
  sweepExpired(): Promise<string[]>
  exportHtml(
    fileKey: string,
    content: PreviewContent,
    path: string,
  ): Promise<{ path: string; bytes: number; images: number; lacking?: MissingContent }>
}
