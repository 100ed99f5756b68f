import { readCanvasChunks } from '../../shared/container/index.ts'
import { decodeOlderMessage } from '../../shared/document/index.ts'
import { t } from '../../shared/i18n/index.ts'
import {
  EMBEDDED_PACKAGE_ELEMENT_ID,
  type PreviewManifest,
  parsePreviewManifest,
} from '../../shared/preview/preview-package.ts'
import { base64ToBytes, encodeMessage, SCHEMA_BINARY } from '../../shared/schema/index.ts'
import { inflateRaw } from '../../store/page/inflate.ts'

/** The contents of a preview, and a function that loads its images. */
export interface LoadedPreview {
  manifest: PreviewManifest
  document: Uint8Array
  image(hash: string): Promise<Uint8Array | null>
}

const damagedError = () => new Error(t('This preview is damaged.'))

const checkManifest = (manifest: unknown): PreviewManifest => {
  const read = parsePreviewManifest(manifest)
  if (!read) throw damagedError()
  return read
}

/** Loads the preview that the page itself contains, or the published one whose id is in the URL. */
export async function loadPreview(): Promise<LoadedPreview> {
  const inline = document.getElementById(EMBEDDED_PACKAGE_ELEMENT_ID)?.textContent
  if (inline) {
    const { manifest, doc, images } = JSON.parse(inline)
    const known = new Map<string, string>(Object.entries(images))
    return {
      manifest: checkManifest(manifest),
      document: await decodePreviewDocument(base64ToBytes(doc)),
      image: async (hash) => {
        const bytes = known.get(hash)
        return bytes === undefined ? null : base64ToBytes(bytes)
      },
    }
  }
  // previews are loaded only from the page's own server, so that a URL can't show content from elsewhere
  const id = new URLSearchParams(location.search).get('p') ?? ''
  const read = async (path: string) => {
    const answer = await fetch(`/previews/${encodeURIComponent(id)}/${path}`)
    if (answer.status === 410) throw new Error(t('This preview has expired.'))
    if (answer.status === 403 || answer.status === 404)
      throw new Error(t('This preview isn’t available any more.'))
    if (!answer.ok) throw new Error(t('This preview can’t be opened right now.'))
    return answer
  }
  const manifest = checkManifest(await (await read('manifest')).json())
  const listed = new Set(manifest.images)
  return {
    manifest,
    document: await decodePreviewDocument(new Uint8Array(await (await read('doc')).arrayBuffer())),
    image: async (hash) =>
      listed.has(hash) ? new Uint8Array(await (await read(`images/${hash}`)).arrayBuffer()) : null,
  }
}

/** Unpacks a preview's document. If it was saved in an older format, it is converted to the current one. */
async function decodePreviewDocument(bytes: Uint8Array): Promise<Uint8Array> {
  try {
    const [schema, message] = await Promise.all(
      readCanvasChunks(bytes).chunks.map((chunk) => inflateRaw(new Uint8Array(chunk))),
    )
    const isCurrent =
      schema!.length === SCHEMA_BINARY.length && schema!.every((byte, i) => byte === SCHEMA_BINARY[i])
    return isCurrent ? message! : encodeMessage(decodeOlderMessage(schema!, message!).message)
  } catch {
    throw damagedError()
  }
}
