/** A computed colour as "#rrggbb", with the alpha when there is one; any other text comes back as it is. */
export function toHex(color: string): string {
  const number = String.raw`(\d+(?:\.\d+)?)`
  const form = new RegExp(`^rgba?\\(${number}, ${number}, ${number}(?:, ${number})?\\)$`)
  const [, r, g, b, a = '1'] = form.exec(color) ?? []
  if (r === undefined || g === undefined || b === undefined) return color
  const pair = (value: number) => Math.round(value).toString(16).padStart(2, '0')
  const alpha = pair(Number(a) * 255)
  return `#${pair(Number(r))}${pair(Number(g))}${pair(Number(b))}${alpha === 'ff' ? '' : alpha}`
}
