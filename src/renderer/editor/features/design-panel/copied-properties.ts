/*
 * Packs copied fills, strokes or effects into a clipboard message, and unpacks them again on
 * paste. Both directions rest on the same two tables: one gives the layer field that holds a
 * section's items, the other the asset type that marks the message. Items are converted to the
 * stored form on the way out and back to the engine form on the way in, so callers only handle
 * engine values.
 */
import {
  DOCUMENT_GUID,
  type EngineNodeChange,
  FIRST_PAGE_GUID,
  IDENTITY_MATRIX,
  INTERNAL_CANVAS_GUID,
  type Message,
  type NodeChange,
  nodeToEngineForm,
  nodeToStoredForm,
  type PasteAssetType,
  parseGuid,
} from '../../../../shared/schema/index.ts'
import type { SelectableList } from '../../panel/selected-rows.ts'

export const FIELD_OF_SECTION = { fill: 'fillPaints', stroke: 'strokePaints', effect: 'effects' } as const
/**
 * Parsing looks a section up by its value here, so no two sections may share an asset type.
 */
const ASSET_TYPE = { fill: 'FILL', stroke: 'STROKE', effect: 'EFFECT' } as const satisfies Record<
  SelectableList,
  PasteAssetType
>

export interface CopiedProperties {
  section: SelectableList
  items: readonly object[]
  /** The key of the file from which the paints or effects were copied. */
  fileKey?: string
}
/**
 * `layers` only reach the message together with a `page`: if that is null, the selection regions
 * stay empty.
 */
interface CopySource {
  layers: readonly string[]
  page: string | null
  fileKey: string | null
}

const CARRIER_LAYER = '1:1'

/**
 * Creates the clipboard message for copied paints or effects. The format can only store them as part of a layer, so the
 * message contains a rectangle that has them.
 */
export function createPropertiesMessage(
  { section, items }: CopiedProperties,
  { layers, page, fileKey }: CopySource,
): Message {
  const made: NodeChange = { phase: 'CREATED', visible: true, opacity: 1, transform: IDENTITY_MATRIX }
  const under = (guid: typeof DOCUMENT_GUID, position: string) => ({ parentIndex: { guid, position } })
  // Spread after `made` below, so the carrier's own fields win over the shared ones, and its guid
  // comes from here.
  const holder = nodeToStoredForm({
    guid: CARRIER_LAYER,
    [FIELD_OF_SECTION[section]]: items,
  } as EngineNodeChange)
  const region = page && {
    parent: parseGuid(page as typeof CARRIER_LAYER),
    nodes: layers.map((ref) => parseGuid(ref as typeof CARRIER_LAYER)),
    focusType: 'NONE' as const,
  }
  return {
    type: 'NODE_CHANGES',
    sessionID: 0,
    pasteID: Math.floor(Math.random() * 2147483647),
    ...(fileKey && { pasteFileKey: fileKey }),
    ...(region && { pastePageId: region.parent }),
    isCut: false,
    pasteEditorType: 'DESIGN',
    clipboardSelectionRegions: region ? [region] : [],
    pasteAssetType: ASSET_TYPE[section],
    nodeChanges: [
      { ...made, guid: DOCUMENT_GUID, type: 'DOCUMENT', name: 'Document' },
      { ...made, guid: FIRST_PAGE_GUID, type: 'CANVAS', name: 'Page 1', ...under(DOCUMENT_GUID, '!') },
      {
        ...made,
        ...holder,
        type: 'ROUNDED_RECTANGLE',
        name: 'Rectangle',
        size: { x: 100, y: 100 },
        strokeJoin: 'BEVEL',
        ...under(FIRST_PAGE_GUID, '!'),
      },
      {
        ...made,
        guid: INTERNAL_CANVAS_GUID,
        type: 'CANVAS',
        name: 'Internal Only Canvas',
        visible: false,
        internalOnly: true,
        ...under(DOCUMENT_GUID, '"'),
      },
    ],
  }
}

/** Reads copied paints or effects from a clipboard message. Returns null if layers were copied instead. */
export function parseCopiedProperties({
  pasteAssetType,
  pasteFileKey,
  nodeChanges = [],
}: Message): CopiedProperties | null {
  // A message without an asset type, or with an unknown one, matches no section and gives null.
  const section = (Object.keys(ASSET_TYPE) as SelectableList[]).find(
    (each) => ASSET_TYPE[each] === pasteAssetType,
  )
  if (!section) return null
  const holder = nodeChanges.find(
    ({ type, phase }) => type !== 'DOCUMENT' && type !== 'CANVAS' && phase !== 'REMOVED',
  )
  // A known asset type without a carrier layer, or with one that lacks the field, gives an empty
  // list rather than null.
  const items = (holder && nodeToEngineForm(holder)[FIELD_OF_SECTION[section]]) ?? []
  return { section, items, ...(pasteFileKey && { fileKey: pasteFileKey }) }
}
