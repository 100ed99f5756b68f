import { pathKey } from '../../src/shared/components/overrides.ts'
import { deepEqual } from '../../src/shared/document/index.ts'
import { type ComponentPropAssignment, type NodeChange, parseGuid } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { findLayerByPath, InnerLayer } from './inner-layer.ts'
import { type ComponentData, componentSetOf } from './main-components.ts'
import { matchPropertyAssignments } from './properties.ts'
import { contentOf } from './property-values.ts'
import { findRecoloredIcons, recolorSwappedIcon } from './recolored-icons.ts'

/**
 * Runs a change that makes instances show other components, and transfers their overrides. An override that matches a
 * layer of the new component is applied to that layer. All others are kept, but have no effect until the instance shows
 * their layers again.
 */
export function changeComponentsKeepingOverrides(
  engine: EngineInstance,
  instances: Iterable<DocNode>,
  change: () => void,
) {
  engine.updateDerivedState()
  const carried = [...instances].map((top) => ({
    top,
    main: contentOf(top)?.main,
    meant: overrideTargets(top),
    recolored: findRecoloredIcons(top),
  }))
  change()
  engine.updateDerivedState()
  for (const { top, main, meant, recolored } of carried) {
    const { symbolData, componentPropAssignments } = top.rec
    const entries = new Map<string, NodeChange>()
    for (const entry of symbolData?.symbolOverrides ?? []) {
      const moved = retargetOverride(top, entry, meant.get(pathKey(entry.guidPath?.guids)))
      const key = pathKey(moved.guidPath?.guids)
      const other = entries.get(key)
      // an override that was made for exactly this layer has priority over an override that was matched by name
      entries.set(key, moved === entry ? { ...other, ...entry } : { ...moved, ...other })
    }
    const symbolOverrides = [...entries.values()]
    if (!deepEqual(symbolOverrides, symbolData?.symbolOverrides ?? []))
      engine.steps.write!.set(top, { symbolData: { ...symbolData, symbolOverrides } })
    const values = remapPropertyValues(componentPropAssignments, main, contentOf(top)?.main)
    if (values) engine.steps.write!.set(top, { componentPropAssignments: values })
    if (!recolored.length) continue
    engine.updateDerivedState()
    for (const each of recolored) recolorSwappedIcon(engine.steps.write!, top, each)
  }
}

interface OverrideTarget {
  /**
   * The path to the layer: the nested instances that contain it, outermost first, followed by the layer itself. All of
   * them are nodes inside components.
   */
  sources: DocNode[]
  /** The component that the layer shows, if it is an instance. */
  main: ComponentData | undefined
}

/** Finds the layer to which each of an instance's overrides applies. The keys are the paths of the overrides. */
function overrideTargets(instance: DocNode): Map<string, OverrideTarget> {
  const found = new Map<string, OverrideTarget>()
  for (const { guidPath } of instance.rec.symbolData?.symbolOverrides ?? []) {
    const layer = findLayerByPath(instance, guidPath?.guids)
    if (!layer) continue
    const sources: DocNode[] = []
    for (let up: Layer = layer; up instanceof InnerLayer; up = up.containingInstance) sources.unshift(up.node)
    found.set(pathKey(guidPath?.guids), { sources, main: contentOf(layer)?.main })
  }
  return found
}

function retargetOverride(
  instance: DocNode,
  override: NodeChange,
  target: OverrideTarget | undefined,
): NodeChange {
  if (!target) return override
  const guids = []
  let layer: Layer | null = instance
  for (const source of target.sources) {
    const main: ComponentData | undefined = contentOf(layer)?.main
    const own = main?.correspondingLayer(source)
    if (!main || !own) return override
    guids.push(parseGuid(main.keyOf(own)))
    layer = findLayerByPath(instance, guids)
    if (!layer) return override
  }
  const values = remapPropertyValues(override.componentPropAssignments, target.main, contentOf(layer)?.main)
  if (!values && pathKey(guids) === pathKey(override.guidPath?.guids)) return override
  return { ...override, guidPath: { guids }, ...(values && { componentPropAssignments: values }) }
}

/**
 * Moves property values to the properties with the same name and type in another component. Returns null if there is
 * nothing to move.
 */
function remapPropertyValues(
  assignments: readonly ComponentPropAssignment[] | undefined,
  from: ComponentData | undefined,
  to: ComponentData | undefined,
): ComponentPropAssignment[] | null {
  if (!assignments || !from || !to || componentSetOf(from.node) === componentSetOf(to.node)) return null
  const moved = new Map<ComponentPropAssignment, ComponentPropAssignment>()
  for (const [id, assignment] of matchPropertyAssignments(from, assignments)) {
    const { name, type } = from.propertyDefs.get(id)!
    const def = [...to.propertyDefs.values()].find((each) => each.name === name && each.type === type)
    if (def) moved.set(assignment, { ...assignment, defID: def.id })
  }
  if (!moved.size) return null
  const taken = [...moved.values()].map(({ defID }) => defID)
  return assignments.flatMap(
    (each) => moved.get(each) ?? (taken.some((id) => deepEqual(id, each.defID)) ? [] : each),
  )
}
