import { convertColorProfile } from '../../../../../shared/export/images.ts'
import { exportWhenReady } from '../../../../../shared/export/render-export.ts'
import type { Setting } from '../../../../../shared/export/settings.ts'
import { bytesToBase64 } from '../../../../../shared/schema/index.ts'
import { encodePng } from '../../../agents/png.ts'
import type { EditorController } from '../../../controller/controller.ts'
import type { LayerInfo } from './layers.ts'

/** The maximum length of an image's longer side in px. */
const MAX_SIDE_PX = 1024

export interface LayerImage {
  name: string
  /** The image as a PNG file in base64. */
  data: string
}

/** Draws layers as images for a model. Layers that can't be drawn are left out. */
export async function renderLayerImages(
  { engine }: Pick<EditorController, 'engine'>,
  layers: readonly LayerInfo[],
): Promise<LayerImage[]> {
  const pictures: LayerImage[] = []
  for (const { id, name, width, height } of layers) {
    const value = Math.min(1, MAX_SIDE_PX / Math.max(1, width, height))
    const settings = { imageType: 'PNG', constraint: { type: 'CONTENT_SCALE', value } } as Setting
    try {
      const drawn = await exportWhenReady(engine, [id], settings)
      if (drawn.status !== 'ok' || !('pixels' in drawn)) continue
      const { pixels, width: w, height: h } = drawn.pixels
      const png = await encodePng(w, h, convertColorProfile(pixels, engine.colorProfile, 'SRGB'))
      pictures.push({ name: `${name || 'Layer'}.png`, data: bytesToBase64(png) })
    } catch (error) {
      console.warn('ai: a layer wasn’t drawn', error)
    }
  }
  return pictures
}
