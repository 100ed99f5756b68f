import { decompress } from '../../../shared/decompress.ts'
import { timing } from '../../../shared/design/tokens.ts'
import { type Point, translation } from '../../../shared/geometry/matrix.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import type { EngineMessage, EngineNodeChange } from '../../../shared/schema/index.ts'
import { LIMITS } from '../../../shared/svg/budget.ts'
import type { Skipped } from '../../../shared/svg/importer.ts'
import type { SvgImport } from '../../../shared/svg/message.ts'
import { isSvgFile } from '../../../shared/svg/sniff.ts'
import { dismissToast, showToast } from '../../design/index.ts'
import { type ImportedImage, imageLayerName, layerSizeOf } from '../images/import.ts'
import type { ImportResult } from '../images/service.ts'
import type { EditorController } from './controller.ts'
import { imageRectangles, placeRow, type Spot, sideBySide } from './placing.ts'

/** SVG drawings on their way into a design, pasted or dropped. */

const NOTHING: SvgImport = { message: null, skipped: { text: 0, images: 0 }, layers: 0 }

export async function readDrawing(ed: EditorController, markup: string, frame = false): Promise<SvgImport> {
  const { svgToMessage } = await import('../../../shared/svg/message.ts')
  if (ed.engine.destroyed) return NOTHING
  return svgToMessage(markup, undefined, { frame, asShown: true, colorProfile: ed.engine.colorProfile })
}

/** What several drawings came in without. */
export const allSkipped = (each: readonly (Skipped | undefined)[]): Skipped => ({
  text: each.reduce((sum, one) => sum + (one?.text ?? 0), 0),
  images: each.reduce((sum, one) => sum + (one?.images ?? 0), 0),
  ...(each.some((one) => one?.looks) && { looks: true }),
})

/** What a drawing came in without, in words; null when it is all there. */
export function leftOut({ text, images, looks }: Skipped): string | null {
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

export function tellLeftOut(skipped: Skipped): void {
  const message = leftOut(skipped)
  if (message) showToast({ message })
}

/** Why a drawing gave no layers. */
export function tellRefused({ tooLarge, skipped }: SvgImport, fileName?: string): void {
  const reason = tooLarge
    ? t('This SVG is too large or too complex to bring in.')
    : (leftOut(skipped) ?? t('This SVG has no shapes to bring in.'))
  tellWhy(fileName ? `${fileName}: ${reason}` : reason)
}

/** Nothing is lost, so it needn't stand in the way of later messages until somebody closes it. */
const tellWhy = (message: string) => showToast({ kind: 'error', message, duration: timing.toastLong })

/** Pictures and videos that didn't come in with others: one by its reason, several by their number. */
export function tellUnread([first, ...more]: ImportResult['failed']): void {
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

/** The SVG files among some, each a frame that bears its name. Says what didn't come along. */
export async function readDrawingFiles(
  ed: EditorController,
  files: readonly File[],
): Promise<EngineMessage[]> {
  const drawings: EngineMessage[] = []
  const skipped: Skipped[] = []
  for (const file of files.filter(isSvgFile)) {
    const read = await readDrawingFile(ed, file)
    if (ed.engine.destroyed) return []
    if (!read?.message) {
      if (read) tellRefused(read, file.name)
      else tellWhy(`${file.name}: ${t("Couldn't read that file")}`)
      continue
    }
    read.message.nodeChanges[0].name = imageLayerName(file.name)
    drawings.push(read.message)
    skipped.push(read.skipped)
  }
  tellLeftOut(allSkipped(skipped))
  return drawings
}

async function readDrawingFile(ed: EditorController, file: File): Promise<SvgImport | null> {
  if (file.size > LIMITS.bytes) return { ...NOTHING, tooLarge: true }
  try {
    const bytes = await file.arrayBuffer()
    const [first, second] = new Uint8Array(bytes, 0, Math.min(2, bytes.byteLength))
    const isPacked = first === 0x1f && second === 0x8b
    const plain = isPacked ? await decompress(new Uint8Array(bytes), 'gzip', LIMITS.bytes) : bytes
    return plain ? readDrawing(ed, textOf(plain), true) : { ...NOTHING, tooLarge: true }
  } catch {
    return null
  }
}

/** In the encoding that the file's first characters tell: some programs write UTF-16. */
function textOf(bytes: ArrayBuffer): string {
  const head = String.fromCharCode(...new Uint8Array(bytes, 0, Math.min(100, bytes.byteLength)))
  const marked = head.startsWith('\xff\xfe') ? 'utf-16le' : head.startsWith('\xfe\xff') ? 'utf-16be' : null
  const named = /^<\?xml[^>]*encoding=["']([\w-]+)/.exec(head)?.[1]
  try {
    return new TextDecoder(marked ?? named).decode(bytes)
  } catch {
    return new TextDecoder().decode(bytes)
  }
}

/** Drawings and pictures side by side in one step, from a spot that was pointed at or in the middle of the view. */
export function placeFiles(
  ed: EditorController,
  drawings: readonly EngineMessage[],
  images: readonly ImportedImage[],
  spot?: Spot,
): number {
  return placeRow(ed, sizesOf(drawings, images), spot, (origin) => filesInRow(drawings, images, origin))
}

/** The room that they take side by side. */
export const rowSize = (drawings: readonly EngineMessage[], images: readonly ImportedImage[]): Point =>
  sideBySide(sizesOf(drawings, images)).size

const sizesOf = (drawings: readonly EngineMessage[], images: readonly ImportedImage[]) => [
  ...drawings.map(({ nodeChanges }) => nodeChanges[0].size ?? { x: 0, y: 0 }),
  ...images.map(layerSizeOf),
]

/** One message with drawings and pictures side by side from a point of the page. */
export function filesInRow(
  drawings: readonly EngineMessage[],
  images: readonly ImportedImage[],
  { x, y }: Point,
): EngineMessage {
  const { corners } = sideBySide(sizesOf(drawings, images))
  const place = (i: number) => ({ x: x + (corners[i]?.x ?? 0), y })
  return joined([
    ...drawings.map((drawing, i) => drawingAt(drawing, place(i))),
    imageRectangles(images, place(drawings.length)),
  ])
}

/** The drawing with its top layer's corner on the whole pixel nearest to a point. */
export function drawingAt(drawing: EngineMessage, { x, y }: Point): EngineMessage {
  const [top, ...inner] = drawing.nodeChanges
  const transform = translation(Math.round(x), Math.round(y))
  return { ...drawing, nodeChanges: [{ ...top, transform }, ...inner] }
}

/** One paste out of several, which all count their temporary ids and their blobs from the start. */
export function joined(messages: readonly EngineMessage[]): EngineMessage {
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

/** What takes less is seen at once by itself. */
const SIGN_MS = 100

/** Large photos take seconds, and nobody should drop them again. */
export async function whileAdding<T>(files: readonly File[], work: () => Promise<T>): Promise<T> {
  const toast = showToast({
    message: tp(files.length, 'Adding {n} file…', 'Adding {n} files…'),
    spinner: true,
    duration: 0,
    delay: SIGN_MS,
  })
  try {
    return await work()
  } finally {
    dismissToast(toast)
  }
}
