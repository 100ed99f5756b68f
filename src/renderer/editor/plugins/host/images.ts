/*
 * Serves plugin requests about images and exports. An image is known by the SHA-1 hash of its
 * bytes, so createImage can hand out the hash at once while the engine and the image store still
 * receive the bytes. The size is read from the header bytes, which also serves to reject
 * unsupported data before it is stored. exportNode turns loosely typed plugin settings into one
 * export setting and draws it from a document snapshot. Both original bytes and exports are
 * refused if the file doesn't allow export.
 */
import { findImageFormat } from '../../../../shared/export/image-formats.ts'
import type { Setting } from '../../../../shared/export/settings.ts'
import { sha1 } from '../../../../shared/sha1.ts'
import type { EditorController } from '../../controller/controller.ts'
import { showMissingContentError } from '../../controller/missing-content.ts'
import { isExportAllowed } from '../../controller/permissions.ts'
import { takeDocumentSnapshot } from '../../export/render.ts'
import { isObject, numberOr, type PluginContext, refuse } from './context.ts'
import { isPage, requireNode } from './nodes.ts'

/** Reads the size of a PNG, GIF or JPEG image from its first bytes. Returns null for any other data. */
function readImageSize(bytes: Uint8Array): { width: number; height: number } | null {
  // The offset and length matter if the array is a view into a larger buffer. Without them,
  // position 0 would be the start of that buffer and not of the image.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const begins = (...head: number[]) => head.every((byte, i) => bytes[i] === byte)
  // A PNG stores its width and height as big-endian 32-bit numbers at bytes 16 and 20. With fewer
  // than 24 bytes, getUint32 would throw instead of returning null.
  if (begins(0x89, 0x50) && bytes.length >= 24)
    return { width: view.getUint32(16), height: view.getUint32(20) }
  // A GIF is little-endian: the bytes 0x40 0x01 at position 6 mean a width of 320.
  if (begins(0x47, 0x49) && bytes.length >= 10)
    return { width: view.getUint16(6, true), height: view.getUint16(8, true) }
  if (!begins(0xff, 0xd8)) return null
  // Goes from segment to segment after the two-byte start marker. The bound keeps the reads at
  // positions up to at + 8 inside the data, and a segment that doesn't begin with 0xff ends the
  // search.
  for (let at = 2; at + 9 < bytes.length && bytes[at] === 0xff; ) {
    const marker = bytes[at + 1]
    // these markers stand for JPEG segments that contain the image's size, except for three markers that stand for
    // tables
    if (marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc)
      return { width: view.getUint16(at + 7), height: view.getUint16(at + 5) }
    // The stored length includes its own two bytes but not the two marker bytes. A segment at 2
    // with length 16 is therefore followed by one at 20.
    at += 2 + view.getUint16(at + 2)
  }
  return null
}

/**
 * Keyed by the first byte of the image. JPEG isn't listed because createImage uses it for whatever
 * else readImageSize has accepted.
 */
const TYPES: Readonly<Record<number, string>> = { 0x89: 'image/png', 0x47: 'image/gif' }

/** Returns the original size of an image in pixels. */
export async function getImageSize(context: PluginContext, hash: string) {
  const bytes = await imageBytes(context, hash)
  return readImageSize(bytes) ?? refuse('Image type is unsupported')
}

/**
 * Returns the bytes of the original image. Fails if the file can't be exported, because this would be a way around that
 * restriction.
 */
export async function getOriginalImageBytes(
  context: Pick<PluginContext, 'ed'>,
  imageHash: string,
): Promise<Uint8Array> {
  if (!isExportAllowed(context.ed)) refuse('in getBytesAsync: export is not allowed in this file')
  return imageBytes(context, imageHash)
}

const imageBytes = async (context: Pick<PluginContext, 'ed'>, hash: string): Promise<Uint8Array> =>
  (await context.ed.images.bytes(hash)) ?? refuse(`The image ${hash} does not exist`)

export function createImage(context: PluginContext, bytes: unknown): { hash: string } {
  if (!(bytes instanceof Uint8Array)) return refuse('createImage: expected a Uint8Array')
  if (!readImageSize(bytes)) refuse('Image type is unsupported')
  const hash = sha1(bytes)
  // Neither call is awaited, so the plugin gets its hash before the image is stored.
  void context.ed.images.storeImageWithRetries(hash, bytes, TYPES[bytes[0]] ?? 'image/jpeg')
  void context.ed.engine.addImageBytes(hash, bytes)
  return { hash }
}

export async function exportNode(
  context: PluginContext,
  id: string,
  exportSettings: unknown,
): Promise<Uint8Array | string> {
  const ed = context.ed as EditorController
  const node = requireNode(context, id, [], true)
  // a page is exported without its hidden layers, but a hidden layer can be exported by itself
  const visible = (ref: string) => requireNode(context, ref, ['visible']).visible !== false
  // A page stands for its visible children, any other node for itself. A page with only hidden
  // layers gives an empty list, which is refused below.
  const refs = isPage(node) ? (node.childIds ?? []).filter(visible) : [id]
  if (refs.length === 0) refuse('in exportAsync: the page is empty')
  if (!isExportAllowed(ed)) refuse('in exportAsync: export is not allowed in this file')
  // Settings that aren't an object count as no settings, which gives a PNG at scale 1.
  const asked = isObject(exportSettings) ? exportSettings : {}
  const format = String(asked.format ?? 'PNG')
  if (format === 'JSON_REST_V1') refuse('exportAsync with JSON_REST_V1 is not supported in Mirelo yet')
  // SVG_STRING is drawn like an SVG, and its bytes are decoded to text at the end.
  const imageType = format === 'SVG_STRING' ? 'SVG' : findImageFormat(format)
  if (!imageType) refuse(`exportAsync: unknown format ${format}`)
  const constraint = isObject(asked.constraint) ? asked.constraint : {}
  // {type: "WIDTH", value: 200} becomes CONTENT_WIDTH with 200. Without a constraint, the lookup
  // gives undefined and the setting falls back to CONTENT_SCALE with 1.
  const side = { WIDTH: 'CONTENT_WIDTH', HEIGHT: 'CONTENT_HEIGHT' }[String(constraint.type)]
  const setting = {
    imageType,
    suffix: '',
    constraint: { type: side ?? 'CONTENT_SCALE', value: numberOr(constraint.value, 1) },
    svgOutlineText: asked.svgOutlineText !== false,
    svgIDMode: asked.svgIdAttribute === true ? 'ALWAYS' : 'IF_NEEDED',
    contentsOnly: asked.contentsOnly !== false,
    useAbsoluteBounds: asked.useAbsoluteBounds === true,
  } as Setting
  // Only a PDF passes the number of layers, such as 5 for a page with 5 visible ones. Other
  // formats pass 1 even if several layers are drawn.
  const moment = takeDocumentSnapshot(ed, imageType === 'PDF' ? refs.length : 1)
  // The snapshot is ended before the result is checked, and also if drawing rejects.
  const { bytes, error, lacking } = await moment.draw(refs, setting).finally(moment.end)
  if (!bytes) return refuse(error ?? 'Export failed')
  // Missing content doesn't fail the export: the user is told, and the plugin still gets the
  // bytes.
  showMissingContentError(lacking)
  return format === 'SVG_STRING' ? new TextDecoder().decode(bytes) : bytes
}
