import type { Doc } from '../doc/doc.ts'
import { type DocNode, defaultValueOf } from '../doc/node.ts'
import type { Layer } from '../layer.ts'
import type { LayerText } from '../text/layer-text.ts'
import { BoxFit, boxFitOf } from '../text/stored-glyphs.ts'
import { isComposing, isTextStarted, layerTextOf } from '../text/texts.ts'
import { instanceLayout } from './layout-cell.ts'
import type { LayoutEnvironment } from './layout-solver.ts'

/** For each write in progress, the texts whose characters, font or size it has changed. */
const textsChangedByWrite = new WeakMap<object, Set<DocNode>>()

export function markTextChanged(node: DocNode) {
  const { trace } = node.doc
  if (trace) textsChangedByWrite.set(trace, (textsChangedByWrite.get(trace) ?? new Set<DocNode>()).add(node))
}

export const isTextChangedByWrite = (node: DocNode) =>
  !!node.doc.trace && !!textsChangedByWrite.get(node.doc.trace)?.has(node)

/** For each write in progress, the texts whose position or size it has set. */
const textsPositionedByWrite = new WeakMap<object, Set<DocNode>>()

export function markTextPositioned(node: DocNode) {
  const { trace } = node.doc
  if (trace)
    textsPositionedByWrite.set(trace, (textsPositionedByWrite.get(trace) ?? new Set<DocNode>()).add(node))
}

export function isTextPositionedByWrite({ containingInstance, node }: Layer): boolean {
  const { trace } = node.doc
  return !containingInstance && !!trace && !!textsPositionedByWrite.get(trace)?.has(node)
}

/** For each document, the component texts that an instance has measured before their font had loaded. */
const textsMeasuredWithoutFont = new WeakMap<object, Set<DocNode>>()

const rememberMeasuredWithoutFont = (node: DocNode) =>
  textsMeasuredWithoutFont.set(
    node.doc,
    (textsMeasuredWithoutFont.get(node.doc) ?? new Set<DocNode>()).add(node),
  )

/**
 * Measures texts in instances again after their font has loaded. Pages are laid out again automatically, but instances
 * keep the text sizes that were measured before.
 */
export function remeasureTextsInInstances(doc: Doc) {
  const texts = [...(textsMeasuredWithoutFont.get(doc) ?? [])].filter((node) => doc.node(node.guid) === node)
  textsMeasuredWithoutFont.delete(doc)
  if (texts.length) instanceLayout.remeasureTexts(doc, texts)
}

/** Measures the lines of a text for layout. Returns null if the text keeps its stored box. */
export const measureText: LayoutEnvironment['text'] = (layer, width) => {
  if (!isTextStarted()) return null
  const setting = layerTextOf(layer)
  if (layer.containingInstance && (setting.lacksGlyphs || setting.shapedText.awaitsFallback))
    rememberMeasuredWithoutFont(layer.node)
  if (!setting.lacksGlyphs) return setting.measure(width)
  const recorded = layer.get('size')
  const box = { x: width === Number.POSITIVE_INFINITY ? recorded.x : width, y: recorded.y }
  const letters = setting.storedGlyphsFor(box)
  if (letters) {
    const { layoutSize = recorded, baselines = [], derivedLines = [] } = letters
    const unwrapped = baselines.length <= derivedLines.length && width >= layoutSize.x - 0.01
    const { x, y } = unwrapped || boxFitOf(letters, box) !== BoxFit.OTHER_BOX ? layoutSize : recorded
    return { width: x, height: y, baseline: baselines[0]?.position?.y ?? y }
  }
  const keepsBox =
    setting.lacksFont && recorded.x > 0 && recorded.y > 0 && !isStoredBoxOutdated(layer, setting)
  return keepsBox ? null : setting.measure(width)
}

/**
 * Whether the stored box of a text was measured for other characters or another font. Measuring the text with a
 * fallback font is then more accurate than using the stored box. Once a write has stored the new size, all editors
 * without the font use it.
 */
function isStoredBoxOutdated(layer: Layer, layerText: LayerText): boolean {
  if (isChangedByVariableOrStyle(layer)) return true
  if (layer.containingInstance) return layerText.stamp !== layerTextOf(layer.node).stamp
  return isComposing(layer) || isTextChangedByWrite(layer.node)
}

/** Whether a variable or style gives a text other characters or another font than its record says. */
function isChangedByVariableOrStyle(layer: Layer): boolean {
  const { rec } = layer.node
  const {
    fontName = defaultValueOf(layer, 'fontName'),
    fontSize = defaultValueOf(layer, 'fontSize'),
    textData,
  } = rec
  const shown = layer.get('fontName')
  return (
    shown.family !== fontName.family ||
    shown.style !== fontName.style ||
    layer.get('fontSize') !== fontSize ||
    layer.get('textData')?.characters !== textData?.characters
  )
}
