import {
  fontFamily,
  type TextStyle,
  type TextStyleName,
  text as textStyles,
} from '../../shared/design/tokens.ts'

const widths = new Map<TextStyleName, Map<string, number>>()
let context: CanvasRenderingContext2D | null | undefined

function getMeasuringContext(): CanvasRenderingContext2D | null {
  if (context === undefined)
    context = typeof document === 'undefined' ? null : document.createElement('canvas').getContext('2d')
  return context
}

/**
 * Returns the width of a text in pixels, in one of the design system's text styles. Widths are cached until the fonts
 * change.
 */
export function textWidth(text: string, style: TextStyleName = 'body-medium-regular'): number {
  let known = widths.get(style)
  if (!known) {
    known = new Map()
    widths.set(style, known)
  }
  const found = known.get(text)
  if (found !== undefined) return found
  const width = measureStyledText(text, textStyles[style])
  known.set(text, width)
  return width
}

function measureStyledText(text: string, { size, weight, tracking, mono }: TextStyle): number {
  const spacing = Number.parseFloat(tracking) || 0
  const characters = Array.from(text).length
  const canvas = getMeasuringContext()
  if (!canvas) return characters * (0.6 * size + spacing)
  canvas.font = `${weight} ${size}px ${mono ? fontFamily.mono : fontFamily.sans}`
  if (!('letterSpacing' in canvas))
    return (canvas as CanvasRenderingContext2D).measureText(text).width + characters * spacing
  canvas.letterSpacing = `${spacing}px`
  return canvas.measureText(text).width
}

export const clearTextWidths = (): void => widths.clear()

/**
 * Calls `callback` whenever fonts have finished loading, because the widths of texts may have changed. Returns a
 * function that removes the listener.
 */
export function onFontsLoaded(callback: () => void): () => void {
  const fonts = typeof document === 'undefined' ? undefined : document.fonts
  if (!fonts?.addEventListener) return () => {}
  const loaded = () => {
    clearTextWidths()
    callback()
  }
  fonts.addEventListener('loadingdone', loaded)
  return () => fonts.removeEventListener('loadingdone', loaded)
}
