/*
 * Checks that the values of a layer agree whichever way they are read. Each case loads a document
 * into a test editor and a copy of it into a second engine, then walks the layers below the page
 * `0:1`. One reader per source turns that source's own format into the same flat set of keys, with
 * pixels, clockwise degrees and lower-case hex colours as common units. The plugin's values are
 * then compared in turn with those of Dev Mode, the agent and the canvas, and the first
 * contradiction throws a `Fault`.
 */
import { testEngine } from '../../engine/fixture.ts'
import type { NodeRecord } from '../../engine/index.ts'
import type { Layer } from '../../engine/layer.ts'
import { createTestAgent } from '../../src/renderer/editor/agents/tools/fixture.ts'
import { ViewerDoc } from '../../src/renderer/editor/inspect/viewer-doc.ts'
import type { PluginContext } from '../../src/renderer/editor/plugins/host/context.ts'
import { createDocumentOps } from '../../src/renderer/editor/plugins/host/ops.ts'
import { MIXED } from '../../src/renderer/machine/codec.ts'
import { createBoxModel, fillAndStrokeGroups } from '../../src/shared/dev/panel/rows.ts'
import { typographyOf } from '../../src/shared/dev/type-info.ts'
import { hasCorners, isAutoLayoutMode, isText } from '../../src/shared/document/layer-kinds.ts'
import {
  IDENTITY_MATRIX,
  type Matrix,
  multiply,
  transformedBounds,
} from '../../src/shared/geometry/matrix.ts'
import { withVisibleStyle } from '../../src/shared/text/visible-styles.ts'
import { Fault, type PropertyTest } from './law.ts'
import {
  applyLayerEdits,
  openStyledDesign,
  randomStyledDesign,
  type StyledDesign,
} from './random-styled-designs.ts'
import { documentWithAllLayerKinds } from './selections.ts'

/**
 * The random design is generated for both kinds of case, because its `touches` are also applied to
 * the fixed document.
 */
interface Case extends StyledDesign {
  /**
   * Whether to test the document of `documentWithAllLayerKinds`, which has one layer of each kind. Otherwise, random
   * screens are tested.
   */
  isOfKinds: boolean
}

/**
 * Keys must mean the same in every reader. A reader leaves a key out or undefined when its source
 * has no comparable value.
 */
type LayerProperties = Record<string, unknown>
type Plugin = Record<'node.get', (ref: string, name: string) => unknown>
interface Paint {
  type: string
  visible?: boolean
  /** An object with the channels in plugins, a hex string in what agents read and write. */
  color?: Record<'r' | 'g' | 'b', number> | string
}

/**
 * The tolerance is absolute: 12 and 12.01 match, 12 and 12.03 don't. Anything other than two
 * numbers needs strict equality, so readers must return primitives, not objects.
 */
const isNearlyEqual = (a: unknown, b: unknown): boolean =>
  typeof a === 'number' && typeof b === 'number' ? Math.abs(a - b) < 0.02 : a === b

/**
 * Alpha is dropped, so `#FF000080` becomes `#ff0000`. Channels range from 0 to 1: r 1, g 0.5, b 0
 * gives `#ff8000`, as 127.5 rounds to 128.
 */
const hexOf = (color: NonNullable<Paint['color']>) =>
  typeof color === 'string'
    ? color.slice(0, 7).toLowerCase()
    : `#${[color.r, color.g, color.b]
        .map((part) =>
          Math.round(part * 255)
            .toString(16)
            .padStart(2, '0'),
        )
        .join('')}`

/** Returns the hex colour of the first visible fill, or undefined if there is none or it isn't a solid colour. */
function firstVisibleColor(fills: unknown): string | undefined {
  if (!Array.isArray(fills)) return undefined
  // A paint without `visible` counts as visible; only an explicit false hides it.
  const [first] = (fills as Paint[]).filter(({ visible }) => visible !== false)
  return first?.type === 'SOLID' && first.color ? hexOf(first.color) : undefined
}

function readCanvasProperties(layer: Layer): LayerProperties {
  let matrix: Matrix = IDENTITY_MATRIX
  // Each ancestor's transform is multiplied on the left, so the matrix ends up mapping the layer's
  // own coordinates to the page. The loop stops before the page itself. Without rotation, a layer
  // at x 5 in a frame at x 160 gets `left` 165, while its `x` stays 5.
  for (let at: Layer | null = layer; at && at.get('type') !== 'CANVAS'; at = at.parent)
    matrix = multiply(at.laid.transform, matrix)
  const textData = layer.get('textData')
  const { x: width, y: height } = layer.laid.size
  const { m00, m10, m02: x, m12: y } = layer.laid.transform
  // This is the upright box around the turned layer: 100 × 100 turned by 30 degrees gives a `w` of
  // about 136.6, while `width` stays 100.
  const { x: left, y: top, width: w, height: h } = transformedBounds(matrix, 0, 0, width, height)
  return {
    width,
    height,
    x,
    y,
    turn: (Math.atan2(m10, m00) * 180) / Math.PI,
    left,
    top,
    w,
    h,
    opacity: layer.get('opacity'),
    isShown: layer.get('visible'),
    color: firstVisibleColor(withVisibleStyle({ fillPaints: layer.get('fillPaints'), textData }).fillPaints),
    line: firstVisibleColor(layer.get('strokePaints')),
    words: textData?.characters,
  }
}

function readPluginProperties(plugin: Plugin, ref: string, isText: boolean): LayerProperties {
  const get = (name: string) => {
    const value = plugin['node.get'](ref, name)
    // Mixed values become undefined, so that the comparison skips them.
    return value === MIXED ? undefined : value
  }
  const { x: left, y: top, width: w, height: h } = get('absoluteBoundingBox') as Record<string, number>
  const facts = {
    width: get('width'),
    height: get('height'),
    x: get('x'),
    y: get('y'),
    // Plugins get counter-clockwise rotations, the canvas has clockwise ones.
    turn: -(get('rotation') as number),
    left,
    top,
    w,
    h,
    opacity: get('opacity'),
    isShown: get('visible'),
    color: firstVisibleColor(get('fills')),
    line: firstVisibleColor(get('strokes')),
    corner: get('topLeftRadius'),
    padding: get('paddingLeft'),
  }
  // Font properties are only requested for text layers.
  if (!isText) return facts
  const font = get('fontName') as { family: string; style: string } | undefined
  const size = get('fontSize') as number | undefined
  const lengthOf = (name: string) => {
    const { value, unit } = (get(name) ?? {}) as { value?: number; unit?: string }
    // Percentages are relative to the font size: 150 percent at size 20 is 30 pixels. Other units,
    // or a percentage with a mixed size, give undefined and aren't compared.
    return unit === 'PIXELS' ? value : unit === 'PERCENT' && size ? (value! * size) / 100 : undefined
  }
  return {
    ...facts,
    family: font?.family,
    style: font?.style,
    size,
    spacing: lengthOf('letterSpacing'),
    lineHeight: lengthOf('lineHeight'),
    words: get('characters'),
  }
}

/**
 * Leaves out `x`, `y`, `turn`, opacity and visibility, so these are only checked against the other
 * sources.
 */
function readDevModeProperties(doc: ViewerDoc, ref: string): LayerProperties {
  const input = doc.readInspectInput(ref)!
  const { node } = input
  const { x: left, y: top, width: w, height: h } = doc.boundsOnPage(ref)!
  const { width, height, radii, padding } = createBoxModel(node, null, null)
  const colorIn = (isStroke: boolean) => {
    // For a fill, this takes the first group with any title other than "Stroke".
    const group = fillAndStrokeGroups(input).find(({ title }) => (title === 'Stroke') === isStroke)
    const swatch = group?.rows[0]?.swatch
    return typeof swatch === 'object' ? swatch.color.toLowerCase() : undefined
  }
  // Index 0 of the radii is matched with the plugin's top left radius and index 3 of the padding
  // with its left padding. Both are left out for layers that have no corners or no auto layout.
  const facts = {
    width,
    height,
    left,
    top,
    w,
    h,
    color: colorIn(false),
    line: colorIn(true),
    corner: hasCorners(node) ? radii[0] : undefined,
    padding: isAutoLayoutMode(node.stackMode) ? padding[3] : undefined,
  }
  if (!isText(node.type)) return facts
  const { family, style, size, letterSpacingPx, lineHeightPx } = typographyOf(node)
  // A null line height must become undefined, because null would be compared and reported. Missing
  // text becomes an empty string instead, so it is still compared.
  return {
    ...facts,
    family,
    style,
    size,
    spacing: letterSpacingPx,
    lineHeight: lineHeightPx ?? undefined,
    words: node.textData?.characters ?? '',
  }
}

/**
 * Flattens the tree with each parent before its children.
 */
const withDescendants = (node: LayerProperties): LayerProperties[] => [
  node,
  ...((node.children ?? []) as LayerProperties[]).flatMap(withDescendants),
]

function normalizeAgentProperties({
  width,
  height,
  x,
  y,
  rotation,
  opacity,
  fills,
  strokes,
  fontSize,
  characters,
}: LayerProperties): LayerProperties {
  // Agents get the same counter-clockwise rotation as plugins, so the sign is flipped here too.
  return {
    width,
    height,
    x,
    y,
    turn: typeof rotation === 'number' ? -rotation : undefined,
    color: firstVisibleColor(fills),
    line: firstVisibleColor(strokes),
    opacity,
    size: fontSize,
    words: characters,
  }
}

/**
 * Throws if two descriptions of a layer contradict each other. Values that either leaves out, for example mixed ones,
 * aren't compared.
 */
function expectMatchingProperties(
  sources: string,
  { guid, type, name }: NodeRecord,
  a: LayerProperties,
  b: LayerProperties,
) {
  // Only keys of `a` are visited; a key that just `b` has is ignored.
  for (const key of Object.keys(a))
    if (a[key] !== undefined && b[key] !== undefined && !isNearlyEqual(a[key], b[key]))
      throw new Fault(`${sources}: ${key} of ${type} {${guid} ${name} ${JSON.stringify([a[key], b[key]])}`)
}

/** Reads each layer as a plugin, as an agent and in Dev Mode. All must report the values that the canvas shows. */
export const layerReaders: PropertyTest<Case> = {
  generateCase: (d) => ({ isOfKinds: d.is(0.3), ...randomStyledDesign(d) }),
  async checkCase({ isOfKinds, ...art }) {
    const { ed, json } = await createTestAgent()
    const { engine } = ed
    engine.loadKiwi(
      isOfKinds ? documentWithAllLayerKinds().bytes : openStyledDesign(art).encodeDocumentKiwi()!,
    )
    // The edits must come before the document is encoded for the second engine, or the two would
    // differ.
    if (isOfKinds) applyLayerEdits(engine, art.touches)
    const canvas = testEngine()
    canvas.loadKiwi(engine.encodeDocumentKiwi()!)
    // `readCanvasProperties` reads laid-out sizes and transforms, which have to be up to date
    // first.
    canvas.it.updateDerivedState()
    const context = { ed, pluginId: 'tester', manifest: {}, editorType: 'vuzir', flags: {}, write() {} }
    const plugin = createDocumentOps(context as unknown as PluginContext) as unknown as Plugin
    const doc = new ViewerDoc(engine)
    const nodeIds = engine.readNode('0:1', { childIds: true })!.childIds
    if (!nodeIds?.length) return
    const { nodes } = await json('get_design_context', { nodeIds, depth: 20 })
    const described = new Map(
      (nodes as LayerProperties[]).flatMap(withDescendants).map((each) => [each.id, each]),
    )
    // The subtree starts with the page, which is skipped.
    for (const node of engine.readNodes(['0:1'], { subtree: true }).slice(1)) {
      const { guid: ref } = node
      const seen = readPluginProperties(plugin, ref, isText(node.type))
      expectMatchingProperties('plugin and Dev Mode', node, seen, readDevModeProperties(doc, ref))
      // The agent's answer is limited in depth, so a layer it doesn't contain is only checked
      // against the other two sources.
      if (described.has(ref))
        expectMatchingProperties(
          'plugin and agent',
          node,
          seen,
          normalizeAgentProperties(described.get(ref)!),
        )
      expectMatchingProperties(
        'plugin and canvas',
        node,
        seen,
        readCanvasProperties(canvas.it.doc.layer(ref)!),
      )
    }
  },
}
