/*
 * Connects exports and thumbnails to the engine through the shared hooks object. Installing copies
 * the calls into its table and wraps the font handler, so the earlier handler still runs before
 * thumbnails are reported.
 */
import type { Hooks } from '../hooks.ts'
import {
  clearExportImages,
  continuePdfExport,
  exportNodes,
  getExportSizesAndImages,
  listLayersWithExportSettings,
} from './exports.ts'
import { storeExportImage } from './images.ts'
import {
  drawPageThumbnail,
  getLayerThumbnail,
  regionPixels,
  reportThumbnailsWithoutFonts,
} from './thumbnails.ts'

export const exportCalls = {
  renderThumbnailPixels: (it, { page, maxSize, maxHeight }) =>
    drawPageThumbnail(it, page, maxSize, maxHeight),
  renderRegionPixels: regionPixels,
  renderNodeThumbnailPixels: (it, { node, maxSize }) => getLayerThumbnail(it, node, maxSize),
  exportNodes,
  exportPage: continuePdfExport,
  exportInfo: getExportSizesAndImages,
  exportList: listLayersWithExportSettings,
  exportImage: storeExportImage,
  clearExportImages,
} satisfies Hooks['calls']

/** Adds the calls for exports and thumbnails to the engine. */
export function installExports(hooks: Hooks): void {
  Object.assign(hooks.calls, exportCalls)
  // The earlier handler has to be read before it is replaced, or the new one would call itself
  // endlessly. Installing twice would report thumbnails twice.
  const { onFontsLoaded } = hooks
  hooks.onFontsLoaded = (instance) => {
    onFontsLoaded(instance)
    reportThumbnailsWithoutFonts(instance)
  }
}
