import { isAbsolute } from 'node:path'
import { fileURLToPath } from 'node:url'
import { MAX_ATTACHMENT_BYTES } from '../../../shared/agents/attachments.ts'
import type { ImageProcessor } from '../../pictures/index.ts'
import type { SystemClipboard } from '../../platform/types.ts'
import type { GivenFile } from './attachments.ts'

const MOST_LIST_BYTES = 2 ** 20
/**
 * Maximum size of a copied image, in bytes. It is high because screenshots are on the clipboard without compression.
 */
const MOST_PICTURE_BYTES = 2 ** 28

const FILE_NAMES = /format="NSFilenamesPboardType"/i
const TIFF = /format="(?:NeXT TIFF v4\.0 pasteboard type|public\.tiff)"/i

const ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

/** Returns the paths of copied files, from a list of file names or else from file URLs. */
function parseCopiedPaths({ filenames, fileUrls }: { filenames: string; fileUrls: string }): string[] {
  const named = [...filenames.matchAll(/<string>([^<]*)<\/string>/g)].map(([, text = '']) =>
    text.replace(/&(amp|lt|gt|quot|apos);/g, (_, name: string) => ENTITIES[name]!),
  )
  if (named.length > 0) return named.filter(isAbsolute)
  return fileUrls.split(/\r?\n/).flatMap((line) => {
    try {
      const path = line.trim().startsWith('file://') ? fileURLToPath(line.trim()) : ''
      return isAbsolute(path) ? [path] : []
    } catch {
      return []
    }
  })
}

/** Returns the files that the user has copied, or else the copied image, to attach them to a message. */
export async function readCopiedFilesOrImage(
  clipboard: SystemClipboard,
  imageProcessor: Pick<ImageProcessor, 'make'>,
): Promise<{ paths: string[] } | { picture: GivenFile } | null> {
  const { types, read } = await clipboard.listTypes()
  const textOf = async (type: string | undefined) =>
    Buffer.from((type && (await read(type, MOST_LIST_BYTES))) || []).toString('utf8')
  const paths = parseCopiedPaths({
    filenames: await textOf(types.find((type) => FILE_NAMES.test(type))),
    fileUrls: await textOf(types.find((type) => type === 'text/uri-list')),
  })
  if (paths.length > 0) return { paths }
  const name = 'Pasted image.png'
  const png = types.includes('image/png') && (await read('image/png', MAX_ATTACHMENT_BYTES + 1))
  if (png) return { picture: { name, bytes: png } }
  for (const type of types.filter((one) => one.startsWith('image/') || TIFF.test(one))) {
    const bytes = await read(type, MOST_PICTURE_BYTES)
    const made = bytes && (await imageProcessor.make({ bytes }))
    if (made) return { picture: { name, bytes: made.bytes } }
  }
  return null
}
