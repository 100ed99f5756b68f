import type { Layer, Vector } from '../layer.ts'
import type { TextSpec } from './text-spec.ts'

/**
 * Returns an ID for the text from which glyph outlines were made: a hash (`stamp`) of the text and its style, followed
 * by the size of its box. Stored outlines are looked up by this ID after an undo or for a copied text. After the text
 * has changed, its ID no longer matches, so outdated outlines are never shown.
 */
export const sourceIdOf = (stamp: string, { x, y }: Vector) => `${stamp} ${roundLength(x)} ${roundLength(y)}`

export function parseSourceId(source: string): { stamp: string; width: number; height: number } {
  const [stamp, width, height] = source.split(' ')
  return { stamp, width: Number(width), height: Number(height) }
}

/**
 * Returns a hash of everything that determines a text's glyph positions except its box. It is the same on every device.
 */
export function textHashOf(spec: TextSpec, layer: Layer): string {
  const { characters, styles, runs, paragraphs, ...rest } = spec
  const lines = paragraphs.map((line) => [
    line.lineType ?? 'PLAIN',
    line.indentationLevel ?? 0,
    line.listStartOffset ?? 0,
    line.isFirstLineOfList ?? false,
    line.directionalityIntent ?? 'AUTO',
  ])
  const types = styles.map(({ variations, lineHeight, link, features: _, ...style }) => [
    Object.values(style),
    variations?.map(({ axisTag, value }) => [axisTag, value]) ?? [],
    [lineHeight.value, lineHeight.units],
    link !== null,
  ])
  const all = [types, runs, lines, Object.values(rest), pathFieldsOf(layer)]
  // Round all numbers. A saved file stores them with only 32 bits, and the hash must be the same before and after
  // saving
  return hash(
    JSON.stringify(all, (_, value) => (typeof value === 'number' ? roundLength(value) : value)) + characters,
  )
}

function pathFieldsOf(layer: Layer) {
  if (layer.get('type') !== 'TEXT_PATH') return null
  const { tValue = 0, forward = true } = layer.get('textPathStart') ?? {}
  const blob = layer.get('vectorData')?.vectorNetworkBlob
  return [tValue, forward, blob === undefined ? '' : layer.node.doc.blob(blob)?.join()]
}

export const roundLength = (length: number) => Math.round(Math.fround(length) * 100) / 100

/**
 * Returns a 64-bit hash. With 32 bits, two texts in a large file could have the same hash and show each other's glyphs.
 */
function hash(text: string): string {
  let a = 0x811c9dc5
  let b = 0x9e3779b9
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i)
    a = Math.imul(a ^ unit, 0x01000193)
    b = Math.imul((b ^ unit) + (b >>> 15), 0x85ebca6b)
  }
  return `${(a >>> 0).toString(36)}.${(b >>> 0).toString(36)}`
}
