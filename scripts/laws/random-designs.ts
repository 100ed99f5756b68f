import type { CanvasKit } from 'canvaskit-wasm'
import { documentOf, layer, type TestEngine, testEngine } from '../../engine/fixture.ts'
import type { Layer } from '../../engine/layer.ts'
import { childrenInPaintOrder } from '../../engine/layout/paint-order.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { type Matrix, multiply } from '../../src/shared/geometry/matrix.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { Fault } from './law.ts'

type Fields = Partial<EngineNodeChange>

const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
const TIES = ['MIN', 'MIN', 'MIN', 'MAX', 'CENTER', 'STRETCH', 'SCALE'] as const
const WORDS = ['9 €', 'Add to basket', 'Free delivery from 50 €', 'New\nand good']

const rotatedTransform = (x: number, y: number, degrees: number): Matrix => {
  const [cos, sin] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)]
  return { m00: cos, m01: -sin, m02: x, m10: sin, m11: cos, m12: y }
}

const FIELDS_BY_KIND = {
  FRAME: (): Fields => ({ type: 'FRAME' }),
  GROUP: (): Fields => ({ type: 'FRAME', resizeToFit: true }),
  UNION: (): Fields => ({ type: 'BOOLEAN_OPERATION', booleanOperation: 'UNION' }),
  ROW: (d: Dice): Fields => randomAutoLayout(d, 'HORIZONTAL'),
  COLUMN: (d: Dice): Fields => randomAutoLayout(d, 'VERTICAL'),
  TEXT: (d: Dice): Fields => ({
    type: 'TEXT',
    textData: { characters: d.of(WORDS) },
    fontName: { family: 'Inter', style: 'Regular', postscript: '' },
    fontSize: d.of([12, 16, 24]),
    textAutoResize: d.of(['WIDTH_AND_HEIGHT', 'WIDTH_AND_HEIGHT', 'HEIGHT', 'NONE']),
    textAlignHorizontal: d.of(['LEFT', 'LEFT', 'CENTER', 'RIGHT']),
    textAlignVertical: d.of(['TOP', 'TOP', 'CENTER', 'BOTTOM']),
  }),
  SHAPE: (): Fields => ({}),
  PHOTO: (): Fields => ({ proportionsConstrained: true }),
} as const
type Kind = keyof typeof FIELDS_BY_KIND

function randomAutoLayout(d: Dice, stackMode: 'HORIZONTAL' | 'VERTICAL'): Fields {
  const padding = d.of([0, 8, 16])
  return {
    type: 'FRAME',
    stackMode,
    stackSpacing: d.of([0, 8, 20, -10]),
    stackHorizontalPadding: padding,
    stackPaddingRight: padding,
    stackVerticalPadding: padding,
    stackPaddingBottom: padding,
    stackPrimarySizing: d.of(['FIXED', HUG]),
    stackCounterSizing: d.of(['FIXED', HUG]),
    stackPrimaryAlignItems: d.of(['MIN', 'MIN', 'CENTER', 'MAX', 'SPACE_BETWEEN']),
    stackCounterAlignItems: d.of(['MIN', 'CENTER', 'MAX']),
    ...(d.is(0.2) && { stackReverseZIndex: true }),
    ...(d.is(0.2) && stackMode === 'HORIZONTAL' && { stackWrap: 'WRAP' }),
  }
}

export interface Design {
  layers: readonly EngineNodeChange[]
  /** Ids of frames whose width is bound to a variable. Layout may override that width. */
  bound: readonly string[]
  width: number
}

/**
 * Returns two random screens with nested frames, groups, auto layout, texts and images, with constraints and sizing as
 * designers use them.
 */
export function randomDesign(d: Dice): Design {
  const layers: EngineNodeChange[] = []
  const add = (parent: string, around: Kind | null, nth: number, deep: number) => {
    const guid = `1:${layers.length + 1}`
    const holds: readonly Kind[] = ['FRAME', 'FRAME', 'GROUP', 'ROW', 'COLUMN']
    const leaves: readonly Kind[] = ['TEXT', 'TEXT', 'SHAPE', 'PHOTO']
    const kind =
      around === 'UNION'
        ? 'SHAPE'
        : !around
          ? d.of(['FRAME', 'ROW', 'COLUMN'] as const)
          : d.is(deep < 3 ? 0.45 : 0)
            ? d.of([...holds, 'UNION'] as const)
            : d.of(leaves)
    const size = around ? { x: d.int(10, 160), y: d.int(10, 120) } : { x: 400, y: 600 }
    const flows = around === 'ROW' || around === 'COLUMN'
    const fills = { along: flows && d.is(0.3), across: flows && d.is(0.3) }
    const [wide, high] = around === 'ROW' ? [fills.along, fills.across] : [fills.across, fills.along]
    layers.push(
      layer(guid, parent, String.fromCharCode(33 + nth), {
        name: `${kind} ${guid}`,
        size,
        transform: rotatedTransform(
          around ? d.int(0, 200) : nth * 600,
          around ? d.int(0, 300) : 0,
          around && d.is(0.1) ? d.of([90, 30, 180]) : 0,
        ),
        ...FIELDS_BY_KIND[kind](d),
        ...(fills.along && { stackChildPrimaryGrow: 1 }),
        ...(fills.across && { stackChildAlignSelf: 'STRETCH' }),
        ...(kind === 'TEXT' && (wide || high) && { textAutoResize: high ? 'NONE' : 'HEIGHT' }),
        ...(flows && d.is(0.1) && { stackPositioning: 'ABSOLUTE' }),
        ...(around && { horizontalConstraint: d.of(TIES), verticalConstraint: d.of(TIES) }),
        // Set no minimum size for groups and boolean operations, because they take their size from their children.
        ...(d.is(0.06) &&
          !['TEXT', 'GROUP', 'UNION'].includes(kind) && { minSize: { value: { x: d.int(20, 200), y: 0 } } }),
      }),
    )
    if ((holds as readonly string[]).includes(kind) || kind === 'UNION')
      for (let i = 0, count = d.int(1, 4); i < count; i++) add(guid, kind, i, deep + 1)
  }
  for (let i = 0; i < 2; i++) add('0:1', null, i, 0)
  const bound = layers.filter(({ type, resizeToFit }) => type === 'FRAME' && !resizeToFit && d.is(0.15))
  return { layers, bound: bound.map(({ guid }) => guid as unknown as string), width: d.int(60, 300) }
}

/** Opens a design. `refs` are the ids of its layers, without those whose parent is missing. */
export function openDesign(
  { layers, bound, width }: Design,
  kit?: CanvasKit,
): { engine: TestEngine; refs: string[] } {
  const refs: string[] = []
  const placed = layers.filter(({ guid, parentIndex }) => {
    const parent = parentIndex!.guid as unknown as string
    const isPlaced = parent === '0:1' || refs.includes(parent)
    if (isPlaced) refs.push(guid as unknown as string)
    return isPlaced
  })
  const engine = testEngine(documentOf(...placed), 1, kit)
  engine.setViewport(2000, 1500, 1, 2000, 1500)
  const tied = placed.filter(({ guid }) => bound.includes(guid as unknown as string))
  if (tied.length) bindWidthsToVariable(engine, tied, width)
  // The engine lays out an imported file only when it is first changed. Make a change now, so that a test doesn't
  // mistake the results of this layout for effects of the tested edit.
  engine.setProps(refs, { opacity: 0.9 })
  return { engine, refs }
}

function bindWidthsToVariable(engine: TestEngine, frames: readonly EngineNodeChange[], width: number) {
  const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', { name: 'Sizes' }).created
  const [variable] = engine.runCommand('CREATE_VARIABLE', {
    collection,
    type: 'FLOAT',
    name: 'Width',
    value: width,
  }).created
  for (const { guid, stackChildPrimaryGrow, stackChildAlignSelf } of frames) {
    const refs = [guid as unknown as string]
    engine.command('BIND_VARIABLE', { refs, target: 'WIDTH', variable })
    engine.setProps(refs, { stackChildPrimaryGrow, stackChildAlignSelf })
  }
}

export interface LayerBox {
  name: string
  isLeaf: boolean
  box: number[]
}

/** Returns a layer and its descendants in paint order. Each has its size, and its position relative to the layer. */
export function layerBoxesIn({ it }: TestEngine, ref: string): LayerBox[] {
  it.updateDerivedState()
  const found: LayerBox[] = []
  const visit = (layer: Layer, matrix: Matrix) => {
    const { x, y } = layer.laid.size
    const { m02, m12 } = matrix
    found.push({ name: layer.get('name') ?? '', isLeaf: !layer.children.length, box: [m02, m12, x, y] })
    for (const child of childrenInPaintOrder(layer, layer.children))
      visit(child, multiply(matrix, child.laid.transform))
  }
  const top = it.doc.layer(ref)
  if (top) visit(top, { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 })
  return found
}

/** Throws if any layer has another position, size or paint order than before. */
export function expectSameBoxes(what: string, before: readonly LayerBox[], after: readonly LayerBox[]) {
  const moved = describeFirstBoxDifference(before, after)
  if (moved) throw new Fault(`${what}: ${moved}`)
}

/** Whether a layer has been squeezed to the minimum width or height of 0.01. */
const isSqueezed = ({ box }: LayerBox) => Math.min(box[2]!, box[3]!) <= 0.011

/** Describes the first layer whose position, size or paint order differs; null if there is none. */
function describeFirstBoxDifference(
  before: readonly LayerBox[],
  after: readonly LayerBox[],
  tolerance = 0.05,
): string | null {
  if (before.length !== after.length) return `${after.length} layers in place of ${before.length}`
  const round = (values: readonly number[]) => values.map((value) => Math.round(value * 100) / 100).join(' ')
  for (const [i, was] of before.entries()) {
    const [is, { name, box }] = [after[i]!, was]
    if (name !== is.name) return `${is.name} is painted where ${name} was`
    if (isSqueezed(was) && isSqueezed(is)) continue
    if (box.some((value, j) => Math.abs(value - is.box[j]!) > tolerance))
      return `${name}: ${round(box)} became ${round(is.box)}`
  }
  return null
}
