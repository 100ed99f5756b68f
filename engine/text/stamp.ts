import type { Layer, Vector } from '../layer.ts'
import type { TextSpec } from './spec.ts'

/**
 * Stored letters name what they were set from: a stamp of the words and their type, and the box. So they are found
 * again after an undo or for a copy, and are never shown for a text that a style, a variable or a colleague changed.
 */
export const sourceOf = (stamp: string, { x, y }: Vector) => `${stamp} ${rounded(x)} ${rounded(y)}`

export function readSource(source: string): { stamp: string; width: number; height: number } {
  const [stamp, width, height] = source.split(' ')
  return { stamp, width: Number(width), height: Number(height) }
}

/** Equal on every computer for texts whose glyphs stand alike. */
export function stampOf(spec: TextSpec, layer: Layer): string {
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
  const all = [types, runs, lines, Object.values(rest), pathOf(layer)]
  // a number that was stored has 32 bits, the same one before saving may have more
  return hash(
    JSON.stringify(all, (_, value) => (typeof value === 'number' ? rounded(value) : value)) + characters,
  )
}

function pathOf(layer: Layer) {
  if (layer.get('type') !== 'TEXT_PATH') return null
  const { tValue = 0, forward = true } = layer.get('textPathStart') ?? {}
  const blob = layer.get('vectorData')?.vectorNetworkBlob
  return [tValue, forward, blob === undefined ? '' : layer.node.doc.blob(blob)?.join()]
}

export const rounded = (length: number) => Math.round(Math.fround(length) * 100) / 100

/** 64 bits: with 32, two of a large file's texts would now and then show each other's words. */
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
