import { hasNoOwnPaint, isFrame, isText, type LayerKind } from '../document/layer-kinds.ts'
import { t } from '../i18n/index.ts'
import { createDefaultEffect } from '../look/effects.ts'
import { createDefaultLayoutGuide } from '../look/layout-guides.ts'
import { GREY_FILL } from '../look/new-layer-defaults.ts'
import { type NodeChange, TEXT_STYLE_FIELDS } from '../schema/index.ts'
import { type Id, idText } from '../variables/values.ts'

/**
 * Styles, which are named sets of properties that layers refer to. A layer can have one style in each slot, for example
 * one for its fill and one for its stroke.
 */

export const STYLE_KINDS = ['FILL', 'TEXT', 'EFFECT', 'GRID'] as const
export type StyleKind = (typeof STYLE_KINDS)[number]

export type StyleSlot = 'fill' | 'stroke' | 'text' | 'effect' | 'grid'
export type StyleField =
  'styleIdForFill' | 'styleIdForStrokeFill' | 'styleIdForText' | 'styleIdForEffect' | 'styleIdForGrid'

export const STYLE_SLOT: Readonly<Record<StyleSlot, { kind: StyleKind; field: StyleField }>> = {
  fill: { kind: 'FILL', field: 'styleIdForFill' },
  stroke: { kind: 'FILL', field: 'styleIdForStrokeFill' },
  text: { kind: 'TEXT', field: 'styleIdForText' },
  effect: { kind: 'EFFECT', field: 'styleIdForEffect' },
  grid: { kind: 'GRID', field: 'styleIdForGrid' },
}
export const STYLE_SLOTS = Object.keys(STYLE_SLOT) as StyleSlot[]

export const STYLE_KIND_SINGULAR: Readonly<Record<StyleKind, string>> = {
  FILL: 'Color style',
  TEXT: 'Text style',
  EFFECT: 'Effect style',
  GRID: 'Layout guide style',
}

export const STYLE_NODE_TYPE: Readonly<Record<StyleKind, 'TEXT' | 'ROUNDED_RECTANGLE'>> = {
  FILL: 'ROUNDED_RECTANGLE',
  TEXT: 'TEXT',
  EFFECT: 'ROUNDED_RECTANGLE',
  GRID: 'ROUNDED_RECTANGLE',
}

/** The fields of a layer that a style in each slot sets. */
export const FIELDS_BY_STYLE_SLOT: Readonly<Record<StyleSlot, readonly (keyof NodeChange)[]>> = {
  fill: ['fillPaints'],
  stroke: ['strokePaints'],
  text: TEXT_STYLE_FIELDS,
  effect: ['effects'],
  grid: ['layoutGrids'],
}

type Fields = Partial<NodeChange>

export const isStyleNode = (node: { styleType?: string }) => STYLE_KINDS.includes(node.styleType as StyleKind)

/** Returns the id of a layer's style in a slot, or null if it has none. An empty reference also means none. */
export function styleIdOf(node: { [K in StyleField]?: unknown }, slot: StyleSlot): string | null {
  return idText((node[STYLE_SLOT[slot].field] as { guid?: Id } | undefined)?.guid)
}

/** Whether a style in this slot has any effect on a layer of this kind. */
export function canHaveStyle(kind: LayerKind, slot: StyleSlot): boolean {
  switch (slot) {
    case 'text':
      return isText(kind.type)
    case 'grid':
      return isFrame(kind)
    case 'effect':
      return kind.type !== 'SECTION'
    default:
      return !hasNoOwnPaint(kind)
  }
}

export function layerFieldsFromStyle(style: Fields, slot: StyleSlot): Fields {
  switch (slot) {
    case 'fill':
      return { fillPaints: style.fillPaints ?? [] }
    case 'stroke':
      return { strokePaints: style.fillPaints ?? [] }
    case 'effect':
      return { effects: style.effects ?? [] }
    case 'grid':
      return { layoutGrids: style.layoutGrids ?? [] }
    case 'text':
      return pickFields(style, TEXT_STYLE_FIELDS)
  }
}

/**
 * Returns the fields of a new style. They are copied from `sourceNode` if that layer has any of this kind. Otherwise
 * they are defaults.
 */
export function createStyleFields(kind: StyleKind, sourceNode?: Fields | null): Fields {
  switch (kind) {
    case 'FILL': {
      if (sourceNode?.fillPaints?.length) return { fillPaints: sourceNode.fillPaints }
      return { fillPaints: [GREY_FILL] }
    }
    case 'EFFECT':
      if (sourceNode?.effects?.length) return { effects: sourceNode.effects }
      return { effects: [createDefaultEffect()] as Fields['effects'] }
    case 'GRID':
      if (sourceNode?.layoutGrids?.length) return { layoutGrids: sourceNode.layoutGrids }
      return { layoutGrids: [createDefaultLayoutGuide()] as Fields['layoutGrids'] }
    case 'TEXT':
      return {
        fontName: { family: 'Inter', style: 'Regular', postscript: '' },
        fontSize: 12,
        lineHeight: { value: 100, units: 'PERCENT' },
        letterSpacing: { value: 0, units: 'PERCENT' },
        ...pickFields(sourceNode ?? {}, TEXT_STYLE_FIELDS),
        textData: { characters: 'Ag' },
      }
  }
}

/** Returns the font size and the line height as a short text: "14/150%", "32/40" or "12/Auto". */
export function formatSizeAndLineHeight(node: Fields): string {
  const short = (value: number) => String(Math.round(value * 100) / 100)
  const { value = 100, units = 'PERCENT' } = node.lineHeight ?? {}
  const size = short(node.fontSize ?? 12)
  if (units === 'PERCENT' && value === 100) return `${size}/${t('Auto')}`
  if (units === 'PIXELS') return `${size}/${short(value)}`
  return `${size}/${Math.round(units === 'RAW' ? value * 100 : value)}%`
}

function pickFields(node: Fields, fields: readonly (keyof NodeChange)[]): Fields {
  const found: Record<string, unknown> = {}
  for (const field of fields) if (node[field] != null) found[field] = node[field]
  return found
}
