import { messageImageHashes } from '../../shared/document/index.ts'
import {
  EMBEDDED_PACKAGE_ELEMENT_ID,
  EMBEDDED_PACKAGE_PLACEHOLDER,
  PREVIEW_DOCUMENT_NAME,
  PREVIEW_FORMAT,
  type PreviewManifest,
  type PreviewOptions,
  type PreviewPackage,
} from '../../shared/preview/preview-package.ts'
import {
  bytesToBase64,
  DOCUMENT_FORMAT_VERSION,
  decodeMessage,
  encodeMessage,
} from '../../shared/schema/index.ts'
import { buildDocumentTree, previewPagesOf, withOnlyPages } from './pages.ts'

const DAY = 24 * 60 * 60 * 1000

interface PreviewInput {
  /** The document as the editor encoded it, including the outlines of its texts. */
  snapshot: Uint8Array
  fileName: string
  previewId: string
  now: number
  options: PreviewOptions
  /** Prepares images and returns a function that reads one. It returns null for an image that isn't available. */
  pictures(ids: readonly string[]): Promise<(id: string) => Promise<Uint8Array | null>>
  devMode: PreviewManifest['devMode'] | null
}

export async function buildPreviewPackage(
  input: PreviewInput,
  codecs: { pack(message: Uint8Array): Uint8Array },
): Promise<PreviewPackage> {
  const { snapshot, options, now } = input
  const whole = decodeMessage(snapshot)
  if (!buildDocumentTree(whole).document) throw new Error('the snapshot has no document')
  const message = withOnlyPages(whole, options.pageIds)
  const images = new Map<string, Uint8Array>()
  const wanted = [...messageImageHashes(message)].sort()
  const picture = await input.pictures(wanted)
  for (const id of wanted) {
    const bytes = await picture(id)
    if (bytes) images.set(id, bytes)
  }
  const { inspect, export: exports, expiresInDays } = options
  const manifest: PreviewManifest = {
    format: PREVIEW_FORMAT,
    previewId: input.previewId,
    fileName: input.fileName,
    publishedAt: now,
    expiresAt: expiresInDays && now + expiresInDays * DAY,
    pages: previewPagesOf(message),
    snapshot: PREVIEW_DOCUMENT_NAME,
    documentFormatVersion: DOCUMENT_FORMAT_VERSION,
    derivedDataVersion: (whole as { derivedDataVersion?: number }).derivedDataVersion ?? 0,
    images: [...images.keys()],
    options: { inspect, export: exports },
    ...(inspect && input.devMode && { devMode: input.devMode }),
  }
  const missing = wanted.length - images.size
  return {
    manifest,
    doc: codecs.pack(message === whole ? snapshot : encodeMessage(message)),
    images,
    ...(missing > 0 && { lacking: { images: missing, texts: 0 } }),
  }
}

const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`)

/**
 * Returns the preview viewer's HTML page with a preview's data in it. It can be opened from disk without a network
 * connection.
 */
export function embedPreviewInHtml(template: string, { manifest, doc, images }: PreviewPackage): string {
  if (!template.includes(EMBEDDED_PACKAGE_PLACEHOLDER))
    throw new Error('the viewer page has no place for the preview’s data')
  const data = JSON.stringify({
    manifest,
    doc: bytesToBase64(doc),
    images: Object.fromEntries([...images].map(([id, bytes]) => [id, bytesToBase64(bytes)])),
  })
  // escape `<`, because a name may contain `</script>`, which would end the element
  const safe = data.replaceAll('<', '\\u003c')
  const element = `<script type="application/json" id="${EMBEDDED_PACKAGE_ELEMENT_ID}">${safe}</script>`
  return template
    .replace(/<title>[^<]*<\/title>/, () => `<title>${escapeHtml(manifest.fileName)}</title>`)
    .replace(EMBEDDED_PACKAGE_PLACEHOLDER, () => element)
}
