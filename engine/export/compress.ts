/*
 * Splits an RGBA image into colour and transparency, because a JPEG holds no alpha: the alpha
 * bytes are copied out, then set to 255 in place, and only then are the colours encoded.
 */
import { zlibSync } from 'fflate'
import type { CompressedImage, UncompressedImage } from '../engine.ts'
import { kit } from '../look/kit.ts'

/**
 * Compresses an image for a PDF: its colours as a JPEG, its transparency separately. Overwrites the alpha values in
 * `pixels`.
 */
export function compressImage({
  pixels,
  width,
  height,
  quality,
}: Omit<UncompressedImage, 'take'>): CompressedImage {
  const module = kit()
  const alpha = new Uint8Array(width * height)
  const opaque = new Uint8Array(pixels.buffer, pixels.byteOffset, pixels.length)
  let through = false
  for (let i = 0; i < alpha.length; i++) {
    alpha[i] = opaque[i * 4 + 3]
    if (alpha[i] < 255) through = true
    opaque[i * 4 + 3] = 255
  }
  const image = module.MakeImage(
    {
      width,
      height,
      alphaType: module.AlphaType.Opaque,
      colorType: module.ColorType.RGBA_8888,
      colorSpace: module.ColorSpace.SRGB,
    },
    opaque,
    width * 4,
  )
  // Quality is a fraction here and a percentage for the encoder: 0.8 becomes 80.
  const jpeg = image?.encodeToBytes(module.ImageFormat.JPEG, Math.round(quality * 100)) as
    | CompressedImage['jpeg']
    | undefined
  // Native memory isn't garbage-collected, so the image is freed before the throw too.
  image?.delete()
  if (!jpeg) throw new Error('No memory for a picture of the export')
  return { jpeg, alpha: through ? zlibSync(alpha) : null }
}
