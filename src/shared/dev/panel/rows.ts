import { valueOrDefault } from '../../document/default-values.ts'
import { isAutoLayoutMode, isText } from '../../document/layer-kinds.ts'
import type { Box } from '../../geometry/matrix.ts'
import { t } from '../../i18n/index.ts'
import { isGradient } from '../../look/gradient.ts'
import type { EngineNodeChange, EnginePaint } from '../../schema/index.ts'
import { layerCopiesByStyle } from '../../text/visible-styles.ts'
import { cornerRadiiOf } from '../box.ts'
import { type BoundVariable, type InspectInput, layerSize } from '../inspection.ts'
import { layerPaddingOf } from '../notes.ts'
import { formatPercent, formatPixels, formatShortNumber } from '../numbers.ts'
import { colorToHexCode, formatCssColor, visibleEffects, visiblePaints } from '../paints.ts'
import { typographyOf } from '../type-info.ts'

/** Lists a layer's size, colours, font settings and effects, each with a value to copy. */

export interface ValueRow {
  label?: string
  value: string
  detail?: string
  copy: string
  /** Shown in front of the value: a colour with its opacity from 0 to 1, or an icon. */
  swatch?: { color: string; opacity: number } | 'image' | 'gradient'
}

/** Values for the four sides, clockwise from the top. */
type Sides = readonly [top: number, right: number, bottom: number, left: number]

export interface BoxModel {
  width: number
  height: number
  /** Distances to the parent's edges. Null if the bounds of the layer or its parent are unknown. */
  distances: Sides | null
  border: number
  /** Corner radii, clockwise from the top left. */
  radii: readonly [number, number, number, number]
  padding: Sides
}

export function createBoxModel(
  node: EngineNodeChange,
  layerBox: Box | null,
  parentBox: Box | null,
): BoxModel {
  const { x: width, y: height } = layerSize(node)
  const { tl = 0, tr = 0, br = 0, bl = 0 } = cornerRadiiOf(node) ?? {}
  return {
    width,
    height,
    distances: layerBox &&
      parentBox && [
        layerBox.y - parentBox.y,
        parentBox.x + parentBox.width - layerBox.x - layerBox.width,
        parentBox.y + parentBox.height - layerBox.y - layerBox.height,
        layerBox.x - parentBox.x,
      ],
    border: visiblePaints(node.strokePaints).length ? valueOrDefault(node, 'strokeWeight') : 0,
    radii: [tl, tr, br, bl],
    padding: isAutoLayoutMode(node.stackMode) ? layerPaddingOf(node) : [0, 0, 0, 0],
  }
}

/** Formats a number for the diagram of the layer's box. 0 is shown as a dash that can't be copied. */
export const formatBoxNumber = (value: number): { value: string; copy: string | null } =>
  value ? { value: formatShortNumber(value), copy: formatPixels(value) } : { value: '-', copy: null }
export const sizeAsCss = ({ width, height }: BoxModel): string =>
  `width: ${formatPixels(width)};\nheight: ${formatPixels(height)};`

const KINDS: Readonly<Record<string, string>> = {
  IMAGE: 'Image',
  GRADIENT_LINEAR: 'Linear gradient',
  GRADIENT_RADIAL: 'Radial gradient',
  GRADIENT_ANGULAR: 'Angular gradient',
  GRADIENT_DIAMOND: 'Diamond gradient',
}

function createPaintRow(
  paint: EnginePaint,
  variable: BoundVariable | undefined,
  styleName: string | undefined,
): ValueRow {
  const { type = 'SOLID', color } = paint
  if (type === 'SOLID' && color) {
    const hex = colorToHexCode(color)
    const opacity = (paint.opacity ?? 1) * (color.a ?? 1)
    const name = variable?.name ?? styleName
    const from = variable?.collection && [variable.collection, variable.mode].filter(Boolean).join(' / ')
    const details = [name && hex, opacity < 1 && formatPercent(opacity * 100), from].filter(Boolean)
    return {
      value: name ?? hex,
      ...(details.length && { detail: details.join(' · ') }),
      copy: name ?? hex,
      swatch: { color: hex, opacity },
    }
  }
  const kind = t(KINDS[type] ?? type)
  const stops = isGradient(paint)
    ? (paint.stops ?? [])
        .map((stop) => `${formatCssColor(stop.color)} ${formatPercent(stop.position * 100)}`)
        .join(', ')
    : ''
  return {
    value: styleName ?? kind,
    ...(stops && { detail: stops }),
    copy: stops || kind,
    swatch: type === 'IMAGE' ? 'image' : 'gradient',
  }
}

export interface ColorGroup {
  title: string
  /** For strokes: their thickness, and whether they are inside, centred or outside. */
  about?: string
  rows: ValueRow[]
}

/** Returns the fills and strokes of a layer. For a text, this includes the colours of all its characters. */
export function fillAndStrokeGroups({ node, variables, styles }: InspectInput): ColorGroup[] {
  const rowsOf = (list: 'fillPaints' | 'strokePaints', style: string | undefined) => {
    const keyOf = (look: EngineNodeChange) => JSON.stringify(look[list] ?? [])
    const looks = new Map(layerCopiesByStyle(node).map((look) => [keyOf(look), look]))
    return [...looks].flatMap(([key, look]) => {
      const isOwn = key === keyOf(node)
      return (look[list] ?? []).flatMap((paint, i) => {
        const variable = isOwn ? variables[`${list}[${i}].color`] : undefined
        return paint.visible === false ? [] : createPaintRow(paint, variable, isOwn ? style : undefined)
      })
    })
  }
  const stroke = `${formatPixels(valueOrDefault(node, 'strokeWeight'))} ${valueOrDefault(node, 'strokeAlign').toLowerCase()}`
  return [
    { title: isText(node.type) ? 'Text' : 'Fill', rows: rowsOf('fillPaints', styles.fill) },
    { title: 'Stroke', about: stroke, rows: rowsOf('strokePaints', styles.stroke) },
  ].filter(({ rows }) => rows.length)
}

const capital = (word: string) => word.charAt(0) + word.slice(1).toLowerCase()

interface TypeRow extends ValueRow {
  label: string
  /** The key of this property in `variables`, which contains the variables bound to the layer. */
  target?: string
}

function fontRows(node: EngineNodeChange): TypeRow[] {
  const type = typographyOf(node)
  const row = (label: string, value: string, target?: string, more: Partial<ValueRow> = {}): TypeRow => ({
    label,
    value,
    target,
    copy: value,
    ...more,
  })
  const height = type.lineHeightPx === null ? t('Auto') : formatPixels(type.lineHeightPx)
  const share = (value: number | null) => (value === null ? {} : { detail: formatPercent(value) })
  return [
    row('Font', type.family, 'FONT_FAMILY'),
    row('Weight', String(type.weight), undefined, { detail: type.style }),
    row('Size', formatPixels(type.size), 'FONT_SIZE'),
    row('Line height', height, 'LINE_HEIGHT', {
      ...share(type.lineHeightPercent),
      copy: type.lineHeightPx === null ? 'normal' : height,
    }),
    row(
      'Letter spacing',
      formatPixels(type.letterSpacingPx),
      'LETTER_SPACING',
      share(type.letterSpacingPercent),
    ),
    ...(type.align === 'LEFT'
      ? []
      : [row('Align', t(capital(type.align)), undefined, { copy: type.align.toLowerCase() })]),
  ]
}

const joinDistinct = (values: readonly (string | undefined)[]) =>
  [...new Set(values)].filter(Boolean).join(', ')

/**
 * Returns the font settings of a text. If the characters have different settings, a row lists all values in the order
 * of the text.
 */
export function typographyRows({ node, variables }: InspectInput): ValueRow[] {
  const looks = layerCopiesByStyle(node).map(fontRows)
  return fontRows(node).map(({ label, target, value: own }, i) => {
    const rows = looks.map((look) => look[i]!)
    const variable = target && variables[target]?.name
    const detail = joinDistinct(rows.map((row) => row.detail))
    return {
      label,
      value: joinDistinct(rows.map(({ value }) => (variable && value === own ? variable : value))),
      ...(detail && { detail }),
      copy: joinDistinct(rows.map(({ copy }) => copy)),
    }
  })
}

const EFFECTS: Readonly<Record<string, string>> = {
  DROP_SHADOW: 'Drop shadow',
  INNER_SHADOW: 'Inner shadow',
  FOREGROUND_BLUR: 'Layer blur',
  BACKGROUND_BLUR: 'Background blur',
  NOISE: 'Noise',
  GRAIN: 'Texture',
  GLASS: 'Glass',
}

export const effectRows = (node: EngineNodeChange): ValueRow[] =>
  visibleEffects(node).map(({ type = 'DROP_SHADOW', offset, radius = 0, spread = 0, color }) => {
    const shadow = type === 'DROP_SHADOW' || type === 'INNER_SHADOW'
    const lengths = shadow ? [offset?.x ?? 0, offset?.y ?? 0, radius, spread] : [radius]
    const text = [
      ...lengths.map(formatPixels),
      ...(shadow ? [formatCssColor(color ?? { r: 0, g: 0, b: 0, a: 0.25 })] : []),
    ]
    return { label: EFFECTS[type] ?? type, value: text.join(' '), copy: text.join(' ') }
  })
