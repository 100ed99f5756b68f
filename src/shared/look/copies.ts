/** Smaller copies of pictures in memory: made where they are drawn from, or beside the page while a picture is decoded. */

export interface PictureCopy {
  width: number
  height: number
  /** Premultiplied */
  pixels: Uint8ClampedArray
}

interface Size {
  width: number
  height: number
}

/** No copy is made smaller than this. */
export const LEAST_COPY = 32

/** The longer side of the copy that has enough pixels to be drawn `side` long: the picture's own, halved and halved again. */
export function copySide(own: number, side: number): number {
  let size = own
  while (size / 2 >= Math.max(side, LEAST_COPY)) size = Math.ceil(size / 2)
  return size
}

/** A picture's size when its longer side has so many pixels. */
export function sizeAt({ width, height }: Size, side: number): Size {
  const longer = Math.max(width, height)
  const at = (own: number) => Math.max(1, Math.round((own * side) / longer))
  return { width: at(width), height: at(height) }
}

/** Null where the browser has no memory for it. */
export function copyPixels(source: CanvasImageSource, { width, height }: Size): PictureCopy | null {
  // The bitmap's values are the file's own and the browser takes them for sRGB: any other canvas converts them.
  const context = new OffscreenCanvas(width, height).getContext('2d', {
    colorSpace: 'srgb',
    willReadFrequently: true,
  })
  if (!context) return null
  context.imageSmoothingQuality = 'medium'
  context.drawImage(source, 0, 0, width, height)
  const { data: pixels } = context.getImageData(0, 0, width, height)
  premultiply(pixels)
  return { width, height, pixels }
}

/** Scaled with straight alpha, what lies beside a clear part would take on the black of it. */
function premultiply(data: Uint8ClampedArray): void {
  for (let i = 3; i < data.length; i += 4) {
    const alpha = data[i] as number
    if (alpha === 255) continue
    for (let c = i - 3; c < i; c++) data[c] = Math.round(((data[c] as number) * alpha) / 255)
  }
}
