import { deflateSync } from 'fflate'
import { encodeCanvas, PRELUDE_DESIGN } from '../container/index.ts'
import { DEFAULT_PAGE_COLOR } from '../document/index.ts'
import { isVisiblePage } from '../document/layer-kinds.ts'
import { comparePositionKeys, decodeMessage, guidKey, type Message } from '../schema/index.ts'
import type { ThumbnailRecord } from '../store/index.ts'
import { convertMessageForExport } from './export-message.ts'
import { encodeForExport, exportSchema } from './export-schema.ts'
import { writeFigFile } from './fig-file.ts'

export interface LocalCopyInput {
  /** The whole document, encoded in the current schema. */
  message: Uint8Array
  meta: { name: string; thumbnail: ThumbnailRecord | null }
  thumbnail: Uint8Array | null
  blobRefs: string[]
  /** Returns the bytes of an image, or null if it isn't available. */
  blob: (id: string) => Promise<Uint8Array | null>
  now: number
}

export interface LocalCopy {
  bytes: Uint8Array
  /** The number of images in the file. */
  images: number
  /** The number of images that the document uses but that weren't available. */
  missing: number
}

/** The version number of the exported file format. */
const VUZIR_FILE_VERSION = 1

/** Writes a document and its images to a single file, which other programs can open too. */
export async function createLocalFigCopy(input: LocalCopyInput): Promise<LocalCopy> {
  const images = new Map<string, Uint8Array>()
  let missing = 0
  for (const id of [...input.blobRefs].sort()) {
    const bytes = await input.blob(id)
    if (bytes) images.set(id, bytes)
    else missing++
  }
  const codecs = {
    deflateRaw: (bytes: Uint8Array): Uint8Array => deflateSync(bytes, { level: 6 }),
    inflateRaw: (): never => {
      throw new Error('nothing is read while a copy is written')
    },
  }
  const message = await convertMessageForExport(decodeMessage(input.message))
  const canvas = {
    prelude: PRELUDE_DESIGN,
    version: VUZIR_FILE_VERSION,
    schema: exportSchema(),
    message: encodeForExport(message),
    compression: 'deflate-raw',
  } as const
  const { width = 0, height = 0 } = input.meta.thumbnail ?? {}
  const bytes = writeFigFile(
    {
      canvas: encodeCanvas(canvas, codecs),
      meta: {
        client_meta: {
          background_color: firstPageBackground(message),
          thumbnail_size: { width, height },
          render_coordinates: { x: 0, y: 0, width, height },
        },
        file_name: input.meta.name,
        developer_related_links: [],
        exported_at: new Date(input.now).toISOString(),
      },
      thumbnail: input.thumbnail,
      images,
    },
    { date: new Date(input.now) },
  )
  return { bytes, images: images.size, missing }
}

/** Returns the background colour of the first visible page. */
function firstPageBackground({ nodeChanges = [] }: Message) {
  const [first] = nodeChanges
    .filter(isVisiblePage)
    .filter((node) => node.parentIndex && guidKey(node.parentIndex.guid) === '0:0')
    .sort((a, b) => comparePositionKeys(a.parentIndex!.position, b.parentIndex!.position))
  const { r, g, b, a } = first?.backgroundColor ?? DEFAULT_PAGE_COLOR
  return { r, g, b, a }
}
