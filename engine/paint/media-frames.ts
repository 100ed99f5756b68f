import type { Image, Surface } from 'canvaskit-wasm'
import type { Layer } from '../layer.ts'
import { createImageInMemory } from '../look/image-copies.ts'

export type MediaElement = HTMLVideoElement | HTMLCanvasElement

export const mediaSize = (element: MediaElement): [width: number, height: number] =>
  'videoWidth' in element ? [element.videoWidth, element.videoHeight] : [element.width, element.height]

/** Current frames of playing videos and animations, shown in place of their poster images. One image per layer. */
export class MediaFrames {
  readonly #frames = new Map<Layer, { element: MediaElement; image: Image }>()

  get count(): number {
    return this.#frames.size
  }

  imageOf(layer: Layer): Image | undefined {
    return this.#frames.get(layer)?.image
  }

  /**
   * Copies the current frame of a video or animation. `gpuSurface` is the graphics card's surface, or null if the
   * processor paints.
   */
  updateFrame(layer: Layer, element: MediaElement, gpuSurface: Surface | null): boolean {
    const [width, height] = mediaSize(element)
    const old = this.imageOf(layer)
    if (gpuSurface && old?.width() === width && old.height() === height) {
      gpuSurface.updateTextureFromSource(old, element as HTMLVideoElement)
      this.#frames.set(layer, { element, image: old })
      return true
    }
    const image = gpuSurface
      ? gpuSurface.makeImageFromTextureSource(element as HTMLVideoElement)
      : createImageInMemory(element, width, height)
    if (!image) return false
    old?.delete()
    this.#frames.set(layer, { element, image })
    return true
  }

  /**
   * Releases the frames of one media element, or of all if none is given. Returns the layers that show their posters
   * again.
   */
  releaseFrames(element?: MediaElement): Layer[] {
    const layers: Layer[] = []
    for (const [layer, frame] of this.#frames) {
      if (element && frame.element !== element) continue
      frame.image.delete()
      this.#frames.delete(layer)
      layers.push(layer)
    }
    return layers
  }
}
