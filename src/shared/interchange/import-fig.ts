import { decodeCanvas, FigFormatError } from '../container/index.ts'
import { decodeForeignMessage, type ImportReport, mapNestedValues, NodeTable } from '../document/index.ts'
import {
  DOCUMENT_GUID,
  encodeMessage,
  type GUID,
  GuidAllocator,
  guidKey,
  type Image,
  type Message,
  MODEL,
  type NodeChange,
  type Paint,
  RESERVED_SESSION_LIMIT,
  TooManyRecordsError,
} from '../schema/index.ts'
import { StoreError } from '../store/index.ts'
import { readFigFile } from './fig-file.ts'
import { createSizeLimitedCodecs, fileTooLargeError, MAX_UNPACKED_BYTES } from './limited-decompression.ts'
import { isNestedTooDeeply } from './nesting.ts'

export const MAX_FIG_BYTES = 2 ** 30

export interface PreparedFigImport {
  /** The document, encoded in the current schema. All its layers have new ids. */
  message: Uint8Array
  name: string
  thumbnail: Uint8Array | null
  /** Images by their hash. */
  images: Map<string, Uint8Array>
  blobRefs: string[]
  derivedDataVersion: number
  report: ImportReport | null
}

/**
 * Reads a `.fig` file and converts it to a document that the store can save. Nothing is saved yet, so a damaged file
 * leaves nothing behind.
 */
export async function prepareFigImport(
  bytes: Uint8Array,
  options: { name: string; sessionID: number },
  sha1: (bytes: Uint8Array) => Promise<string>,
): Promise<PreparedFigImport> {
  if (!bytes?.length) throw new StoreError('unsupported-format', "This isn't a .fig file")
  if (bytes.length > MAX_FIG_BYTES) throw fileTooLargeError()
  // images are already compressed and hardly grow when unpacked, so their limit depends on the size of the file
  const codecs = createSizeLimitedCodecs(MAX_UNPACKED_BYTES + 2 * bytes.length)
  try {
    const file = readFigFile(bytes, codecs)
    const canvas = decodeCanvas(file.canvas, codecs)
    const { message: decoded, report } = decodeForeignMessage(canvas.schema, canvas.message, {
      keepDerived: true,
    })
    const { images, renames } = await keyImagesByHash(file.images, sha1)
    const moved = movePagesToDocument(assignNewIds(decoded, options.sessionID))
    const table = NodeTable.fromMessage(repairImageReferences(moved, renames, images))
    if (!table.get('0:0')) throw new StoreError('corrupt', 'This file has no document')
    if (isNestedTooDeeply(table)) throw fileTooLargeError()
    const named = file.meta?.file_name
    return {
      message: encodeMessage(table.toMessage({ keepDerived: true })),
      name: (typeof named === 'string' && named.trim()) || figBaseName(options.name) || 'Untitled',
      thumbnail: file.thumbnail,
      images,
      blobRefs: [...table.imageHashes()].sort(),
      derivedDataVersion: table.derivedDataVersion,
      // without a conversion, there is nothing to report
      report: report.nodesIn > 0 ? report : null,
    }
  } catch (error) {
    if (error instanceof StoreError) throw error
    if (error instanceof TooManyRecordsError) throw fileTooLargeError()
    const reason = (error as Error).message
    if (error instanceof FigFormatError) throw new StoreError(error.code, reason)
    throw new StoreError('corrupt', `This file couldn't be read: ${reason}`)
  }
}

/** Returns a file's name without its folder and the extension. */
function figBaseName(path: string): string {
  const name = path.split(/[\\/]/).at(-1) ?? ''
  return name.replace(/\.fig$/i, '').trim()
}

const DIGEST = /^[0-9a-f]{40}$/

async function keyImagesByHash(
  imagesByName: Map<string, Uint8Array>,
  sha1: (bytes: Uint8Array) => Promise<string>,
) {
  const images = new Map<string, Uint8Array>()
  const renames = new Map<string, string>()
  for (const [name, bytes] of imagesByName) {
    const id = await sha1(bytes)
    images.set(id, bytes)
    if (DIGEST.test(name) && name !== id) renames.set(name, id)
  }
  return { images, renames }
}

/**
 * Moves pages that a damaged file has put into a layer back to the document. Otherwise a search for the layer's page
 * could end in a cycle.
 */
function movePagesToDocument(message: Message): Message {
  const nodeChanges = message.nodeChanges?.map((node): NodeChange => {
    const parent = node.type === 'CANVAS' && node.parentIndex?.guid
    if (!parent || guidKey(parent) === guidKey(DOCUMENT_GUID)) return node
    return { ...node, parentIndex: { guid: DOCUMENT_GUID, position: node.parentIndex!.position } }
  })
  return { ...message, nodeChanges }
}

const GUIDS: ReadonlySet<string> = new Set(['GUID'])

/**
 * Replaces the ids of all layers by new ones with the session number `sessionID`, and updates all references. Reserved
 * ids have the same meaning in every document and stay the same.
 */
function assignNewIds(message: Message, sessionID: number): Message {
  const allocator = new GuidAllocator(sessionID)
  const moved = new Map<string, GUID>()
  const remap = (guid: GUID): GUID => {
    if (guid.sessionID < RESERVED_SESSION_LIMIT) return guid
    const key = guidKey(guid)
    let next = moved.get(key)
    if (!next) moved.set(key, (next = allocator.next()))
    return next
  }
  const { nodeChanges = [] } = message
  for (const { guid } of nodeChanges) if (guid) remap(guid)
  const mapped = nodeChanges.map(
    (node) =>
      mapNestedValues(MODEL, 'NodeChange', node, GUIDS, (_, guid) =>
        remap(guid as unknown as GUID),
      ) as NodeChange,
  )
  return { ...message, nodeChanges: mapped }
}

const PICTURES: ReadonlySet<string> = new Set(['Image', 'Paint'])

const hex = (bytes: Uint8Array) => Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
const fromHex = (text: string) =>
  Uint8Array.from(text.match(/../g) ?? [], (digits) => Number.parseInt(digits, 16))

/**
 * Corrects the hashes in references to images, and removes references to small previews that the file doesn't contain.
 */
function repairImageReferences(
  message: Message,
  newHashByOldHash: ReadonlyMap<string, string>,
  availableImages: ReadonlyMap<string, Uint8Array>,
): Message {
  const fix = (def: string, value: Record<string, unknown>) => {
    if (def === 'Image') {
      const { hash } = value as Image
      const renamed = hash && newHashByOldHash.get(hex(hash))
      return renamed ? { ...value, hash: fromHex(renamed) } : value
    }
    const { imageThumbnail, ...paint } = value as Paint
    return imageThumbnail?.hash && !availableImages.has(hex(imageThumbnail.hash)) ? paint : value
  }
  const nodeChanges = (message.nodeChanges ?? []).map(
    (node) => mapNestedValues(MODEL, 'NodeChange', node, PICTURES, fix) as NodeChange,
  )
  return { ...message, nodeChanges }
}
