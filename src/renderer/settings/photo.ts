const PHOTO_SIZE = 256

/** Crops a photo to its central square and scales it down for the user's profile. Returns a data URL. */
export async function cropProfilePhoto(file: Blob): Promise<string> {
  const image = await createImageBitmap(file)
  const side = Math.min(image.width, image.height)
  const canvas = document.createElement('canvas')
  canvas.width = PHOTO_SIZE
  canvas.height = PHOTO_SIZE
  const context = canvas.getContext('2d')!
  // JPEG has no transparency: without a white background, transparent areas would become black
  context.fillStyle = '#fff'
  context.fillRect(0, 0, PHOTO_SIZE, PHOTO_SIZE)
  context.imageSmoothingQuality = 'high'
  const [x, y] = [(image.width - side) / 2, (image.height - side) / 2]
  context.drawImage(image, x, y, side, side, 0, 0, PHOTO_SIZE, PHOTO_SIZE)
  image.close()
  return canvas.toDataURL('image/jpeg', 0.85)
}
