import {
  type DefLike,
  defaultVariantByPosition,
  formatVariantName,
  parseVariantName,
  toVariantSpecs,
  type VariantValuePair,
  variantValues,
} from '../../src/shared/components/variants.ts'
import { isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import { idText } from '../../src/shared/variables/values.ts'
import type { DocNode } from '../doc/node.ts'
import type { ChangeLog } from '../hooks.ts'
import type { NodeChange } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { extractMergedProperties } from './commands/merge-properties.ts'
import { componentSetOf, variantsIn } from './main-components.ts'

/**
 * Updates components that were moved into or out of a component set. In a set, a component becomes a variant and uses
 * the set's properties. Outside a set, the properties are stored in the component itself. This runs at the end of an
 * undo step, because a component can be dragged across several sets.
 */
export function updateVariantMembership(write: Write, changes: ChangeLog) {
  const moved: [main: DocNode, from: DocNode | null][] = []
  changes.forEach(({ created, removed, before }, main) => {
    if (main.type !== 'SYMBOL' || !before.parentIndex || created || removed) return
    const from = before.parentIndex.guid
    if (!main.rec.isSoftDeleted && guidKey(from) !== main.parent?.key)
      moved.push([main, write.doc.node(from)])
  })
  for (const [main, from] of moved) {
    const set = isComponentSet(main.parent) ? main.parent! : null
    if (set && isVariantOf(main, set)) continue
    detachFromSet(write, main, from)
    if (set) makeVariantOf(write, main, set)
  }
}

function isVariantOf({ rec }: DocNode, set: DocNode): boolean {
  const first = idText(rec.variantPropSpecs?.[0]?.propDefId)
  return !!first && !!set.rec.componentPropDefs?.some(({ id }) => idText(id) === first)
}

/**
 * Turns a variant that left its set into a separate component. It gets a copy of the set's properties, because its
 * layers and instances use them.
 */
export function detachFromSet(write: Write, main: DocNode, formerSet: DocNode | null = null, name?: string) {
  const property = idText(main.rec.variantPropSpecs?.[0]?.propDefId)
  const set = isComponentSet(formerSet)
    ? formerSet
    : property && assetRegistryOf(write.doc).nodeDefiningProperty(property)
  if (!property || !set) return
  write.set(main, {
    name: name ?? nameOutsideSet(main, set),
    variantPropSpecs: undefined,
    componentPropDefs: nonVariantProperties(set),
  })
}

const nameOutsideSet = ({ rec }: DocNode, set: DocNode) =>
  [set.rec.name, ...(rec.variantPropSpecs ?? []).map(({ value }) => value)].join('/')

const nonVariantProperties = (set: DocNode) =>
  set.rec.componentPropDefs?.filter(({ type }) => type !== 'VARIANT')

/**
 * Returns the name and properties that a variant needs to be a separate component when it is copied to another file
 * without its set. Its variant values are kept, so that it can return to the set. Returns null for a component that
 * isn't a variant.
 */
export function fieldsOutsideSet(main: DocNode): Partial<NodeChange> | null {
  const set = componentSetOf(main)
  if (set === main || !main.rec.variantPropSpecs?.length) return null
  return { name: nameOutsideSet(main, set), componentPropDefs: nonVariantProperties(set) ?? [] }
}

/**
 * Updates the name and properties of a component that was copied without its component set, depending on whether the
 * copy is a variant now. `originalParent` is the parent of the original, if that is in this file.
 */
export function updateVariantMembershipOfCopy(write: Write, main: DocNode, originalParent: DocNode | null) {
  const set = isComponentSet(main.parent) ? main.parent : null
  const { name, variantPropSpecs, componentPropDefs } = main.rec
  if (variantPropSpecs && componentPropDefs) {
    // ids in different files can be equal, so also compare the name to find out whether the variant belongs to this set
    if (set && isVariantOf(main, set) && nameOutsideSet(main, set) === name) {
      const values = variantValues(main.rec, set.rec.componentPropDefs as readonly DefLike[])
      write.set(main, { name: formatVariantName(values), componentPropDefs: undefined })
      return
    }
    write.set(main, { variantPropSpecs: undefined })
  } else if (set && set === originalParent) return
  else if (variantPropSpecs) {
    // a copy that doesn't contain the properties itself can only take them from the original's component set
    if (!originalParent) return
    detachFromSet(write, main, originalParent)
  }
  if (set) makeVariantOf(write, main, set)
}

/**
 * Turns a component into a variant of a set. Its values for the variant properties are taken from its name, and missing
 * ones from the default variant.
 */
function makeVariantOf(write: Write, main: DocNode, set: DocNode) {
  const known = set.rec.componentPropDefs ?? []
  const properties = known.flatMap(({ type, name }) => (type === 'VARIANT' && name ? [name] : []))
  if (properties.length === 0) return
  const others = variantsIn(set).filter((each) => each !== main)
  const model = defaultVariantByPosition(others.map(({ rec }) => rec))
  const usual = model ? variantValues(model, known as readonly DefLike[]) : new Map<string, string>()
  const name = main.rec.name ?? ''
  const own = new Map(parseVariantName(name))
  if (!own.size) {
    const words = name.startsWith(`${set.rec.name}/`) ? name.slice(set.rec.name!.length + 1) : name
    const parts = words.split('/').map((part) => part.replace(/[\s,=]+/g, ' ').trim())
    for (const [i, value] of parts.slice(-properties.length).entries())
      if (value) own.set(properties[i]!, value)
  }
  const pairs = properties.map(
    (each): VariantValuePair => [each, own.get(each) ?? usual.get(each) ?? 'Default'],
  )
  const defs = extractMergedProperties(write, [main], known)
  if (defs.length > known.length) write.set(set, { componentPropDefs: defs })
  write.set(main, { name: formatVariantName(pairs), variantPropSpecs: toVariantSpecs(defs, pairs) })
}
