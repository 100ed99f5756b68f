/*
 * Checks, with a fake engine, that a change reported during the very first drawing still makes
 * that thumbnail stale.
 */
import { expect, test } from 'vitest'
import type { Engine } from '../../../../engine/index.ts'
import { AssetThumbnails } from './thumbnails.ts'

test('marks the first thumbnail as outdated when a photo arrives that is missing in it', async () => {
  let changed = (_: { refs: string[] }) => {}
  const engine = {
    destroyed: false,
    on(type: string, listener: typeof changed) {
      if (type === 'NODES_CHANGED') changed = listener
      return () => {}
    },
    renderNodeThumbnailPixels() {
      // the photo's blurred preview is available at once, and changes how the photo's layer is drawn
      changed({ refs: ['1:2'] })
      return { width: 1, height: 1, pixels: new Uint8ClampedArray(4) }
    },
    // Layer 1:2 lies in 1:1, so the search upwards from the changed layer reaches the component
    // with the thumbnail.
    readNodes: (ids: string[]) =>
      ids.map((id) => ({ type: 'FRAME', ...(id === '1:2' && { parentIndex: { guid: '1:1' } }) })),
  }
  const thumbnails = new AssetThumbnails({ engine: engine as unknown as Engine })
  // Resolves only when the watcher is called, which happens later, when idle.
  await new Promise<void>((told) => {
    thumbnails.watch('1:1', told)
    thumbnails.renderNow('1:1', 64)
  })
  expect(thumbnails.getCached('1:1', 64)?.stale).toBe(true)
  thumbnails.dispose()
})
