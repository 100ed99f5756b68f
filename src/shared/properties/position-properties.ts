import { isAutoLayoutMode, isText } from '../document/layer-kinds.ts'
import { makeFlexibleTracksHug } from '../geometry/grid-tracks.ts'
import { IDENTITY_MATRIX, type Matrix, rotation, roundRotation } from '../geometry/matrix.ts'
import { changeSizeLimit, hugsContent, type Sizing, sizingChanges, sizingOf } from '../geometry/sizing.ts'
import { type Layer, type LayerProperty, rejectValue, requireNumber, requireOneOf } from './property.ts'

type Axis = 'x' | 'y'
const transformOf = ({ transform }: Layer): Matrix => transform ?? IDENTITY_MATRIX

const positionProperty = (part: 'm02' | 'm12'): LayerProperty => ({
  fields: ['transform'],
  read: (node) => transformOf(node)[part],
  toFields: (value, { node }) => ({ transform: { ...transformOf(node), [part]: requireNumber(value) } }),
})

/** Returns a layer's rotation in degrees. Positive values are anticlockwise. */
const rotationDegreesOf = (node: Layer) => {
  const { m00, m10 } = transformOf(node)
  return (Math.atan2(-m10, m00) * 180) / Math.PI + 0
}
/** Rotates a layer around its top left corner, so that x and y don't change. */
const rotationProperty: LayerProperty = {
  fields: ['transform'],
  read: rotationDegreesOf,
  toFields(value, { node }) {
    if (value === rotationDegreesOf(node)) return {}
    const { m00, m01, m02, m10, m11, m12 } = transformOf(node)
    // mirrored layers stay mirrored
    const side = m00 * m11 - m01 * m10 < 0 ? -1 : 1
    const to = rotation((-requireNumber(value) * Math.PI) / 180)
    return { transform: roundRotation({ ...to, m01: to.m01 * side, m11: to.m11 * side, m02, m12 }) }
  },
}

/** Width or height of a layer. A text whose size is set no longer adapts to its content in that direction. */
const lengthProperty = (axis: Axis): LayerProperty => ({
  fields: ['size'],
  read: ({ size }) => size?.[axis] ?? 0,
  toFields(value, { node, spec }) {
    const length = requireNumber(value, axis === 'y' || node.type === 'LINE' ? 0 : 0.01)
    const size = { x: node.size?.x ?? 0, y: node.size?.y ?? 0, [axis]: length }
    const said = spec.textAutoResize ?? spec[axis === 'x' ? 'layoutSizingHorizontal' : 'layoutSizingVertical']
    if (!isText(node.type) || said !== undefined) return { size }
    const now = node.textAutoResize ?? 'NONE'
    const next = axis === 'y' ? 'NONE' : now === 'WIDTH_AND_HEIGHT' ? 'HEIGHT' : now
    return next === now ? { size } : { size, textAutoResize: next }
  },
})

const SIZING_FIELDS = [
  'stackPrimarySizing',
  'stackCounterSizing',
  'type',
  'size',
  'stackMode',
  'textAutoResize',
  'stackChildPrimaryGrow',
  'stackChildAlignSelf',
  'stackPositioning',
  'gridColumns',
  'gridColumnSizes',
  'gridRows',
  'gridRowSizes',
] as const satisfies readonly (keyof Layer)[]

const SIZINGS = ['FIXED', 'HUG', 'FILL'] as const

const sizingProperty = (axis: Axis): LayerProperty => ({
  fields: SIZING_FIELDS,
  around: SIZING_FIELDS,
  read: (node, parent) => sizingOf(node as never, parent as never, axis),
  toFields(value, { node, parent }) {
    const wanted = requireOneOf<Sizing>(value, SIZINGS)
    if (wanted === 'FILL' && !isAutoLayoutMode(parent?.stackMode))
      rejectValue('FILL needs an auto layout parent')
    if (wanted === 'FILL' && node.stackPositioning === 'ABSOLUTE') rejectValue("an absolute layer can't fill")
    if (wanted === 'HUG' && !isAutoLayoutMode(node.stackMode) && !isText(node.type))
      rejectValue('HUG needs an auto layout frame or a text')
    // Nothing is written if the sizing stays the same. A frame that fills its parent may also store that it adapts to
    // its content, and this must not be lost.
    if (node.stackMode !== 'GRID' && sizingOf(node as never, parent as never, axis) === wanted) return {}
    const { node: changes, parent: held } = sizingChanges(node as never, parent as never, axis, wanted)
    const fields = changes as Layer
    // If the parent adapts to this layer, the layer must still adapt to its content. Otherwise the content would be cut
    // off.
    if (held && hugsContent(node as never, axis)) {
      const { stackPrimarySizing: _, stackCounterSizing: _own, textAutoResize: _text, ...filling } = fields
      return filling
    }
    if (wanted !== 'HUG' || node.stackMode !== 'GRID') return fields
    return { ...fields, ...makeFlexibleTracksHug(node, axis === 'x' ? 'columns' : 'rows') }
  },
  schema: { enum: SIZINGS },
})

const sizeLimitProperty = (which: 'min' | 'max', axis: Axis): LayerProperty => {
  const name = which === 'min' ? 'minSize' : 'maxSize'
  return {
    fields: [name],
    read: (node) => node[name]?.value?.[axis] || null,
    toFields(value, { node }) {
      const length = value === null ? null : requireNumber(value, 0)
      const isLeft = (length || null) === (node[name]?.value?.[axis] || null)
      return isLeft ? {} : (changeSizeLimit(node as never, which, axis, length) as Layer)
    },
    schema: { type: ['number', 'null'] },
  }
}

export const POSITION_PROPERTIES = {
  x: positionProperty('m02'),
  y: positionProperty('m12'),
  rotation: rotationProperty,
  width: lengthProperty('x'),
  height: lengthProperty('y'),
  layoutSizingHorizontal: sizingProperty('x'),
  layoutSizingVertical: sizingProperty('y'),
  minWidth: sizeLimitProperty('min', 'x'),
  maxWidth: sizeLimitProperty('max', 'x'),
  minHeight: sizeLimitProperty('min', 'y'),
  maxHeight: sizeLimitProperty('max', 'y'),
} satisfies Record<string, LayerProperty>
