/*
 * Builds a constant document that exercises component features: a button with a text and a boolean
 * property, a chip set with two variants, and three instances. Small builders produce plain node
 * objects, and the document lists them as one flat array in which parent ids and sort keys express
 * the tree. Properties, variants and instances refer to each other by id strings alone, so an id
 * must be changed in all its places together.
 */
import type { EngineMessage, EngineNodeChange } from '../../../shared/schema/index.ts'
import {
  createDocumentMessage,
  createInternalPage,
  createNode,
  createPage,
  createRoot,
  solidFill,
  sortKeyAt,
  translateTo,
} from './node-builders.ts'

/**
 * The offset keeps property ids far above the small layer ids, so the two can't clash. For
 * example, propertyId(1) gives "1:2147483393". Local numbers up to 255 still fit in a signed
 * 32-bit integer.
 */
const propertyId = (local: number) => `1:${0x7fffff00 + local}`
const textValue = (characters: string) => ({ characters })
/**
 * Binds one field of a layer to a component property. The defId must equal the id of an entry in
 * the componentPropDefs of the component around the layer, as with ICON and LABEL in the button.
 */
const propertyReference = (variableField: string, resolvedDataType: string, defId: string) => ({
  variableField,
  variableData: { dataType: 'PROP_REF', resolvedDataType, value: { propRefValue: { defId } } },
})

const PURPLE = 0x9747ff
const LABEL = propertyId(1)
const ICON = propertyId(2)
/**
 * Used twice for the chips: the frame 2:10 defines the property under this id, and the variants
 * state their value for it.
 */
const SIZE = propertyId(3)

/**
 * The index becomes the sort key, so siblings need different indexes to have a definite order. The
 * other fields are spread last and would replace guid or parentIndex if they contained them.
 */
const createChild = (guid: string, parent: string, i: number, fields: object): EngineNodeChange =>
  createNode({ guid, parentIndex: { guid: parent, position: sortKeyAt(i) }, ...fields })

/**
 * The extra fields are spread last, so a caller can add to the defaults or replace them. The
 * button uses this to bind its label to the LABEL property.
 */
const createLabel = (
  guid: string,
  parentId: string,
  childIndex: number,
  characters: string,
  color: number,
  extraFields: object = {},
) =>
  createChild(guid, parentId, childIndex, {
    type: 'TEXT',
    name: 'Label',
    transform: translateTo(16, 12),
    size: { x: 50, y: 17 },
    textData: textValue(characters),
    textAutoResize: 'WIDTH_AND_HEIGHT',
    fontName: { family: 'Inter', style: 'Medium', postscript: '' },
    fontSize: 14,
    fillPaints: solidFill(color),
    ...extraFields,
  })

/**
 * The component's own size of 120 by 40 is repeated in the calls that create its instances, so a
 * change here needs the same change there.
 */
const BUTTON = {
  size: { x: 120, y: 40 },
  fillPaints: solidFill(0x0d99ff),
  cornerRadius: 8,
  stackMode: 'HORIZONTAL',
  stackSpacing: 8,
  stackHorizontalPadding: 16,
  stackVerticalPadding: 12,
  stackPaddingRight: 16,
  stackPaddingBottom: 12,
  stackPrimaryAlignItems: 'CENTER',
  stackCounterAlignItems: 'CENTER',
}

/**
 * Returns the variant and its label, to be spread into the node list. The label's id is the
 * variant's id with a 1 added, so "2:11" gets "2:111". The name serves as the property value as
 * well, and the first variant's name must stay equal to the set's initial value "Small". Half the
 * height as corner radius gives round ends: 14 for a height of 28.
 */
const createChipVariant = (
  guid: string,
  childIndex: number,
  name: string,
  [w, h]: [number, number],
  x: number,
): EngineNodeChange[] => [
  createChild(guid, '2:10', childIndex, {
    type: 'SYMBOL',
    name: `Size=${name}`,
    transform: translateTo(x, 20),
    size: { x: w, y: h },
    fillPaints: solidFill(0xe5f4ff),
    cornerRadius: h / 2,
    stackMode: 'HORIZONTAL',
    stackPrimarySizing: 'FIXED',
    stackPrimaryAlignItems: 'CENTER',
    stackCounterAlignItems: 'CENTER',
    variantPropSpecs: [{ propDefId: SIZE, value: name }],
  }),
  createLabel(`${guid}1`, guid, 0, name, 0x0d99ff),
]

/**
 * An instance holds no child layers here, just the id of its component or variant. Overrides come
 * in through the last argument, as in 3:2, which changes the label and turns the icon off.
 */
const createInstance = (
  guid: string,
  childIndex: number,
  x: number,
  y: number,
  symbolID: string,
  size: [number, number],
  more = {},
) =>
  createChild(guid, '0:1', childIndex, {
    type: 'INSTANCE',
    name: 'Instance',
    transform: translateTo(x, y),
    size: { x: size[0], y: size[1] },
    symbolData: { symbolID },
    ...more,
  })

/** A document with a component that has properties, a set of variants, and instances that override them. */
export const COMPONENTS_DOCUMENT: EngineMessage = createDocumentMessage([
  createRoot(),
  createPage('0:1', 'Page 1', 0),
  createInternalPage(),
  createChild('2:1', '0:1', 0, {
    type: 'SYMBOL',
    name: 'Button',
    transform: translateTo(0, 0),
    ...BUTTON,
    componentPropDefs: [
      {
        id: LABEL,
        name: 'Label',
        type: 'TEXT',
        initialValue: { textValue: textValue('Button') },
        sortPosition: 'a',
      },
      { id: ICON, name: 'Icon', type: 'BOOL', initialValue: { boolValue: true }, sortPosition: 'b' },
    ],
  }),
  createChild('2:2', '2:1', 0, {
    type: 'ELLIPSE',
    name: 'Icon',
    transform: translateTo(16, 12),
    size: { x: 16, y: 16 },
    fillPaints: solidFill(0xffffff),
    parameterConsumptionMap: { entries: [propertyReference('VISIBLE', 'BOOLEAN', ICON)] },
  }),
  createLabel('2:3', '2:1', 1, 'Button', 0xffffff, {
    parameterConsumptionMap: { entries: [propertyReference('TEXT_DATA', 'TEXT_DATA', LABEL)] },
  }),
  createChild('2:10', '0:1', 1, {
    type: 'FRAME',
    name: 'Chip',
    isStateGroup: true,
    transform: translateTo(0, 100),
    size: { x: 264, y: 76 },
    strokePaints: solidFill(PURPLE),
    strokeWeight: 1,
    dashPattern: [10, 5],
    cornerRadius: 5,
    componentPropDefs: [
      {
        id: SIZE,
        name: 'Size',
        type: 'VARIANT',
        initialValue: { textValue: textValue('Small') },
        sortPosition: 'a',
      },
    ],
  }),
  ...createChipVariant('2:11', 0, 'Small', [80, 28], 20),
  ...createChipVariant('2:12', 1, 'Large', [104, 36], 130),
  createInstance('3:1', 2, 320, 0, '2:1', [120, 40]),
  createInstance('3:2', 3, 320, 60, '2:1', [120, 40], {
    componentPropAssignments: [
      { defID: LABEL, value: { textValue: textValue('Save changes') } },
      { defID: ICON, value: { boolValue: false } },
    ],
  }),
  createInstance('3:3', 4, 320, 120, '2:12', [104, 36]),
])
