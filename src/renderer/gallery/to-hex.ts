/**
 * Converts a computed CSS colour such as "rgb(13, 153, 255)" to "#0d99ff". Transparent colours get two more digits for
 * alpha. Any other text is returned unchanged.
 */
export function cssColorToHex(color: string): string {
  const number = String.raw`(\d+(?:\.\d+)?)`
  const form = new RegExp(`^rgba?\\(${number}, ${number}, ${number}(?:, ${number})?\\)$`)
  const [, r, g, b, a = '1'] = form.exec(color) ?? []
  if (r === undefined || g === undefined || b === undefined) return color
  const pair = (value: number) => Math.round(value).toString(16).padStart(2, '0')
  const alpha = pair(Number(a) * 255)
  return `#${pair(Number(r))}${pair(Number(g))}${pair(Number(b))}${alpha === 'ff' ? '' : alpha}`
}
