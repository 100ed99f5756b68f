/*
 * Gathers the thumbnail and export calls into one table, which installExports copies into the
 * hooks it is given. An entry already there under the same name is replaced.
 */
import type { Hooks } from '../hooks.ts'
import { clearExportImages, exportInfo, exportList, exportNodes, exportPage } from './exports.ts'
import { provideExportImage } from './images.ts'
import { layerThumbnail, pageThumbnail, regionPixels } from './thumbnails.ts'

export const outCalls = {
  // Callers pass one object of named values; here it is spread into the positions that the
  // function takes.
  renderThumbnailPixels: (it, { page, maxSize, maxHeight }) => pageThumbnail(it, page, maxSize, maxHeight),
  renderRegionPixels: regionPixels,
  renderNodeThumbnailPixels: (it, { node, maxSize }) => layerThumbnail(it, node, maxSize),
  exportNodes,
  exportPage,
  exportInfo,
  exportList,
  exportImage: provideExportImage,
  clearExportImages,
} satisfies Hooks['calls']

/** Adds the calls for exports and thumbnails to the engine. */
export function installExports(hooks: Hooks): void {
  Object.assign(hooks.calls, outCalls)
}
