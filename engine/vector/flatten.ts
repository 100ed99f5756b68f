import { layerRefs } from '../../src/shared/calls/arguments.ts'
import { isText } from '../../src/shared/document/layer-kinds.ts'
import {
  extendBox,
  IDENTITY_MATRIX,
  invert,
  multiply,
  transformPoint,
} from '../../src/shared/geometry/matrix.ts'
import type { VectorNetwork } from '../../src/shared/look/network.ts'
import { EMPTY_PATH, type PathData, transformPath } from '../../src/shared/look/path-data.ts'
import { type Effect, type NodeChange, type Paint, STROKE_FIELDS } from '../../src/shared/schema/index.ts'
import { defineCommand, defineLayerCommand } from '../commands/command.ts'
import { insertPositionInFront } from '../commands/place-in-front.ts'
import { clipsChildren, hasOwnPaints, withoutDescendants } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { combinePaths, removeOverlaps, unitePaths } from '../geom/path-operations.ts'
import { simplifyOutline } from '../geom/simplify-outline.ts'
import type { Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Matrix, Vector } from '../layer.ts'
import {
  commonConstraintsOf,
  positionFieldsForReplacement,
  positionFieldsInFrontOf,
} from '../layout/position-fields.ts'
import { kit, setKit } from '../look/kit.ts'
import { networkOf, outlineOf } from '../look/outline.ts'
import { isVisiblePaint } from '../look/paints.ts'
import { childrenBoxOf, computeCopyTransforms } from '../look/repeat-transforms.ts'
import { fillAndStrokeArea, hasStroke, strokeAreaOf, strokeWeightsOfSides } from '../look/stroke.ts'
import { textOutlinesByStyle } from '../look/text.ts'
import type { Write } from '../steps/write.ts'
import { withoutVariables } from '../variables/variable-bindings.ts'
import { childrenToPageMatrix, parentsOf, removeEmptiedParents } from './booleans.ts'
import {
  combineNetworks,
  networkBox,
  networkFromPath,
  networkLayerFields,
  transformNetwork,
} from './network.ts'
import { keepPaintsInPlace, unitToBoxMatrix } from './paints-in-new-box.ts'
import { StyleTable } from './path-styles.ts'
import {
  appearanceFields,
  indexInParent,
  resolveTargetLayers,
  variableModesToKeep,
  visibleLayersOrAll,
} from './target-layers.ts'

/**
 * Fields that only shapes such as rectangles, ellipses and stars use. They are cleared when a shape becomes a free
 * path.
 */
export const CLEARED_SHAPE_FIELDS: Partial<NodeChange> = {
  cornerRadius: undefined,
  rectangleCornerRadiiIndependent: undefined,
  rectangleTopLeftCornerRadius: undefined,
  rectangleTopRightCornerRadius: undefined,
  rectangleBottomRightCornerRadius: undefined,
  rectangleBottomLeftCornerRadius: undefined,
  cornerSmoothing: undefined,
  invertedCornerMask: undefined,
  arcData: undefined,
  count: undefined,
  starInnerScale: undefined,
  booleanOperation: undefined,
  textData: undefined,
  textPathStart: undefined,
  resizeToFit: undefined,
  borderStrokeWeightsIndependent: undefined,
}

/**
 * Paints and the layer that they come from. `size` is the size of the layer's box, which the paints fill, and `m`
 * converts from the layer's coordinates to those of the flattened path.
 */
interface PlacedPaints {
  layer: Layer
  paints: readonly Paint[]
  size: Vector
  m: Matrix
}

/** Clears the fields for stroke width, caps, dashes and similar. Used when a stroke becomes a filled area. */
const NO_LINE: Partial<NodeChange> = {
  ...Object.fromEntries(STROKE_FIELDS.map((field) => [field, undefined])),
  styleIdForStrokeFill: undefined,
  pathTrim: undefined,
}

/** A painted area that becomes part of a flattened path. */
export interface FlattenedArea extends PlacedPaints {
  path: PathData
  /** Whether the area is the layer's stroke, converted to an outline. */
  isLine?: boolean
}

/**
 * Returns all areas that a layer and its children paint, from back to front, transformed by `transform`. Strokes are
 * converted to areas.
 */
export function paintedAreasOf(layer: Layer, transform: Matrix, withStrokes = true): FlattenedArea[] {
  if (!layer.get('visible') || layer.get('type') === 'SLICE') return []
  const place = (path: PathData) => transformPath(path, transform)
  const parts: FlattenedArea[] = []
  const add = (path: PathData, paints: readonly Paint[], isLine = false) =>
    parts.push({ path: place(path), layer, paints, size: layer.laid.size, m: transform, isLine })
  const type = layer.get('type')
  const shape = outlineOf(layer)
  if (isText(type)) {
    for (const { path, paints } of textOutlinesByStyle(layer))
      add(removeOverlaps(kit(), path) ?? path, paints)
  } else if (hasOwnPaints(layer)) {
    if (shape.regions) {
      for (const r of shape.regions) add(r.path, r.style?.fillPaints ?? layer.get('fillPaints'))
    } else if (layer.get('fillPaints').some(isVisiblePaint) && shape.filled) {
      add(shape.fill, layer.get('fillPaints'))
    }
  }
  if (type !== 'BOOLEAN_OPERATION') {
    const places =
      type === 'TRANSFORM'
        ? computeCopyTransforms(childrenBoxOf(layer), layer.get('transformModifiers'))
        : [IDENTITY_MATRIX]
    const edge = clipsChildren(layer) ? place(shape.fill) : null
    for (const at of places)
      for (const part of clippedAreasOfChildren(layer.children, multiply(transform, at), edge))
        parts.push(part)
  }
  if (withStrokes && hasOwnPaints(layer) && hasStroke(layer)) {
    add(strokeAreaOf(layer), layer.get('strokePaints'), true)
  }
  return parts.filter((p) => p.path.verbs.length > 0)
}

/** Returns the areas that children paint, clipped by their frame's edge and by masks among them. */
function clippedAreasOfChildren(
  children: readonly Layer[],
  parentTransform: Matrix,
  clipPath: PathData | null,
): FlattenedArea[] {
  let seen = clipPath
  return children.flatMap((child) => {
    const at = multiply(parentTransform, child.laid.transform)
    if (child.get('mask') && child.get('visible')) {
      const mask = transformPath(fillAndStrokeArea(child), at)
      seen = clipPath ? (combinePaths(kit(), mask, clipPath, 'INTERSECT') ?? mask) : mask
      return []
    }
    const parts = paintedAreasOf(child, at)
    if (!seen) return parts
    const within = seen
    return parts
      .map((part) => ({ ...part, path: combinePaths(kit(), part.path, within, 'INTERSECT') ?? part.path }))
      .filter((part) => part.path.verbs.length > 0)
  })
}

const sameJson = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b)

const STROKE = [
  'strokePaints',
  'strokeWeight',
  'strokeAlign',
  'strokeCap',
  'strokeJoin',
  'dashPattern',
] as const

/**
 * Whether all layers have the same stroke. If so, the flattened path keeps it as a stroke. Otherwise the strokes are
 * converted to areas.
 */
function canKeepSharedStroke(nodes: readonly DocNode[]): boolean {
  const simple = (n: DocNode) =>
    (n.children.length === 0 || n.type === 'BOOLEAN_OPERATION') &&
    !isText(n.type) &&
    !strokeWeightsOfSides(n) &&
    !n.get('strokeBrush') &&
    !n.get('dynamicStrokeSettings')
  return nodes.every((n) => simple(n) && STROKE.every((f) => sameJson(n.get(f), nodes[0].get(f))))
}

/**
 * Whether a layer can itself be turned into a vector, which keeps its other fields. Layers with children can't, except
 * boolean shapes.
 */
const canBecomeVector = (node: DocNode): boolean =>
  node.type === 'BOOLEAN_OPERATION' ||
  (node.nodes.length === 0 && node.type !== 'INSTANCE' && node.type !== 'SYMBOL')

function convertToVector(write: Write, node: DocNode, fields: Partial<NodeChange>): string {
  // The constraints of a boolean shape are stored in its children, which are removed below. Copy them to the shape.
  const ties = node.nodes.length ? commonConstraintsOf([node]) : {}
  write.set(node, { ...CLEARED_SHAPE_FIELDS, ...ties, ...fields, type: 'VECTOR' })
  for (const operand of [...node.nodes]) write.remove(operand)
  return node.key
}

/**
 * Adapts a layer's effects when its transform `m`, such as a rotation, is applied to its path instead. The offsets of
 * shadows are transformed as well, so that the shadows keep falling in the same direction. Returns null if nothing
 * changes.
 */
function transformEffectOffsets(node: DocNode, m: Matrix): Effect[] | null {
  const effects = node.get('effects')
  const upright = Math.abs(m.m00 - 1) + Math.abs(m.m01) + Math.abs(m.m10) + Math.abs(m.m11 - 1) < 1e-6
  if (upright || !effects.some(({ offset }) => offset)) return null
  return effects.map((effect) => {
    const { offset } = effect
    return offset
      ? { ...effect, offset: transformPoint({ ...m, m02: 0, m12: 0 }, offset.x ?? 0, offset.y ?? 0) }
      : effect
  })
}

interface FlatPiece {
  net: VectorNetwork
  /** The paints for the areas of this piece. Missing if the piece has no areas. */
  filling?: PlacedPaints
  /** The layer whose points are kept with their styles, such as caps and corner radii. */
  points?: DocNode
}

function flatten(engine: EngineInstance, nodes: readonly DocNode[]): string[] {
  const top = nodes[nodes.length - 1]
  const { parent, index, standing } = insertPositionInFront(engine, nodes)
  const space = invert(childrenToPageMatrix(engine, parent))
  const keepStroke = canKeepSharedStroke(nodes)
  const modes = variableModesToKeep(top, parent)
  const fillingOf = (node: DocNode): PlacedPaints => ({
    layer: node,
    paints: node.get('fillPaints'),
    size: node.laid.size,
    m: multiply(space, engine.doc.pageMatrix(node)),
  })
  const pieces = nodes.flatMap((node): FlatPiece[] => {
    const filling = fillingOf(node)
    const { m } = filling
    const net = keepStroke ? networkOf(node) : null
    if (net && !outlineOf(node).regions) return [{ net: transformNetwork(net, m), filling, points: node }]
    const open = keepStroke && !outlineOf(node).filled ? outlineOf(node).line : EMPTY_PATH
    const parts = paintedAreasOf(node, m, !keepStroke)
    if (open.verbs.length) return [{ net: networkFromPath(transformPath(open, m), false) }]
    // The layer has no fill. Keep its area anyway, so that the user can add a fill later.
    if (parts.length === 0 && keepStroke)
      return [{ net: networkFromPath(transformPath(outlineOf(node).line, m)), filling }]
    return parts.map((part) => ({ net: networkFromPath(part.path), filling: part }))
  })
  if (pieces.every(({ net }) => net.segments.length === 0)) engine.refuse({ code: 'needs-path' })
  const styles = new StyleTable(null)
  const box = unitToBoxMatrix(
    pieces.map(({ net }) => networkBox(net)).reduce(extendBox),
    top.get('strokeWeight'),
  )
  const paintsOf = ({ layer, paints, size, m }: PlacedPaints) => {
    // The new shape has one set of variable modes. Paints of layers with other modes keep their current colours but
    // lose their variables.
    const isAlike = layer === top || sameJson(variableModesToKeep(layer, parent), modes)
    const own = isAlike ? paints : paints.map(withoutVariables)
    return keepPaintsInPlace(own, size, multiply(invert(m), box), layer.get('strokeWeight'))
  }
  const own = paintsOf(fillingOf(top))
  const areas = pieces.flatMap(({ net, filling }) =>
    filling && net.regions.length ? [paintsOf(filling)] : [],
  )
  // If a separate fill were set for every area, changing the layer's fill would have no visible effect. So use one of
  // these fills as the layer's fill.
  const isCovered = areas.length > 0 && !areas.some((paints) => sameJson(paints, own))
  const ground = isCovered ? (areas.findLast((paints) => paints.some(isVisiblePaint)) ?? areas.at(-1)!) : own
  const net = combineNetworks(pieces.map((piece) => ({ net: piece.net, styleOf: stylesOf(piece) })))
  return engine.write('Flatten', (write) => {
    const fields: Partial<NodeChange> = networkLayerFields(
      engine.doc,
      net,
      IDENTITY_MATRIX,
      styles.usedStyles(net),
    )
    if (ground !== top.get('fillPaints')) fields.fillPaints = [...ground]
    if (isCovered) fields.styleIdForFill = undefined
    if (!keepStroke) fields.strokePaints = []
    else if (nodes.length === 1) {
      const paints = top.get('strokePaints')
      const stroke = paintsOf({ ...fillingOf(top), paints })
      if (stroke !== paints) fields.strokePaints = [...stroke]
    }
    const turned = transformEffectOffsets(top, fillingOf(top).m)
    if (turned) fields.effects = turned
    if (nodes.length === 1 && canBecomeVector(top)) return [convertToVector(write, top, fields)]
    const made = write.create(
      parent,
      {
        ...standing,
        ...appearanceFields(top),
        ...modes,
        ...fields,
        type: 'VECTOR',
        name: top.get('name') || 'Vector',
        visible: top.get('visible') ? undefined : false,
      },
      index,
    )
    const left = parentsOf(nodes)
    for (const node of nodes) write.remove(node)
    removeEmptiedParents(write, left)
    engine.select([made.key])
    return [made.key]
  })

  function stylesOf({ filling, points }: FlatPiece) {
    if (!filling) return undefined
    const paints = paintsOf(filling)
    const style = sameJson(paints, ground) ? 0 : styles.findOrAddStyle(0, { fillPaints: [...paints] })
    if (!points) return (_: number, region: boolean) => (region ? style : 0)
    // Copy the layer's corner radius to its points, which also keep their caps and handles.
    const own = new StyleTable(points)
    const cornerRadius = points.get('cornerRadius') || undefined
    return (old: number, region: boolean) =>
      region ? style : styles.findOrAddStyle(0, { cornerRadius, ...own.entry(old) })
  }
}

/** Whether a layer paints anything besides its stroke. */
const paintsMoreThanStroke = (node: DocNode): boolean =>
  (node.children.length > 0 && node.type !== 'BOOLEAN_OPERATION') ||
  node.get('fillPaints').some(isVisiblePaint)

/**
 * Largest deviation of a simplified outline that isn't visible: in pixels, and as a share of the stroke's width. The
 * smaller one applies.
 */
const STRAY = { most: 0.05, share: 0.01 }

function outlineStroke(engine: EngineInstance, nodes: readonly DocNode[]): string[] {
  const stroked = nodes.flatMap((node) => {
    // Skip masks with a fill: the outline of their stroke would become a separate layer, which would be visible.
    if (!hasStroke(node) || (node.get('mask') && paintsMoreThanStroke(node))) return []
    const ink = strokeAreaOf(node)
    return ink.verbs.length > 0 ? { node, ink } : []
  })
  if (stroked.length === 0) engine.refuse({ code: 'nothing-to-apply' })
  return engine.write('Outline stroke', (write) => {
    const made = stroked.map(({ node, ink: whole }) => {
      const area = unitePaths(kit(), [whole]) ?? whole
      // Round corners and varying stroke widths produce a point every few pixels. Remove most of them, so that the user
      // can edit the outline.
      const stray = Math.min(STRAY.most, STRAY.share * node.get('strokeWeight'))
      const ink = simplifyOutline(area, stray)
      const fields = networkLayerFields(engine.doc, networkFromPath(ink), node.laid.transform)
      const { m02, m12 } = multiply(invert(node.laid.transform), fields.transform!)
      const { x: width, y: height } = fields.size!
      const box = unitToBoxMatrix({ x: m02, y: m12, width, height })
      const look: Partial<NodeChange> = {
        ...fields,
        fillPaints: [
          ...keepPaintsInPlace(node.get('strokePaints'), node.laid.size, box, node.get('strokeWeight')),
        ],
        styleIdForFill: node.get('styleIdForStrokeFill'),
        strokePaints: [],
      }
      const keeps = paintsMoreThanStroke(node)
      if (!keeps && canBecomeVector(node)) return convertToVector(write, node, { ...NO_LINE, ...look })
      const vector = write.create(
        node.parent!,
        {
          ...(keeps ? positionFieldsInFrontOf(node) : positionFieldsForReplacement([node])),
          ...look,
          ...variableModesToKeep(node, node.parent!),
          visible: node.get('visible') ? undefined : false,
          opacity: node.get('opacity'),
          blendMode: node.get('blendMode'),
          // Shadows stay on the original layer.
          effects: node.get('effects').filter(({ type }) => type === 'FOREGROUND_BLUR'),
          type: 'VECTOR',
          name: node.get('name') || 'Vector',
        },
        indexInParent(node) + 1,
      )
      if (keeps) write.set(node, { strokePaints: [], styleIdForStrokeFill: undefined })
      else write.remove(node)
      return vector.key
    })
    engine.select(made)
    return made
  })
}

/** Number of selected layers that are checked to decide whether the command is available. */
const MOST_ASKED = 2000
const isStroked = (node: DocNode | null) => node !== null && hasStroke(node)

export function installFlattenCommands(hooks: Hooks): void {
  Object.assign(hooks.commands, {
    FLATTEN: defineLayerCommand('Flatten', {}, (it, _args, refs) => {
      setKit(it.kit)
      return flatten(it, visibleLayersOrAll(withoutDescendants(resolveTargetLayers(it, refs))))
    }),
    OUTLINE_STROKE: defineCommand(
      'Outline stroke',
      { refs: layerRefs },
      (it, _args, refs) => {
        setKit(it.kit)
        return outlineStroke(it, resolveTargetLayers(it, refs))
      },
      (it, refs) => refs.slice(0, MOST_ASKED).some((ref) => isStroked(it.doc.node(ref))),
    ),
  } satisfies Hooks['commands'])
}
