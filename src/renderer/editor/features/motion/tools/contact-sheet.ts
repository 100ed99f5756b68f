import type { EnginePixels } from '../../../../../../engine/index.ts'

/** Space around each frame on the sheet, in px. */
const PAD = 8
/** Height of the label above each frame, in px. */
const LABEL_HEIGHT = 16
const BACKGROUND = [228, 228, 228, 255]
const INK = [24, 24, 24, 255]
/** Size in px of the squares that the labels' characters consist of. */
const DOT_SIZE = 2

/** A bitmap font for the labels. Each character consists of five rows with three squares each. */
const GLYPHS: Readonly<Record<string, string>> = {
  '0': '111101101101111',
  '1': '010110010010111',
  '2': '111001111100111',
  '3': '111001111001111',
  '4': '101101111001001',
  '5': '111100111001111',
  '6': '111100111101111',
  '7': '111001001001001',
  '8': '111101111101111',
  '9': '111101111001111',
  '.': '000000000000010',
  s: '011100010001110',
}

const timeLabel = (seconds: number): string => `${Math.round(seconds * 1000) / 1000}s`

export interface SheetLayout {
  columns: number
  rows: number
  /** Scale of the frames. If it's 0 or less, the sheet doesn't have enough space for them. */
  scale: number
}

export function sheetLayout(
  frameCount: number,
  { width, height }: { width: number; height: number },
  maxSize: number,
  requestedColumns?: number,
): SheetLayout {
  const square = Math.max(1, Math.round(Math.sqrt((frameCount * height) / width)))
  const columns = Math.min(frameCount, Math.max(1, Math.round(requestedColumns ?? square)))
  const rows = Math.ceil(frameCount / columns)
  const across = (maxSize - PAD * (columns + 1)) / (columns * width)
  const down = (maxSize - PAD * (rows + 1) - LABEL_HEIGHT * rows) / (rows * height)
  return { columns, rows, scale: Math.min(across, down, 2) }
}

function drawText(sheet: EnginePixels, x: number, y: number, text: string) {
  const { pixels, width, height } = sheet
  const dot = (left: number, top: number) => {
    for (let row = top; row < top + DOT_SIZE; row++)
      for (let column = left; column < left + DOT_SIZE; column++)
        if (column < width && row < height) pixels.set(INK, (row * width + column) * 4)
  }
  for (const [i, letter] of [...text].entries())
    for (const [at, ink] of [...(GLYPHS[letter] ?? '')].entries())
      if (ink === '1') dot(x + (i * 4 + (at % 3)) * DOT_SIZE, y + Math.floor(at / 3) * DOT_SIZE)
}

/** Copies a frame to a position on the sheet. Transparent areas become white. */
function compositeOntoWhite(
  sheet: EnginePixels,
  { pixels, width, height }: EnginePixels,
  x: number,
  y: number,
) {
  for (let row = 0; row < height; row++)
    for (let column = 0; column < width; column++) {
      const from = (row * width + column) * 4
      const to = ((y + row) * sheet.width + x + column) * 4
      const alpha = pixels[from + 3]! / 255
      for (let channel = 0; channel < 3; channel++)
        sheet.pixels[to + channel] = Math.round(pixels[from + channel]! * alpha + 255 * (1 - alpha))
      sheet.pixels[to + 3] = 255
    }
}

const blankImage = (width: number, height: number): EnginePixels => ({
  pixels: new Uint8ClampedArray(width * height * 4),
  width,
  height,
})

export function withWhiteBackground(frame: EnginePixels): EnginePixels {
  const picture = blankImage(frame.width, frame.height)
  compositeOntoWhite(picture, frame, 0, 0)
  return picture
}

/**
 * Draws frames of an animation side by side into one image, each below a label with its time. Agents, who can't watch
 * the animation, judge its motion from this image.
 */
export function drawContactSheet(
  frames: readonly EnginePixels[],
  timesInSeconds: readonly number[],
  { columns, rows }: SheetLayout,
): EnginePixels {
  const width = Math.max(...frames.map((frame) => frame.width))
  const height = Math.max(...frames.map((frame) => frame.height))
  const sheet = blankImage(PAD + columns * (width + PAD), PAD + rows * (height + LABEL_HEIGHT + PAD))
  for (let at = 0; at < sheet.pixels.length; at += 4) sheet.pixels.set(BACKGROUND, at)
  for (const [i, frame] of frames.entries()) {
    const x = PAD + (i % columns) * (width + PAD)
    const y = PAD + Math.floor(i / columns) * (height + LABEL_HEIGHT + PAD)
    drawText(sheet, x + 1, y + 3, timeLabel(timesInSeconds[i]!))
    compositeOntoWhite(sheet, frame, x, y + LABEL_HEIGHT)
  }
  return sheet
}
