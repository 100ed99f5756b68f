import type { ComponentInfo, Engine, NodeRecord } from '../../../../../engine/index.ts'
import { layerTypeForAgents } from '../../../../shared/agents/schema/index.ts'
import { MAX_SHOWN_TEXT } from '../../../../shared/agents/schema/limits.ts'
import { truncateText } from '../../../../shared/text/truncate.ts'

const MAX_NAME_LENGTH = 200

/** Returns a layer's name for agents. It is shortened, because a very long name would fill the agent's context. */
export const shortNameOf = ({ name = '' }: Pick<NodeRecord, 'name'>): string =>
  name.length <= MAX_NAME_LENGTH ? name : `${[...name.slice(0, MAX_NAME_LENGTH)].slice(0, -1).join('')}…`

export const shortenText = (value: unknown): unknown =>
  typeof value === 'string' ? truncateText(value, MAX_SHOWN_TEXT) : value

/** Shortens a long text in a layer's description, and adds its full length. */
export function shortenLayerText(layerProps: Record<string, unknown>): Record<string, unknown> {
  const { characters } = layerProps
  return typeof characters === 'string' && characters.length > MAX_SHOWN_TEXT
    ? { ...layerProps, characters: shortenText(characters), textLength: characters.length }
    : layerProps
}

/** Returns a short description of a layer, with which an agent can identify and locate it. */
export function summarizeLayer(node: NodeRecord, engine?: Pick<Engine, 'componentInfo'>) {
  const type = layerTypeForAgents(node)
  return {
    id: node.guid,
    name: shortNameOf(node),
    type,
    x: Math.round(node.transform?.m02 ?? 0),
    y: Math.round(node.transform?.m12 ?? 0),
    width: Math.round(node.size?.x ?? 0),
    height: Math.round(node.size?.y ?? 0),
    ...(engine && type === 'COMPONENT_SET' && describeComponentProperties(engine.componentInfo(node.guid))),
  }
}

/** Returns the layer's type with its article, such as "a text" or "an ellipse". */
export function layerTypeWithArticle(node: NodeRecord): string {
  const words = layerTypeForAgents(node).toLowerCase().replaceAll('_', ' ')
  return `${/^[aeiou]/.test(words) ? 'an' : 'a'} ${node.type === 'CANVAS' ? 'page' : words}`
}

/** Returns the properties that a component or component set offers to its instances. */
export function describeComponentProperties(info: ComponentInfo | null): object {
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
