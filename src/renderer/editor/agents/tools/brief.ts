import type { ComponentInfo, Engine, NodeRecord } from '../../../../../engine/index.ts'
import { toolType } from '../../../../shared/agents/schema/index.ts'
import { LONGEST_TOLD } from '../../../../shared/agents/schema/limits.ts'
import { clip } from '../../../../shared/text/clip.ts'

const LONGEST_NAME = 200

/** A layer's name as agents are told it: nobody's text fills all that they can keep in mind. */
export const nameOf = ({ name = '' }: Pick<NodeRecord, 'name'>): string =>
  name.length <= LONGEST_NAME ? name : `${[...name.slice(0, LONGEST_NAME)].slice(0, -1).join('')}…`

export const cutText = (value: unknown): unknown =>
  typeof value === 'string' ? clip(value, LONGEST_TOLD) : value

/** The same for a text, with its length where it is cut. */
export function withoutLongText(described: Record<string, unknown>): Record<string, unknown> {
  const { characters } = described
  return typeof characters === 'string' && characters.length > LONGEST_TOLD
    ? { ...described, characters: cutText(characters), textLength: characters.length }
    : described
}

/** A layer in a line: enough for an agent to name it and to know where it lies. */
export function brief(node: NodeRecord, engine?: Pick<Engine, 'componentInfo'>) {
  const type = toolType(node)
  return {
    id: node.guid,
    name: nameOf(node),
    type,
    x: Math.round(node.transform?.m02 ?? 0),
    y: Math.round(node.transform?.m12 ?? 0),
    width: Math.round(node.size?.x ?? 0),
    height: Math.round(node.size?.y ?? 0),
    ...(engine && type === 'COMPONENT_SET' && componentDefinitions(engine.componentInfo(node.guid))),
  }
}

/** "a text", "an ellipse". */
export function kindOf(node: NodeRecord): string {
  const words = toolType(node).toLowerCase().replaceAll('_', ' ')
  return `${/^[aeiou]/.test(words) ? 'an' : 'a'} ${node.type === 'CANVAS' ? 'page' : words}`
}

/** The properties that a component or a set of them offers to its instances. */
export function componentDefinitions(info: ComponentInfo | null): object {
  if (!info) return {}
  if (info.kind === 'VARIANT')
    return info.variantProperties ? { variantProperties: info.variantProperties } : {}
  if (info.properties.length === 0) return {}
  const variants = info.properties.filter(({ type }) => type === 'VARIANT')
  return {
    componentPropertyDefinitions: Object.fromEntries(
      info.properties.map((property) => {
        const { name, apiName, type, defaultValue, variantOptions = [], preferredValues = [] } = property
        const isVariant = type === 'VARIANT'
        return [
          isVariant ? name : apiName,
          {
            type: type === 'BOOL' ? 'BOOLEAN' : type,
            defaultValue: defaultValue ?? (isVariant ? (variantOptions[0] ?? '') : null),
            ...(isVariant && { variantOptions }),
            ...(preferredValues.length > 0 && { preferredValues }),
          },
        ]
      }),
    ),
    ...(info.kind === 'COMPONENT_SET' && {
      variantGroupProperties: Object.fromEntries(
        variants.map(({ name, variantOptions = [] }) => [name, { values: variantOptions }]),
      ),
    }),
  }
}
