import { decompress } from '../../../shared/decompress.ts'
import { timing } from '../../../shared/design/tokens.ts'
import { type Point, translation } from '../../../shared/geometry/matrix.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import type { EngineMessage, EngineNodeChange } from '../../../shared/schema/index.ts'
import { LIMITS } from '../../../shared/svg/budget.ts'
import { isSvgFile } from '../../../shared/svg/detect.ts'
import type { Skipped } from '../../../shared/svg/importer.ts'
import type { SvgImport } from '../../../shared/svg/message.ts'
import { dismissToast, showToast } from '../../design/index.ts'
import type { ImportResult } from '../images/image-service.ts'
import { type ImportedImage, imageLayerName, layerSizeForImage } from '../images/import-media.ts'
import type { EditorController } from './controller.ts'
import { arrangeInRow, createImageRowMessage, type DropSpot, placeLayersInRow } from './place-layers.ts'

/** Imports SVG drawings that the user pastes or drops into a design. */

const EMPTY_IMPORT: SvgImport = { message: null, skipped: { text: 0, images: 0 }, layers: 0 }

export async function convertSvg(
  ed: EditorController,
  markup: string,
  wrapInFrame = false,
): Promise<SvgImport> {
  const { svgToMessage } = await import('../../../shared/svg/message.ts')
  if (ed.engine.destroyed) return EMPTY_IMPORT
  return svgToMessage(markup, undefined, {
    frame: wrapInFrame,
    asShown: true,
    colorProfile: ed.engine.colorProfile,
  })
}

/** Adds up the skipped content of several imported drawings, such as texts and images. */
export const mergeSkippedContent = (skippedParts: readonly (Skipped | undefined)[]): Skipped => ({
  text: skippedParts.reduce((sum, one) => sum + (one?.text ?? 0), 0),
  images: skippedParts.reduce((sum, one) => sum + (one?.images ?? 0), 0),
  ...(skippedParts.some((one) => one?.looks) && { looks: true }),
})

/** Returns a message about the parts of a drawing that were left out, or null if it was imported completely. */
export function skippedContentMessage({ text, images, looks }: Skipped): string | null {
  const sentences = [
    text > 0 &&
      t(
        'Text was left out. In Illustrator, use Type › Create Outlines before copying to paste it as vectors.',
      ),
    images > 0 &&
      tp(images, 'An image in the artwork was left out.', '{n} images in the artwork were left out.'),
    looks &&
      t(
        'Some looks of the artwork were left out or made plainer, such as masks, patterns, filters, markers, blend modes or repeated gradients.',
      ),
  ]
  return sentences.filter(Boolean).join(' ') || null
}

export function showSkipped(skipped: Skipped): void {
  const message = skippedContentMessage(skipped)
  if (message) showToast({ message })
}

/** Shows the reason why a drawing resulted in no layers. */
export function showImportFailure({ tooLarge, skipped }: SvgImport, fileName?: string): void {
  const reason = tooLarge
    ? t('This SVG is too large or too complex to bring in.')
    : (skippedContentMessage(skipped) ?? t('This SVG has no shapes to bring in.'))
  showBriefError(fileName ? `${fileName}: ${reason}` : reason)
}

/**
 * Shows an error that disappears by itself. It needn't stay until the user closes it, because nothing is lost: the user
 * still has the file.
 */
const showBriefError = (message: string) => showToast({ kind: 'error', message, duration: timing.toastLong })

/**
 * Shows that images or videos couldn't be imported. For a single file, the message contains the reason. For several
 * files, it contains their number.
 */
export function showUnreadableFiles([first, ...more]: ImportResult['failed']): void {
  if (!first) return
  const { name, reason } = first
  const message =
    more.length === 0
      ? `${name}: ${reason}`
      : tp(more.length, '{name} and another file can’t be read', '{name} and {n} other files can’t be read', {
          name,
        })
  showToast({ kind: 'error', message })
}

/**
 * Converts all SVG files among `files`. Each one becomes a frame with the name of its file. Shows a message if files or
 * parts of them couldn't be imported.
 */
export async function convertSvgFiles(
  ed: EditorController,
  files: readonly File[],
): Promise<EngineMessage[]> {
  const drawings: EngineMessage[] = []
  const skipped: Skipped[] = []
  for (const file of files.filter(isSvgFile)) {
    const read = await convertSvgFile(ed, file)
    if (ed.engine.destroyed) return []
    if (!read?.message) {
      if (read) showImportFailure(read, file.name)
      else showBriefError(`${file.name}: ${t("Couldn't read that file")}`)
      continue
    }
    read.message.nodeChanges[0].name = imageLayerName(file.name)
    drawings.push(read.message)
    skipped.push(read.skipped)
  }
  showSkipped(mergeSkippedContent(skipped))
  return drawings
}

async function convertSvgFile(ed: EditorController, file: File): Promise<SvgImport | null> {
  if (file.size > LIMITS.bytes) return { ...EMPTY_IMPORT, tooLarge: true }
  try {
    const bytes = await file.arrayBuffer()
    const [first, second] = new Uint8Array(bytes, 0, Math.min(2, bytes.byteLength))
    const isPacked = first === 0x1f && second === 0x8b
    const plain = isPacked ? await decompress(new Uint8Array(bytes), 'gzip', LIMITS.bytes) : bytes
    return plain ? convertSvg(ed, decodeSvg(plain), true) : { ...EMPTY_IMPORT, tooLarge: true }
  } catch {
    return null
  }
}

/** Decodes an SVG file. The encoding is taken from the first characters, because some programs write UTF-16. */
function decodeSvg(bytes: ArrayBuffer): string {
  const head = String.fromCharCode(...new Uint8Array(bytes, 0, Math.min(100, bytes.byteLength)))
  const marked = head.startsWith('\xff\xfe') ? 'utf-16le' : head.startsWith('\xfe\xff') ? 'utf-16be' : null
  const named = /^<\?xml[^>]*encoding=["']([\w-]+)/.exec(head)?.[1]
  try {
    return new TextDecoder(marked ?? named).decode(bytes)
  } catch {
    return new TextDecoder().decode(bytes)
  }
}

/**
 * Places drawings and images side by side as one undo step, at `spot` or in the middle of the view. Returns the number
 * of new layers.
 */
export function placeDrawingsAndImages(
  ed: EditorController,
  drawings: readonly EngineMessage[],
  images: readonly ImportedImage[],
  spot?: DropSpot,
): number {
  return placeLayersInRow(ed, sizesOf(drawings, images), spot, (origin) =>
    createFileRowMessage(drawings, images, origin),
  )
}

/** Returns the total size of a row in which drawings and images are placed side by side. */
export const fileRowSize = (drawings: readonly EngineMessage[], images: readonly ImportedImage[]): Point =>
  arrangeInRow(sizesOf(drawings, images)).size

const sizesOf = (drawings: readonly EngineMessage[], images: readonly ImportedImage[]) => [
  ...drawings.map(({ nodeChanges }) => nodeChanges[0].size ?? { x: 0, y: 0 }),
  ...images.map(layerSizeForImage),
]

/** Returns a single message that creates drawings and images side by side, starting at a point of the page. */
export function createFileRowMessage(
  drawings: readonly EngineMessage[],
  images: readonly ImportedImage[],
  { x, y }: Point,
): EngineMessage {
  const { corners } = arrangeInRow(sizesOf(drawings, images))
  const place = (i: number) => ({ x: x + (corners[i]?.x ?? 0), y })
  return joinMessages([
    ...drawings.map((drawing, i) => moveDrawingTo(drawing, place(i))),
    createImageRowMessage(images, place(drawings.length)),
  ])
}

/** Returns a drawing whose top left corner is moved to a point of the page, rounded to whole pixels. */
export function moveDrawingTo(drawing: EngineMessage, { x, y }: Point): EngineMessage {
  const [top, ...inner] = drawing.nodeChanges
  const transform = translation(Math.round(x), Math.round(y))
  return { ...drawing, nodeChanges: [{ ...top, transform }, ...inner] }
}

/**
 * Combines several messages into a single message that can be pasted. Temporary ids and blob indexes start from the
 * same number in each message, so they are renumbered.
 */
export function joinMessages(messages: readonly EngineMessage[]): EngineMessage {
  const nodeChanges: EngineNodeChange[] = []
  let blobs: string[] = []
  for (const message of messages) {
    const ids = new Map(
      message.nodeChanges.map(({ guid }, i) => [guid, `4294967294:${nodeChanges.length + i + 1}`]),
    )
    for (const { guid, parentIndex, vectorData, ...node } of message.nodeChanges)
      nodeChanges.push({
        ...node,
        guid: ids.get(guid) as string,
        parentIndex: {
          guid: ids.get(parentIndex?.guid ?? '') ?? '0:1',
          position: parentIndex?.position ?? '!',
        },
        ...(vectorData && {
          vectorData: {
            ...vectorData,
            vectorNetworkBlob: blobs.length + (vectorData.vectorNetworkBlob ?? 0),
          },
        }),
      })
    blobs = blobs.concat(message.blobs ?? [])
  }
  return { type: 'NODE_CHANGES', sessionID: 0, nodeChanges, blobs }
}

/** How long adding files may take before a message about it appears, in ms. */
const ADDING_MESSAGE_DELAY_MS = 100

/**
 * Shows a message while files are being added. Large photos take seconds, and without a message users would drop them
 * again.
 */
export async function withAddingFilesToast<T>(
  files: readonly File[],
  addFiles: () => Promise<T>,
): Promise<T> {
  const toast = showToast({
    message: tp(files.length, 'Adding {n} file…', 'Adding {n} files…'),
    spinner: true,
    duration: 0,
    delay: ADDING_MESSAGE_DELAY_MS,
  })
  try {
    return await addFiles()
  } finally {
    dismissToast(toast)
  }
}
