const SIDE = 256

/** The middle square of a picture, small enough for a profile. */
export async function squarePhoto(file: Blob): Promise<string> {
  const image = await createImageBitmap(file)
  const side = Math.min(image.width, image.height)
  const canvas = document.createElement('canvas')
  canvas.width = SIDE
  canvas.height = SIDE
  const context = canvas.getContext('2d')!
  // JPEG knows no transparency and would show black
  context.fillStyle = '#fff'
  context.fillRect(0, 0, SIDE, SIDE)
  context.imageSmoothingQuality = 'high'
  const [x, y] = [(image.width - side) / 2, (image.height - side) / 2]
  context.drawImage(image, x, y, side, side, 0, 0, SIDE, SIDE)
  image.close()
  return canvas.toDataURL('image/jpeg', 0.85)
}
