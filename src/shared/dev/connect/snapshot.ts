import type { GuidText } from '../../schema/index.ts'

export interface SnapshotProperty {
  type: string
  value: boolean | string | null
  /** The first layer to which the property is bound. */
  layer: GuidText | null
}
/** The inspected layer and its children as plain data, for use in templates. */
export interface ComponentSnapshot {
  id: GuidText
  name: string
  type: string
  visible: boolean
  children: ComponentSnapshot[]
  text?: string
  props?: Record<string, SnapshotProperty>
  mainName?: string
  /** Key of the mapping that applies to this layer. */
  mapping?: string
}
export const MAX_SNAPSHOT_NODES = 2000
export const MAX_SNAPSHOT_DEPTH = 40

export function findSnapshotNode(root: ComponentSnapshot, id: string): ComponentSnapshot | null {
  if (root.id === id) return root
  for (const child of root.children) {
    const found = findSnapshotNode(child, id)
    if (found) return found
  }
  return null
}

/** Returns all instances inside a layer. An outer instance comes before the instances inside it. */
export const findInstances = (node: ComponentSnapshot): ComponentSnapshot[] =>
  node.children.flatMap((child) => [...(child.type === 'INSTANCE' ? [child] : []), ...findInstances(child)])

interface Property {
  name: string
  type: string
  value: unknown
  defaultValue: unknown
  boundLayers?: readonly string[]
}
export function snapshotPropertiesOf({
  properties,
}: {
  properties: readonly Property[]
}): Record<string, SnapshotProperty> {
  const props: Record<string, SnapshotProperty> = {}
  for (const { name, type, value, defaultValue, boundLayers } of properties) {
    const held = value ?? defaultValue
    props[name] = {
      type,
      value: typeof held === 'boolean' || typeof held === 'string' ? held : null,
      layer: boundLayers?.[0] ?? null,
    }
  }
  return props
}

const runs = (name: string) => name.match(/[a-z\d]+/gi) ?? []
const capital = (word: string) => word[0].toUpperCase() + word.slice(1)

/** Converts the name of a component property to an identifier: "Has icon#12:3" becomes `hasIcon`. */
export function toPropertyIdentifier(name: string): string {
  const [first, ...rest] = runs(name.split('#', 1)[0])
  if (!first) return 'prop'
  const key = first[0].toLowerCase() + first.slice(1) + rest.map(capital).join('')
  return /^\d/.test(key) ? `_${key}` : key
}
/** Converts the name of a component to an identifier: "Buttons/primary button" becomes `PrimaryButton`. */
export const toComponentIdentifier = (name: string): string =>
  runs(name.slice(name.lastIndexOf('/') + 1))
    .map(capital)
    .join('') || 'Component'
