import type {
  ComponentPropAssignment,
  ComponentPropDef,
  ComponentPropValue,
  NodeChange,
  VariableData,
} from '../../src/shared/schema/index.ts'
import { parseGuid } from '../../src/shared/schema/index.ts'
import { idText } from '../../src/shared/variables/values.ts'

export type PropertyValue = { value?: ComponentPropValue; varValue?: VariableData }

/** Returns an instance's property values with one of them replaced, or removed if `value` is null. */
export function withPropertyValue(
  assignments: readonly ComponentPropAssignment[] | undefined,
  propertyId: string,
  value: PropertyValue | null,
): ComponentPropAssignment[] {
  const list = assignments ?? []
  const at = list.findIndex(({ defID }) => idText(defID) === propertyId)
  if (!value) return list.filter((_, i) => i !== at)
  const assignment = { defID: parseGuid(propertyId), ...value }
  return at < 0 ? [...list, assignment] : list.with(at, assignment)
}

interface PropertyWrite {
  /** The id of the component property. */
  id: string
  value: ComponentPropValue
}

/**
 * Splits a write to a layer into values for the component properties that control the layer, and the remaining fields.
 * Only considers properties in `defs`, which are those of the surrounding component. `shownText` is the text that the
 * layer shows; writing the same text again changes no property.
 */
export function splitPropertyWrites(
  rec: Readonly<NodeChange>,
  fields: Partial<NodeChange>,
  defs: readonly ComponentPropDef[] = [],
  shownText?: string,
): { props: PropertyWrite[]; rest: Partial<NodeChange> } {
  const props: PropertyWrite[] = []
  let rest = fields
  for (const { variableField, variableData } of rec.parameterConsumptionMap?.entries ?? []) {
    const id = idText(variableData?.value?.propRefValue?.defId)
    if (!id || !defs.some((def) => idText(def.id) === id)) continue
    if (variableField === 'VISIBLE' && 'visible' in fields) {
      const { visible, ...others } = rest
      props.push({ id, value: { boolValue: visible !== false } })
      rest = others
    } else if (variableField === 'TEXT_DATA' && fields.textData) {
      const { textData, name, ...others } = rest
      const { characters = '' } = textData!
      if (characters !== shownText) props.push({ id, value: textToPropertyValue(characters, variableData) })
      rest = others
      if (name !== undefined && !('textData' in fields && rec.autoRename)) rest = { ...others, name }
    } else if (variableField === 'OVERRIDDEN_SYMBOL_ID' && fields.overriddenSymbolID) {
      const { overriddenSymbolID, ...others } = rest
      props.push({ id, value: { guidValue: overriddenSymbolID } })
      rest = others
    }
  }
  return { props, rest }
}

function textToPropertyValue(characters: string, data: VariableData | undefined): ComponentPropValue {
  if (data?.resolvedDataType !== 'FLOAT') return { textValue: { characters } }
  const number = Number(characters)
  return { floatValue: Number.isFinite(number) ? number : 0 }
}
