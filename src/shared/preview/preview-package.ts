import type { MissingContent } from '../export/render-export.ts'
import { isObject } from '../json.ts'

/** Describes a preview, which is a read-only copy of a file that anyone with its link can open. */
export interface PreviewManifest {
  format: typeof PREVIEW_FORMAT
  previewId: string
  fileName: string
  /** In milliseconds since 1970. */
  publishedAt: number
  /** In milliseconds since 1970, or null if the preview doesn't expire. */
  expiresAt: number | null
  pages: PreviewPage[]
  /** File name of the document in the package. */
  snapshot: string
  documentFormatVersion: number
  derivedDataVersion: number
  /** Hashes of the images in the package. */
  images: string[]
  options: { inspect: boolean; export: boolean }
  devMode?: { fileKey: string; devResources: unknown[]; codeConnect: unknown[] }
}
export interface PreviewPage {
  id: string
  name: string
  /** Sorted from front to back. */
  frames: { id: string; name: string; type: string }[]
}
export interface PreviewPackage {
  manifest: PreviewManifest
  doc: Uint8Array
  images: Map<string, Uint8Array>
  lacking?: MissingContent
}

export interface PreviewOptions {
  pageIds: 'all' | string[]
  inspect: boolean
  export: boolean
  expiresInDays: 7 | 30 | null
}

/** A preview that was published from this device, as stored on the device. */
export interface PreviewRecord {
  previewId: string
  fileKey: string
  createdAt: number
  updatedAt: number
  expiresAt: number | null
  options: PreviewOptions
  blobRefs: string[]
  url: string
  /** The account that published the preview and can delete it. Missing in older records. */
  account?: { id: string; email: string }
  lacking?: MissingContent
}

export const PREVIEW_FORMAT = 'mirelo-preview-1'
export const PREVIEW_DOCUMENT_NAME = 'document.fig'
export const PREVIEW_ID_PATTERN = /^[0-9A-Za-z]{22}$/
/** The id of the HTML element that contains the package, if the preview was saved as an HTML file. */
export const EMBEDDED_PACKAGE_ELEMENT_ID = 'mirelo-preview'
/** The text in the preview's HTML template that is replaced by the package. */
export const EMBEDDED_PACKAGE_PLACEHOLDER = '<!--preview-data-->'

const MAX_PAGES = 1000
const PAGE_ID_PATTERN = /^\d+:\d+$/

export function parsePreviewOptions(input: unknown): PreviewOptions {
  const { pageIds, inspect, export: exports, expiresInDays } = isObject(input) ? input : {}
  const pages = Array.isArray(pageIds)
    ? pageIds
        .filter((id): id is string => typeof id === 'string' && PAGE_ID_PATTERN.test(id))
        .slice(0, MAX_PAGES)
    : []
  return {
    pageIds: pages.length > 0 ? pages : 'all',
    inspect: inspect !== false,
    export: exports !== false,
    expiresInDays: expiresInDays === 7 || expiresInDays === 30 ? expiresInDays : null,
  }
}

const isString = (value: unknown) => typeof value === 'string'

/** Checks the manifest of a preview. Returns null if it is invalid. */
export function parsePreviewManifest(value: unknown): PreviewManifest | null {
  if (!isObject(value)) return null
  const { format, previewId, fileName, pages, images, expiresAt } = value
  const isPage = (page: unknown) =>
    isObject(page) && isString(page.id) && isString(page.name) && Array.isArray(page.frames)
  const isSound =
    format === PREVIEW_FORMAT &&
    isString(previewId) &&
    isString(fileName) &&
    Array.isArray(pages) &&
    pages.every(isPage) &&
    Array.isArray(images) &&
    images.every((id) => isString(id) && /^[0-9a-f]{40}$/.test(id)) &&
    (expiresAt === null || typeof expiresAt === 'number')
  return isSound ? (value as unknown as PreviewManifest) : null
}
