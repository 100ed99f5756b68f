import type { CanvasKit, Image } from 'canvaskit-wasm'
import type { EncodedImage, ImageRequest } from './image-request.ts'
import { readTiff } from './tiff.ts'

/** Maximum number of pixels. A small file can claim to contain a huge image, which would take gigabytes of memory. */
const MAX_PIXELS = 200_000_000

export function resizeAndEncodeImage(kit: CanvasKit, imageRequest: ImageRequest): EncodedImage | null {
  const image = decodeImage(kit, imageRequest.bytes)
  if (!image) return null
  try {
    const [full, high] = [image.width(), image.height()]
    if (full * high > MAX_PIXELS) return null
    const cut = imageRequest.cut ?? { x: 0, y: 0, width: full, height: high }
    const wanted = (imageRequest.side ?? 0) / Math.max(cut.width, cut.height)
    const scale = imageRequest.side === undefined || (wanted > 1 && !imageRequest.enlarge) ? 1 : wanted
    const size = (length: number) => Math.max(1, Math.round(length * scale))
    return drawAndEncode(kit, image, cut, { width: size(cut.width), height: size(cut.height) }, imageRequest)
  } finally {
    image.delete()
  }
}

function decodeImage(kit: CanvasKit, bytes: Uint8Array): Image | null {
  const tiff = readTiff(bytes)
  if (!tiff) return kit.MakeImageFromEncoded(bytes)
  const { width, height, pixels } = tiff
  const colorSpace = kit.ColorSpace.SRGB
  const info = {
    width,
    height,
    colorType: kit.ColorType.RGBA_8888,
    alphaType: kit.AlphaType.Unpremul,
    colorSpace,
  }
  return kit.MakeImage(info, pixels, width * 4)
}

function drawAndEncode(
  kit: CanvasKit,
  image: Image,
  cropRect: NonNullable<ImageRequest['cut']>,
  { width, height }: { width: number; height: number },
  { format = 'png', quality = 90 }: ImageRequest,
): EncodedImage | null {
  const surface = kit.MakeSurface(width, height)
  if (!surface) return null
  const mipmaps = image.makeCopyWithDefaultMipmaps()
  try {
    const from = kit.XYWHRect(cropRect.x, cropRect.y, cropRect.width, cropRect.height)
    const to = kit.XYWHRect(0, 0, width, height)
    const { FilterMode, MipmapMode } = kit
    surface.getCanvas().drawImageRectOptions(mipmaps, from, to, FilterMode.Linear, MipmapMode.Linear)
    const drawn = surface.makeImageSnapshot()
    const kind = { png: kit.ImageFormat.PNG, jpeg: kit.ImageFormat.JPEG, webp: kit.ImageFormat.WEBP }[format]
    const bytes = drawn.encodeToBytes(kind, quality)
    drawn.delete()
    return bytes && { bytes, width, height }
  } finally {
    mipmaps.delete()
    // Unlike `delete`, `dispose` also frees the memory of the surface's pixels.
    surface.dispose()
  }
}
