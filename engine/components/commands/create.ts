/*
 * Creates components from layers, combines components into a component set, adds variants and
 * changes their values. A variant's values live in its name as well as in `variantPropSpecs`, so
 * the functions here work on lists of property and value pairs and derive both from them.
 * Combining reads these pairs from the components' names, wraps the components in a set and
 * defines one property for each name found. Adding a variant uses the same path first when the
 * component has no set yet.
 */
import {
  type ArgumentValues,
  anything,
  layerRefs,
  oneOf,
  optional,
  valuesByName,
} from '../../../src/shared/calls/arguments.ts'
import { createPropertyDef } from '../../../src/shared/components/properties.ts'
import {
  formatVariantName,
  parseVariantName,
  toVariantSpecs,
  type VariantValuePair,
} from '../../../src/shared/components/variants.ts'
import { isComponentSet, isInstantiable } from '../../../src/shared/document/layer-kinds.ts'
import { extendBox } from '../../../src/shared/geometry/matrix.ts'
import { type ComponentPropDef, keysBetween } from '../../../src/shared/schema/index.ts'
import { newAssetTime } from '../../assets/keys.ts'
import { movableLayers, requireMovableLayers } from '../../commands/arrange.ts'
import { defineCommand } from '../../commands/command.ts'
import { nextLayerName } from '../../commands/free-name.ts'
import { growToContain, VARIANT_GAP } from '../../commands/free-space.ts'
import { wrapInContainer, wrapInFrame } from '../../commands/structure.ts'
import { isInComponentOrInstance } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import type { Command } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Box } from '../../layer.ts'
import { commonConstraintsOf } from '../../layout/position-fields.ts'
import { setUndoLabel } from '../../variables/asset-lists.ts'
import { closestComponent, propertyOwnerOf, variantsIn } from '../main-components.ts'
import { requireVariantNames, storedLayers } from './common.ts'
import { extractMergedProperties } from './merge-properties.ts'
import { moveOutLeavingInstance } from './move-out-component.ts'

/**
 * Color channels range from 0 to 1, so 0x97 becomes about 0.59.
 */
const PURPLE = { r: 0x97 / 255, g: 0x47 / 255, b: 1, a: 1 }
const SET_STROKE = { type: 'SOLID', color: PURPLE, opacity: 1, visible: true } as const

/**
 * Without a mode, the layers become one component together, as with `SINGLE`.
 */
const CREATE_ARGS = { refs: layerRefs, mode: optional(oneOf('SINGLE', 'MULTIPLE')) }

function createComponents(
  engine: EngineInstance,
  { mode }: ArgumentValues<typeof CREATE_ARGS>,
  layerIds: readonly string[],
): string[] {
  // Layers that are already components or sets are skipped, and the command is refused if no
  // others remain.
  const nodes = requireMovableLayers(engine, layerIds).filter((node) => !isInstantiable(node))
  if (!nodes.length) engine.refuse({ code: 'nothing-to-apply' })
  const apart = mode === 'MULTIPLE'
  setUndoLabel(engine, apart && nodes.length > 1 ? 'Create components' : 'Create component')
  const made = apart
    ? nodes.map((node) => createComponentFrom(engine, [node]))
    : [createComponentFrom(engine, nodes)]
  const created = made.map(({ key }) => key)
  engine.select(created)
  return created
}

/**
 * Auto layout for a component that contains a slot. It lets the component grow with the content that an instance puts
 * into the slot.
 */
const HUG_CONTENT_FIELDS = {
  stackMode: 'VERTICAL',
  stackPrimarySizing: 'RESIZE_TO_FIT',
  stackCounterSizing: 'RESIZE_TO_FIT',
} as const

/**
 * Creates a component from layers. A single frame becomes the component itself; other layers are placed in a new
 * component. A single slot is placed in a new component too, so that it remains a slot.
 */
function createComponentFrom(engine: EngineInstance, nodes: readonly DocNode[]): DocNode {
  const write = engine.steps.write!
  const [only, more] = nodes
  let main: DocNode
  // `more` is undefined for a single layer. A frame is then converted in place and keeps its
  // children, while a slot must be wrapped.
  if (!more && only!.rec.type === 'FRAME' && !only!.rec.isSlot) {
    main = only!
    const group = !!main.rec.resizeToFit
    // Read before the write below. A frame with `resizeToFit` loses that field when it becomes a
    // component, so the size it had in the layout is stored explicitly.
    const size = main.laid.size
    write.set(main, {
      type: 'SYMBOL',
      ...(group && { resizeToFit: undefined, frameMaskDisabled: true, size, ...commonConstraintsOf([main]) }),
    })
  } else
    main = wrapInFrame(engine, nodes, {
      type: 'SYMBOL',
      name: more ? nextLayerName(engine, 'Component') : only!.get('name') || 'Component',
      frameMaskDisabled: true,
      ...(!more && only!.rec.isSlot ? HUG_CONTENT_FIELDS : {}),
    })
  write.set(main, { editInfo: { ...main.rec.editInfo, ...newAssetTime() } })
  // Both ways of making the component can leave it inside another component or an instance, so its
  // parent is checked only now.
  if (isInComponentOrInstance(main.parent!))
    moveOutLeavingInstance(engine, main, closestComponent(main.parent))
  return main
}

/**
 * Derives variant values from the components' names, such as "Size=Small" or "Button/Small", and a name for their
 * component set.
 */
function variantValuesFromNames(components: readonly DocNode[]): {
  name: string
  pairs: VariantValuePair[][]
} {
  const names = components.map(({ rec }) => rec.name ?? '')
  const parsed = names.map(parseVariantName)
  // If every name has the form of a variant name, the properties are the union of all, in the
  // order they first appear. "Size=Small" next to "Size=Large, State=Hover" also gets State with
  // the value "Default".
  if (parsed.every((pairs) => pairs !== null)) {
    const properties = new Set(parsed.flatMap((pairs) => pairs.map(([property]) => property)))
    const pairs = parsed.map((own) =>
      [...properties].map(
        (name): VariantValuePair => [name, own.find(([each]) => each === name)?.[1] ?? 'Default'],
      ),
    )
    return { name: 'Component set', pairs }
  }
  // One name in another form is enough to treat all of them as paths. "," and "=" are replaced by
  // a space, because they would separate properties in the new variant names: "A=B" becomes "A B".
  const parts = names.map((name) => name.split('/').map((part) => part.replace(/\s*[,=]\s*/g, ' ').trim()))
  let common = 0
  // Counts the leading parts that all names share. The check for undefined ends the loop when the
  // first name has no more parts.
  while (parts[0]![common] !== undefined && parts.every((own) => own[common] === parts[0]![common])) common++
  // The longest remainder decides the number of properties. "Button/Small" and
  // "Button/Large/Hover" share one part and leave up to two, so the set is named "Button" and the
  // values are Small with Default, and Large with Hover.
  const most = Math.max(...parts.map((own) => own.length - common))
  // Nothing remains when all paths are equal, which includes a single component. The variants are
  // then numbered: "Default", "Variant 2", "Variant 3".
  if (most <= 0) {
    const pairs = components.map((_, i): VariantValuePair[] => [
      ['Property', i ? `Variant ${i + 1}` : 'Default'],
    ])
    return { name: names[0]!, pairs }
  }
  const pairs = parts.map((own) =>
    Array.from({ length: most }, (_, i): VariantValuePair => {
      // `||` also replaces an empty part, as in a name that ends with "/", so no value is empty.
      return [i ? `Property ${i + 1}` : 'Property', own[common + i] || 'Default']
    }),
  )
  return { name: parts[0]!.slice(0, common).join('/') || 'Component set', pairs }
}

/** Combines components as variants in a new component set. */
export function combineAsVariants(engine: EngineInstance, components: readonly DocNode[]): DocNode {
  const write = engine.steps.write!
  // The names are read before they are overwritten below. `pairs` has the order of `components`,
  // and later steps rely on the shared index.
  const { name, pairs } = variantValuesFromNames(components)
  const set = wrapInContainer(
    engine,
    components,
    {
      type: 'FRAME',
      name,
      isStateGroup: true,
      strokePaints: [SET_STROKE],
      strokeWeight: 1,
      strokeAlign: 'INSIDE',
      dashPattern: [10, 5],
      cornerRadius: 5,
    },
    VARIANT_GAP,
  )
  const properties = [...new Set(pairs.flatMap((own) => own.map(([property]) => property)))]
  // One sort key for each property, so that the definitions keep the order in which the properties
  // were found.
  const keys = keysBetween('', null, properties.length)
  const defs = properties.map((property, i): ComponentPropDef => {
    // The first component's value becomes the default of the property.
    const first = pairs[0]!.find(([each]) => each === property)?.[1] ?? 'Default'
    const def = createPropertyDef('VARIANT', engine.doc.newGuid(), property, {
      textValue: { characters: first },
    })
    return { ...def, sortPosition: keys[i]! }
  })
  // Name and specs are written together from the same pairs, so they agree.
  for (const [i, main] of components.entries())
    write.set(main, { name: formatVariantName(pairs[i]!), variantPropSpecs: toVariantSpecs(defs, pairs[i]!) })
  // The variant properties come first, followed by the definitions that `extractMergedProperties`
  // returns for the components.
  write.set(set, { componentPropDefs: [...defs, ...extractMergedProperties(write, components)] })
  return set
}

/** Copies a component as a new variant. If the component isn't in a set yet, creates one around it. */
function addVariant(engine: EngineInstance, _args: unknown, layerIds: readonly string[]): string[] {
  const write = engine.steps.write!
  const node = storedLayers(engine, layerIds)[0]
  if (!node) engine.refuse({ code: 'nothing-selected' })
  // For a selected set, the last variant is copied; for any other layer, the component around it.
  const main = isComponentSet(node) ? variantsIn(node).at(-1) : closestComponent(node)
  if (!main) engine.refuse({ code: 'not-a-component', name: node.rec.name })
  // A new set also renames `main` to a variant name, which is parsed further down.
  const set = isComponentSet(propertyOwnerOf(main))
    ? propertyOwnerOf(main)
    : combineAsVariants(engine, [main])
  // The set may have just been created, and the layout of its variants is read below.
  engine.updateDerivedState()
  const [copy] = write.copy([main], set, set.nodes.indexOf(main) + 1)
  const defs = set.rec.componentPropDefs ?? []
  const pairs = parseVariantName(main.rec.name ?? '') ?? [['Property', 'Default']]
  const [first] = pairs
  // Only the value of the first property changes in the copy, so only values of that property can
  // collide.
  const taken = new Set(
    variantsIn(set).flatMap(({ rec }) =>
      (parseVariantName(rec.name ?? '') ?? []).flatMap(([property, value]) =>
        property === first![0] ? [value] : [],
      ),
    ),
  )
  // Starts after the number of distinct values and counts up until a name is free. "Default" and
  // "Variant 2" lead to "Variant 3"; "Default" and "Variant 3" start at 3 and lead to "Variant 4".
  let n = taken.size + 1
  while (taken.has(`Variant ${n}`)) n++
  // Changes the pair within `pairs`, from which the name and specs are built below.
  first![1] = `Variant ${n}`
  let lowest: Box | null = null
  // The copy is left out, since its position is still to be found. `main` is always among the
  // others, so `lowest` is not null afterwards.
  for (const { laid } of variantsIn(set).filter((each) => each !== copy))
    lowest = extendBox(lowest, {
      x: laid.transform.m02,
      y: laid.transform.m12,
      width: laid.size.x,
      height: laid.size.y,
    })
  // The copy goes below all other variants, in the column of its source, since only `m12` is
  // replaced. If their common box starts at 20 and is 100 high, it is placed at 120 plus the gap.
  const y = lowest!.y + lowest!.height + VARIANT_GAP
  write.set(copy!, {
    name: formatVariantName(pairs),
    variantPropSpecs: toVariantSpecs(defs, pairs),
    transform: { ...main.laid.transform, m12: y },
  })
  // Must follow the new position, because the set is enlarged to contain the copy there.
  growToContain(write, set, [copy!])
  engine.select([copy!.key])
  return [copy!.key]
}

/**
 * Changes the values of a variant by renaming it, because its name contains them. `setVisibleFields` then updates the
 * variant's `variantPropSpecs`.
 */
function setVariantValuesInName(
  engine: EngineInstance,
  variant: DocNode,
  values: Readonly<Record<string, string>>,
) {
  const pairs = parseVariantName(variant.rec.name ?? '') ?? []
  for (const [property, value] of Object.entries(values)) {
    const pair = pairs.find(([each]) => each === property)
    // A known property keeps its place in the name and a new one is added at the end. With Size
    // set to Large, "Size=Small, State=Hover" becomes "Size=Large, State=Hover".
    if (pair) pair[1] = value
    else pairs.push([property, value])
  }
  engine.steps.write!.setVisibleFields(variant, { name: formatVariantName(pairs) })
}

export const createCommands: Record<string, Command> = {
  CREATE_COMPONENT: defineCommand('Create component', CREATE_ARGS, createComponents, (it, refs) =>
    movableLayers(it, refs).some((node) => !isInstantiable(node)),
  ),
  COMBINE_AS_VARIANTS: defineCommand(
    'Combine as variants',
    { refs: layerRefs },
    (it, _args, refs) => {
      // Components that are already variants of a set are left out rather than refused.
      const mains = storedLayers(it, refs).filter(
        (node) => node.rec.type === 'SYMBOL' && !isComponentSet(node.parent),
      )
      // A set has one parent, so components from several pages can't be combined.
      if (!mains.length || mains.some(({ page }) => page !== mains[0]!.page))
        it.refuse({ code: 'nothing-to-apply' })
      const set = combineAsVariants(it, mains)
      it.select([set.key])
      return [set.key]
    },
    (it, refs) =>
      storedLayers(it, refs).some((node) => node.rec.type === 'SYMBOL' && !isComponentSet(node.parent)),
  ),
  ADD_VARIANT: defineCommand('Add variant', { refs: layerRefs }, addVariant, (it, refs) =>
    storedLayers(it, refs).some(isInstantiable),
  ),
  SET_VARIANT_PROPERTIES: defineCommand(
    'Set property',
    { refs: layerRefs, values: valuesByName(anything(), 'by property') },
    (it, args, refs) => {
      // Only the first layer counts, and it must be directly in a component set.
      const variant = storedLayers(it, refs)[0]
      if (!variant || !isComponentSet(variant.parent))
        it.refuse({ code: 'not-a-component', name: variant?.rec.name })
      // Values may arrive as any type, but a name holds text: true becomes "true".
      const values = Object.fromEntries(
        Object.entries(args.values).map(([name, value]) => [name, String(value)]),
      )
      // Checks property names and values alike before anything is written.
      requireVariantNames(it, ...Object.entries(values).flat())
      setUndoLabel(it, `Set ${Object.keys(values).join(', ')}`)
      setVariantValuesInName(it, variant, values)
    },
  ),
}
