import type { IconName } from '../../design/index.ts'

/** The fields of an asset that decide which icon it gets. */
export interface AssetIconFields {
  kind: string
  styleType?: string
  resolvedType?: string
}

const ICON_BY_KIND: Readonly<Record<string, IconName>> = {
  COMPONENT: '16.component',
  COMPONENT_SET: '16.component.set',
  VARIABLE_COLLECTION: '16.variable',
}
const ICON_BY_VARIABLE_TYPE: Readonly<Record<string, IconName>> = {
  COLOR: '16.variable.color',
  BOOLEAN: '16.variable.boolean',
  STRING: '16.text',
}
const ICON_BY_STYLE_TYPE: Readonly<Record<string, IconName>> = {
  TEXT: '16.text',
  EFFECT: '16.design',
  GRID: '16.frame',
}

/** Returns the icon for an asset's type, or null if the type has none. */
export function assetIcon({ kind, styleType = '', resolvedType = '' }: AssetIconFields): IconName | null {
  if (kind === 'VARIABLE') return ICON_BY_VARIABLE_TYPE[resolvedType] ?? '16.number'
  if (kind === 'STYLE') return ICON_BY_STYLE_TYPE[styleType] ?? '16.variable.color'
  return ICON_BY_KIND[kind] ?? null
}
