// Converts layers for other programs. Fields that only this application has are removed, and default values that the
// others need are written out.
import {
  AUTO_LAYOUT_FIELDS,
  DEFAULTS,
  IDENTITY_MATRIX,
  type NodeChange,
  OUR_ENUM_VALUES,
  OUR_NODE_FIELDS,
  type TextData,
} from '../schema/index.ts'
import { convertDeviceForExport } from './export-devices.ts'

const OUR_TRIGGERS: ReadonlySet<string> = new Set(OUR_ENUM_VALUES.InteractionType)
const FLOW: ReadonlySet<string> = new Set(AUTO_LAYOUT_FIELDS)

/** Removes prototype triggers that only this application has. Returns the same node if there are none. */
export function removeUnsupportedTriggers(node: NodeChange): NodeChange {
  const kept = node.prototypeInteractions?.filter(
    ({ event }) => !event?.interactionType || !OUR_TRIGGERS.has(event.interactionType),
  )
  if (kept?.length === node.prototypeInteractions?.length) return node
  const { prototypeInteractions, ...rest } = node
  return kept?.length ? { ...node, prototypeInteractions: kept } : rest
}

/**
 * Removes auto layout from sections. Other programs don't support it there, and would show a different layout. Returns
 * the same node if there is none.
 */
export function withoutSectionLayout(node: NodeChange): NodeChange {
  if (node.type !== 'SECTION' || !AUTO_LAYOUT_FIELDS.some((name) => name in node)) return node
  return pickFields(node, (name) => !FLOW.has(name))
}

/**
 * Removes our own fields from the overrides of an instance. Overrides that don't change anything afterwards are
 * removed.
 */
function removeUnsupportedFields(overrides: NodeChange[]): NodeChange[] {
  return overrides.flatMap((entry) => {
    const plain = removeUnsupportedTriggers(entry)
    const names = Object.keys(plain)
    const kept = names.filter((name) => !OUR_NODE_FIELDS.has(name))
    if (plain === entry && kept.length === names.length) return [entry]
    if (kept.every((name) => name === 'guidPath')) return []
    return [pickFields(plain, (name) => !OUR_NODE_FIELDS.has(name))]
  })
}

function pickFields(node: NodeChange, keep: (name: string) => boolean): NodeChange {
  return Object.fromEntries(Object.entries(node).filter(([name, value]) => value != null && keep(name)))
}

const PLAIN_LINE = {
  lineType: 'PLAIN',
  styleId: 0,
  indentationLevel: 0,
  sourceDirectionality: 'AUTO',
  listStartOffset: 0,
  isFirstLineOfList: false,
} as const

/** Adds the list of lines to a text that has none, with one plain record for each paragraph. */
export function addMissingLineRecords(textData: TextData | undefined): TextData {
  if (textData?.lines?.length) return textData
  const characters = textData?.characters ?? ''
  return { ...textData, characters, lines: characters.split('\n').map(() => ({ ...PLAIN_LINE })) }
}

/** Converts one layer, as described above. */
export function convertNodeForExport(sourceNode: NodeChange): NodeChange {
  const node = pickFields(
    withoutSectionLayout(removeUnsupportedTriggers(sourceNode)),
    (name) => !OUR_NODE_FIELDS.has(name),
  )
  if (node.symbolData?.symbolOverrides) {
    const symbolOverrides = removeUnsupportedFields(node.symbolData.symbolOverrides)
    node.symbolData = { ...node.symbolData, symbolOverrides }
  }
  if (node.derivedSymbolData) node.derivedSymbolData = removeUnsupportedFields(node.derivedSymbolData)
  if (node.type === 'VARIABLE' || node.type === 'VARIABLE_SET') return node
  if (node.prototypeDevice) node.prototypeDevice = convertDeviceForExport(node.prototypeDevice)
  return {
    ...exportedDefaultsOf(node),
    ...node,
    ...(node.type === 'TEXT' && { textData: addMissingLineRecords(node.textData) }),
  }
}

/**
 * Returns the values that missing fields have in this application. In other programs, the defaults may be different.
 */
function exportedDefaultsOf({ type }: NodeChange): NodeChange {
  const layer: NodeChange = { visible: true, opacity: 1, transform: IDENTITY_MATRIX }
  if (type === 'DOCUMENT' || type === 'CANVAS') {
    return { ...layer, strokeWeight: 0, strokeAlign: 'CENTER', strokeJoin: 'BEVEL' }
  }
  const shape: NodeChange = {
    ...layer,
    size: { x: 0, y: 0 },
    strokeWeight: 1,
    strokeAlign: 'INSIDE',
    strokeJoin: 'MITER',
  }
  if (type !== 'TEXT') return shape
  const { fontName, fontSize, lineHeight, letterSpacing } = DEFAULTS.NodeChange
  return {
    ...shape,
    fontName,
    fontSize,
    lineHeight,
    letterSpacing,
    textAlignHorizontal: 'LEFT',
    textAlignVertical: 'TOP',
  }
}
