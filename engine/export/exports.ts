import { isText } from '../../src/shared/document/layer-kinds.ts'
import { type ExportImageFormat, isImageFormat } from '../../src/shared/export/image-formats.ts'
import type { PendingAssets } from '../../src/shared/export/settings.ts'
import type { ExportSettings } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { pageOf } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { Trait } from '../doc/traits.ts'
import {
  E_INVALID,
  E_MEMORY,
  E_UNSUPPORTED,
  type ExportPage,
  type ExportResult,
  type ImageCalls,
  type MissingContent,
  type UncompressedImage,
} from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { usesDisplayP3 } from '../look/blend.ts'
import { isBackdropEffect } from '../look/effects.ts'
import { giveUpOnImages, isExportedFromSmallCopy, requestImagesForExport } from '../look/image-requests.ts'
import { decodedImageOf, storeWaitingLargeImages } from '../look/images.ts'
import { setKit } from '../look/kit.ts'
import { imageScaling } from '../look/paints.ts'
import { isTextStarted, layerTextOf, texts } from '../text/texts.ts'
import { exportImageOf, releaseExportImages } from './images.ts'
import { createPdf, type DrawPdfImage, PdfFile } from './pdf.ts'
import {
  drawPixels,
  drawPlacedLayers,
  fillBackground,
  type ImageRows,
  imagePaintSettingsWithCulling,
  imageSizeOf,
  makeEdgesOpaque,
  pictureLook,
} from './pixels.ts'
import { createSvg, svgSizeOf } from './svg.ts'
import {
  type ExportTarget,
  endsAtFrameEdge,
  exportTargetOf,
  imageHashesOf,
  layersVisibleInExport,
  visibleLayersIn,
  visiblePaintsIn,
} from './target.ts'
import { pageBackgroundOf, paintPageContent } from './thumbnails.ts'

type Settings = Partial<ExportSettings>
const GLASS_REACH = 128
const CONSTRAINTS = new Set<string>(['CONTENT_SCALE', 'CONTENT_WIDTH', 'CONTENT_HEIGHT'])

const layersToExport = (instance: EngineInstance, refs: readonly string[]): Layer[] =>
  refs.length === 0
    ? (instance.page?.children.filter((l) => l.get('visible')) ?? [])
    : refs.map((ref) => instance.doc.layer(ref)).filter((l): l is Layer => l !== null)

/**
 * Updates the layout of the layers to export. A large document is opened with its stored sizes, which may be outdated.
 */
function updateLayout(instance: EngineInstance, layerIds: readonly string[]): void {
  for (const ref of layerIds) {
    const layer = instance.doc.layer(ref)
    if (layer) instance.completeLayoutAround(layer)
  }
  instance.updateDerivedState()
}

const tooLargeError = () => ({
  status: 'error' as const,
  code: E_MEMORY,
  message: 'The export is too large. Choose a smaller scale.',
})

/**
 * Whether a font of a text is still loading: the chosen font, or a fallback font for characters that the chosen one
 * lacks. Fonts that can't be loaded at all don't count, because the text is then drawn in another one.
 */
export function isFontLoading(layer: Layer): boolean {
  if (!isText(layer.get('type')) || !isTextStarted()) return false
  const { fonts } = texts()
  const text = layerTextOf(layer)
  const { spec } = text
  const isLoading = text.lacksFont
    ? spec.runs.some(
        ({ style }) => fonts.state(spec.styles[style].family, spec.styles[style].style) === 'LOADING',
      )
    : text.shapedText.awaitsFallback
  return isLoading || text.layout.awaitsFallback
}

/**
 * Requests missing images for the layers to draw. Returns how many images and texts are still waiting for their files,
 * or null if everything is loaded.
 */
export function requestPendingAssets(
  instance: EngineInstance,
  layers: readonly Layer[],
  scale: number,
  paints: ReturnType<typeof visiblePaintsIn> = visiblePaintsIn(layers),
): PendingAssets | null {
  const { coming, decoding } = requestImagesForExport(instance, paints, scale)
  const texts = [...visibleLayersIn(layers)].filter(isFontLoading).length
  return coming + texts > 0 ? { coming: coming + texts, decoding } : null
}

/**
 * Returns what an export still has to wait for. Null if everything is loaded, or if `allowPending` lets the export
 * continue without it.
 */
function resourcesToWaitFor(
  instance: EngineInstance,
  layers: readonly Layer[],
  scale: number,
  allowPending = false,
  paints = visiblePaintsIn(layers),
): PendingAssets | null {
  if (!allowPending) return requestPendingAssets(instance, layers, scale, paints)
  giveUpOnImages(instance, paints)
  return null
}

function prepareExport(instance: EngineInstance, layerIds: readonly string[]): void {
  storeWaitingLargeImages()
  if (layerIds.length === 0 && instance.page) instance.layOutPage(instance.page)
  updateLayout(instance, layerIds)
  setKit(instance.kit)
}

/** The message is empty because the page itself shows a text if there is nothing to export. */
const nothingToExport = () => ({ status: 'error' as const, code: E_INVALID, message: '' })

/**
 * Exports layers in a still format. Returns pixels for raster formats such as PNG, and a finished file for SVG and PDF.
 */
export function exportNodes(
  instance: EngineInstance,
  layerIds: readonly string[],
  settings: Settings,
  options: NonNullable<Parameters<ImageCalls['exportNodes']>[2]> = {},
): ExportResult {
  const format = settings.imageType ?? 'PNG'
  if (!isImageFormat(format)) {
    return { status: 'error', code: E_UNSUPPORTED, message: `${format} is an animated format` }
  }
  const { type = 'CONTENT_SCALE' } = settings.constraint ?? {}
  if (!CONSTRAINTS.has(type)) return { status: 'error', code: E_INVALID, message: `no constraint ${type}` }
  prepareExport(instance, layerIds)
  const target = exportTargetOf(instance, layerIds, settings)
  if (!target) return nothingToExport()
  const drawn = layersVisibleInExport(target, settings)
  const awaited = resourcesToWaitFor(instance, drawn, target.scale, options.allowPending)
  if (awaited) return { status: 'busy', ...awaited }
  const [from, to] = options.rows ?? []
  const piece =
    from !== undefined && to !== undefined
      ? { from, to, reach: maxBackdropReach(drawn) * target.scale }
      : undefined
  const { shadowless, spare } = options
  const made = createExportFile(
    instance,
    layerIds,
    target,
    { ...settings, imageType: format },
    { piece, shadowless, spare },
  )
  const lacking = made.status === 'ok' && countMissingResources(instance, drawn)
  return lacking ? { ...made, lacking } : made
}

/** A PDF export that is in progress, with the images and texts that couldn't be drawn properly so far. */
interface PdfInProgress {
  file: PdfFile
  /** The image paints on all pages. */
  paints: ReturnType<typeof visiblePaintsIn>
  /** Images of the last written page that still have to be drawn. */
  undrawn: DrawPdfImage[]
  /** Hashes of the images that were missing on the pages so far. */
  images: Set<string>
  texts: number
}
const pdfsInProgress = new WeakMap<EngineInstance, PdfInProgress>()

/**
 * Continues a PDF export: writes the next page, or draws images of the page before. Returns the finished file after the
 * last page.
 */
export function continuePdfExport(
  instance: EngineInstance,
  layerIds: readonly string[],
  pageIndex: number,
  settings: Settings,
  { allowPending, sliceMs = Number.POSITIVE_INFINITY, spare }: Parameters<ImageCalls['exportPage']>[3] = {},
): ExportPage {
  prepareExport(instance, layerIds)
  const isWritten = !!pdfsInProgress.get(instance)?.undrawn.length
  let wanted: Layer[] = []
  if (pageIndex === 0 && !isWritten) {
    const file = new PdfFile(instance, pdfPagesOf(instance, layerIds, settings), settings)
    wanted = file.targets.flatMap((each) => layersVisibleInExport(each, settings))
    const paints = [...visiblePaintsIn(wanted)].filter(([, { image }]) => image)
    pdfsInProgress.set(instance, { file, undrawn: [], paints, images: new Set(), texts: 0 })
  }
  const pdf = pdfsInProgress.get(instance)
  if (!pdf?.file.targets.length) return nothingToExport()
  const { file, images, texts } = pdf
  const target = file.targets[pageIndex]
  if (!target) {
    const lacking = images.size + texts > 0 && { lacking: { images: images.size, texts } }
    return { status: 'ok', bytes: file.end(), ...lacking }
  }
  // The first page waits for the images and fonts of all pages, so that later pages needn't wait again. A font that
  // isn't loaded by then is replaced, and loaded images are kept until the last page.
  const awaited = resourcesToWaitFor(instance, wanted, target.scale, allowPending, pdf.paints)
  if (awaited) return { status: 'busy', ...awaited }
  const pictures: UncompressedImage[] = []
  if (isWritten) {
    const end = performance.now() + sliceMs
    do pictures.push(pdf.undrawn.shift()!(spare))
    while (pdf.undrawn.length > 0 && performance.now() < end)
  } else {
    pdf.undrawn = file.writePage(pageIndex)
    const missing = missingResourcesIn(instance, layersVisibleInExport(target, settings))
    for (const hash of missing.images) images.add(hash)
    pdf.texts += missing.texts.length
  }
  const next = pdf.undrawn.length > 0 ? pageIndex : pageIndex + 1
  return { status: 'ok', pages: file.targets.length, next, pictures }
}

/** Releases everything that the engine kept for an export, when the export has ended. */
export function clearExportImages(instance: EngineInstance): void {
  releaseExportImages(instance)
  pdfsInProgress.delete(instance)
}

/**
 * Returns the largest distance from which the layers' background blurs and glass effects show content. If an image is
 * painted in pieces, each piece needs this margin.
 */
function maxBackdropReach(layers: readonly Layer[]): number {
  let reach = 0
  for (const layer of visibleLayersIn(layers))
    for (const effect of layer.get('effects')) {
      if (!isBackdropEffect(effect)) continue
      const { type, radius = 0, startRadius = 0 } = effect
      reach = Math.max(reach, 1.5 * Math.max(radius, startRadius), type === 'GLASS' ? GLASS_REACH : 0)
    }
  return reach
}

/**
 * Returns the images and texts that are drawn incompletely, because an image or font wasn't loaded in time or can't be
 * read.
 */
const missingResourcesIn = (instance: EngineInstance, drawn: readonly Layer[]) => ({
  images: imageHashesOf(drawn).filter(
    (hash) =>
      (!decodedImageOf(hash)?.held || isExportedFromSmallCopy(instance, hash)) &&
      !exportImageOf(instance, hash),
  ),
  texts: [...visibleLayersIn(drawn)].filter(isFontLoading),
})

export function countMissingResources(
  instance: EngineInstance,
  layers: readonly Layer[],
): MissingContent | null {
  const { images, texts } = missingResourcesIn(instance, layers)
  return images.length || texts.length ? { images: images.length, texts: texts.length } : null
}

/** Returns the pages of a PDF: one for each layer or, if `refs` is empty, one with the whole current page. */
const pdfPagesOf = (instance: EngineInstance, refs: readonly string[], settings: Settings): ExportTarget[] =>
  (refs.length ? refs.map((ref) => [ref]) : [[]])
    .map((own) => exportTargetOf(instance, own, settings))
    .filter((target) => target !== null)

function createExportFile(
  instance: EngineInstance,
  layerIds: readonly string[],
  target: ExportTarget,
  settings: Settings & { imageType: ExportImageFormat },
  { piece, shadowless, spare }: { piece?: ImageRows; shadowless?: boolean; spare?: ArrayBuffer[] },
): Exclude<ExportResult, { status: 'busy' }> {
  const format = settings.imageType
  if (format === 'SVG') return { status: 'ok', format, bytes: createSvg(instance, target, settings) }
  if (format === 'PDF') {
    return {
      status: 'ok',
      format,
      bytes: createPdf(instance, pdfPagesOf(instance, layerIds, settings), settings),
    }
  }
  const size = imageSizeOf(target.box, target.scale)
  if (!size) return tooLargeError()
  const { layer } = target.layers[0]
  const page = target.page ?? pageOf(layer)
  const alone = settings.contentsOnly !== false && !target.page
  const white = { r: 1, g: 1, b: 1, a: 1 }
  const ground = alone || !page ? null : pageBackgroundOf(page)
  // The box is extended to whole pixels. Otherwise its content would be squeezed or stretched by a part of a pixel.
  const box = { ...target.box, width: size.width / target.scale, height: size.height / target.scale }
  imageScaling.cubic = settings.useBicubicSampler !== false
  const pixels = drawPixels(
    box,
    size.width,
    size.height,
    format === 'JPEG' ? white : ground,
    usesDisplayP3(layer.node),
    (canvas) => {
      const look = piece
        ? imagePaintSettingsWithCulling(instance, target.scale)
        : pictureLook(instance, target.scale)
      const layers = shadowless ? target.layers.map((each) => each.layer) : undefined
      if (alone || !page) return drawPlacedLayers(canvas, { ...look, shadowless: layers }, target.layers)
      if (format === 'JPEG' && ground && ground.a > 0) {
        fillBackground(canvas, ground, usesDisplayP3(layer.node))
      }
      paintPageContent(canvas, instance, page, target.scale)
    },
    { piece, spare },
  )
  imageScaling.cubic = false
  if (!pixels) return tooLargeError()
  if (alone && endsAtFrameEdge(target)) {
    const across = target.box.width * target.scale - (size.width - 1)
    const down = target.box.height * target.scale - (size.height - 1)
    const endsHere = !piece || piece.to >= size.height
    makeEdgesOpaque(pixels, [across, endsHere ? down : 1], format === 'JPEG')
  }
  return { status: 'ok', format, pixels }
}

/** Returns the size of an export in pixels and the hashes of the images that it needs, without drawing anything. */
export function getExportSizesAndImages(
  instance: EngineInstance,
  layerIds: readonly string[],
  settings: Settings,
) {
  updateLayout(instance, layerIds)
  setKit(instance.kit)
  const perLayer = settings.imageType === 'PDF' && layerIds.length > 1
  const groups = perLayer ? layerIds.map((ref) => [ref]) : [layerIds]
  const targets = groups.flatMap((group) => {
    const target = exportTargetOf(instance, group, settings)
    if (!target) return []
    if (settings.imageType === 'SVG') return svgSizeOf(target)
    return {
      width: Math.max(1, Math.round(target.box.width * target.scale)),
      height: Math.max(1, Math.round(target.box.height * target.scale)),
    }
  })
  return targets.length ? { targets, images: imageHashesOf(layersToExport(instance, layerIds)) } : null
}

/** Returns the layers of a page that have export settings, in painting order. */
export function listLayersWithExportSettings(
  instance: EngineInstance,
  pageId?: string,
): Record<string, unknown>[] {
  instance.updateDerivedState()
  const root = pageId ? instance.doc.node(pageId) : instance.page
  const { holding, inside } = findNodesContainingExportSettings(instance.doc)
  const list: Record<string, unknown>[] = []
  const walk = (layers: readonly Layer[]) => {
    for (const layer of layers) {
      if (!inside && !holding.has(layer.node)) continue
      const exportSettings = layer.get('exportSettings')
      if (exportSettings?.length) list.push({ guid: layer.id, name: layer.get('name'), exportSettings })
      if (inside || layer.node.type !== 'INSTANCE') walk(layer.children)
    }
  }
  if (root) walk(root.children)
  return list
}

/**
 * Finds the layers with export settings. `holding` has these layers and their ancestors, so that a search can skip all
 * others. `inside` says whether layers in instances may have export settings, too.
 */
function findNodesContainingExportSettings(doc: Doc) {
  const holding = new Set<DocNode>()
  let inside = false
  for (const node of doc.nodesWithTraits(Trait.EXPORTED)) {
    const { exportSettings, symbolData } = node.rec
    const given = symbolData?.symbolOverrides?.some((change) => change.exportSettings?.length)
    if (!given && !exportSettings?.length) continue
    if (given) inside = true
    holding.add(node)
    for (let up = node.parent; up; up = up.parent) {
      if (up.type === 'SYMBOL') inside = true
      if (holding.has(up)) break
      holding.add(up)
    }
  }
  return { holding, inside }
}
