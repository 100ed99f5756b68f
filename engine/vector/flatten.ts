import { EMPTY_PATH, type PathData, transformPath } from '../../src/shared/look/path.ts'
import type { NodeChange, Paint } from '../../src/shared/schema/index.ts'
import { IDENTITY, invert, multiply } from '../doc/matrix.ts'
import { outermost } from '../doc/node.ts'
import { combined, simplified, united } from '../geom/ops.ts'
import type { Hooks } from '../hooks.ts'
import type { Instance, Layer, Matrix, Node } from '../kernel.ts'
import { clipsChildren } from '../look/bounds.ts'
import { kit, setKit } from '../look/kit.ts'
import { isGroup, networkOf, outline } from '../look/outline.ts'
import { isShown } from '../look/paints.ts'
import { contentBox, repeatPlaces } from '../look/repeats.ts'
import { hasStroke, inkArea, lineInk } from '../look/stroke.ts'
import { lettersOf } from '../look/text.ts'
import { parentMatrix } from './booleans.ts'
import { fittedFields, joinedNetworks, networkOfPath, transformedNetwork } from './network.ts'
import { StyleTable } from './styles.ts'
import { lookOf, placeOf, targetsOf } from './targets.ts'

/** Cleared when a shape becomes a free path: fields that only shaped it before. */
export const SHAPE_ONLY: Partial<NodeChange> = {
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
  resizeToFit: undefined,
  borderStrokeWeightsIndependent: undefined,
}

/** A painted area, on the way into one common path. */
export interface FlatPart {
  path: PathData
  paints: readonly Paint[]
}

/** All areas that a layer paints, back to front, in the space of `m`'s target; strokes as areas. */
export function flatParts(layer: Layer, m: Matrix, withStrokes = true): FlatPart[] {
  if (!layer.get('visible') || layer.get('type') === 'SLICE') return []
  const place = (path: PathData) => transformPath(path, m)
  const parts: FlatPart[] = []
  const type = layer.get('type')
  const shape = outline(layer)
  if (type === 'TEXT' || type === 'TEXT_PATH') {
    for (const letters of lettersOf(layer)) {
      const path = simplified(kit(), letters.path) ?? letters.path
      parts.push({ path: place(path), paints: letters.paints })
    }
  } else if (!isGroup(layer)) {
    if (shape.regions) {
      for (const r of shape.regions) {
        parts.push({ path: place(r.path), paints: r.style?.fillPaints ?? layer.get('fillPaints') })
      }
    } else if (layer.get('fillPaints').some(isShown) && shape.filled) {
      parts.push({ path: place(shape.fill), paints: layer.get('fillPaints') })
    }
  }
  if (type !== 'BOOLEAN_OPERATION') {
    const places =
      type === 'TRANSFORM' ? repeatPlaces(contentBox(layer), layer.get('transformModifiers')) : [IDENTITY]
    const edge = clipsChildren(layer) ? place(shape.fill) : null
    for (const at of places)
      for (const part of childParts(layer.children, multiply(m, at), edge)) parts.push(part)
  }
  if (withStrokes && !isGroup(layer) && hasStroke(layer)) {
    parts.push({ path: place(lineInk(layer)), paints: layer.get('strokePaints') })
  }
  return parts.filter((p) => p.path.verbs.length > 0)
}

/** What children paint, less what a frame's edge or a mask among them hides. */
function childParts(children: readonly Layer[], m: Matrix, edge: PathData | null): FlatPart[] {
  let seen = edge
  return children.flatMap((child) => {
    const at = multiply(m, child.laid.transform)
    if (child.get('mask') && child.get('visible')) {
      const mask = transformPath(inkArea(child), at)
      seen = edge ? (combined(kit(), mask, edge, 'INTERSECT') ?? mask) : mask
      return []
    }
    const parts = flatParts(child, at)
    if (!seen) return parts
    const within = seen
    return parts
      .map((part) => ({ ...part, path: combined(kit(), part.path, within, 'INTERSECT') ?? part.path }))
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

/** All layers share one stroke, so that the flat path can keep it as a stroke. */
function commonStroke(nodes: readonly Node[]): boolean {
  const simple = (n: Node) =>
    (n.children.length === 0 || n.type === 'BOOLEAN_OPERATION') &&
    n.type !== 'TEXT' &&
    !n.get('strokeBrush') &&
    !n.get('dynamicStrokeSettings')
  return nodes.every((n) => simple(n) && STROKE.every((f) => sameJson(n.get(f), nodes[0].get(f))))
}

function flatten(it: Instance, nodes: readonly Node[]): string[] {
  const top = nodes[nodes.length - 1]
  const parent = top.parent as Node
  const space = invert(parentMatrix(it, top))
  const keepStroke = commonStroke(nodes)
  const styles = new StyleTable(null)
  const ground = top.get('fillPaints')
  const styleOf = (paints: readonly Paint[]): number =>
    sameJson(paints, ground) ? 0 : styles.with(0, { fillPaints: [...paints] })
  const pieces = nodes.flatMap((node) => {
    const m = multiply(space, it.doc.pageMatrix(node))
    const net = keepStroke ? networkOf(node) : null
    if (net && !outline(node).regions) {
      const style = styleOf(node.get('fillPaints'))
      // the layer's radius goes to its points, which keep their ends and handles
      const own = new StyleTable(node)
      const point = (old: number) =>
        styles.with(0, { cornerRadius: node.get('cornerRadius') || undefined, ...own.entry(old) })
      return [
        {
          net: transformedNetwork(net, m),
          styleOf: (old: number, region: boolean) => (region ? style : point(old)),
        },
      ]
    }
    const open = keepStroke && !outline(node).filled ? outline(node).line : EMPTY_PATH
    const parts = flatParts(node, m, !keepStroke)
    if (open.verbs.length) return [{ net: networkOfPath(transformPath(open, m), false) }]
    if (parts.length === 0 && keepStroke)
      return [{ net: networkOfPath(transformPath(outline(node).line, m), false) }]
    return parts.map((part) => {
      const style = styleOf(part.paints)
      return { net: networkOfPath(part.path), styleOf: (_: number, region: boolean) => (region ? style : 0) }
    })
  })
  const net = joinedNetworks(pieces)
  if (net.segments.length === 0) it.refuse({ code: 'needs-path' })
  return it.write('Flatten', (write) => {
    const fields = fittedFields(it.doc, net, IDENTITY, styles.used(net))
    const stroke: Partial<NodeChange> = keepStroke ? {} : { strokePaints: [] }
    const plain =
      top.type === 'BOOLEAN_OPERATION' ||
      (top.nodes.length === 0 && top.type !== 'INSTANCE' && top.type !== 'SYMBOL')
    if (nodes.length === 1 && plain) {
      write.set(top, { ...SHAPE_ONLY, ...fields, ...stroke, type: 'VECTOR' })
      for (const operand of [...top.nodes]) write.remove(operand)
      return [top.key]
    }
    const made = write.create(
      parent,
      { ...lookOf(top), ...fields, ...stroke, type: 'VECTOR', name: top.get('name') || 'Vector' },
      placeOf(top) + 1,
    )
    for (const node of nodes) write.remove(node)
    it.select([made.key])
    return [made.key]
  })
}

function outlineStroke(it: Instance, nodes: readonly Node[]): string[] {
  const stroked = nodes.filter((n) => hasStroke(n) && lineInk(n).verbs.length > 0)
  if (stroked.length === 0) it.refuse({ code: 'nothing-to-apply' })
  return it.write('Outline stroke', (write) => {
    const made = stroked.map((node) => {
      const ink = united(kit(), [lineInk(node)]) ?? lineInk(node)
      const fields = fittedFields(it.doc, networkOfPath(ink), node.laid.transform)
      const look: Partial<NodeChange> = {
        ...fields,
        fillPaints: [...node.get('strokePaints')],
        styleIdForFill: node.get('styleIdForStrokeFill'),
        strokePaints: [],
        opacity: node.get('opacity'),
        blendMode: node.get('blendMode'),
      }
      const keeps = node.children.length > 0 || node.get('fillPaints').some(isShown)
      const vector = write.create(
        node.parent as Node,
        { ...look, type: 'VECTOR', name: node.get('name') || 'Vector' },
        placeOf(node) + 1,
      )
      if (keeps) write.set(node, { strokePaints: [], styleIdForStrokeFill: undefined })
      else write.remove(node)
      return vector.key
    })
    it.select(made)
    return made
  })
}

/** Of a large selection the first speak for all. */
const MOST_ASKED = 2000
const isStroked = (node: Node | null) => node !== null && hasStroke(node)

export function installFlatten(hooks: Hooks): void {
  const some = (_it: Instance, refs: readonly string[]) => refs.length > 0
  Object.assign(hooks.commands, {
    FLATTEN: {
      args: '{refs?}',
      label: 'Flatten',
      enabled: some,
      run: (it, _args, refs) => {
        setKit(it.kit)
        return flatten(it, outermost(targetsOf(it, refs)))
      },
    },
    OUTLINE_STROKE: {
      args: '{refs?}',
      label: 'Outline stroke',
      enabled: (it, refs) => refs.slice(0, MOST_ASKED).some((ref) => isStroked(it.doc.node(ref))),
      run: (it, _args, refs) => {
        setKit(it.kit)
        return outlineStroke(it, targetsOf(it, refs))
      },
    },
  } satisfies Hooks['commands'])
}
