/*
 * Leads from an instance to its main component and back, and restores components that were deleted
 * or came from another file. Going to the component stores the selection, page and camera per
 * engine, and returning uses up that stored position. Restoring works on the first given layer and
 * either puts a variant back into its set or places the component on a page.
 */
import { layerRefs } from '../../../src/shared/calls/arguments.ts'
import { isComponentSet } from '../../../src/shared/document/layer-kinds.ts'
import { translation } from '../../../src/shared/geometry/matrix.ts'
import { defineCommand } from '../../commands/command.ts'
import { offsetToFreeSpace } from '../../commands/free-space.ts'
import { boundingBoxOnPage, isLibraryCopy } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import type { Camera } from '../../engine.ts'
import type { Command } from '../../hooks.ts'
import { cameraToFit } from '../../input/camera.ts'
import type { EngineInstance } from '../../instance.ts'
import { InnerLayer } from '../inner-layer.ts'
import { contentOf } from '../property-values.ts'
import { guidText, hasInstance, requireInstance, storedLayers } from './common.ts'

/** The selection and view from which the user went to a main component. RETURN_TO_INSTANCE restores them. */
interface ReturnPosition {
  refs: readonly string[]
  page: string | null
  camera: Camera
}
/**
 * Holds one position per engine, so going to another component replaces the earlier one. The weak
 * keys let an engine be collected together with its entry.
 */
const returnPositions = new WeakMap<EngineInstance, ReturnPosition>()

function goToMainComponent(engine: EngineInstance, _args: unknown, layerIds: readonly string[]) {
  const layer = requireInstance(engine, layerIds)
  const main = contentOf(layer)?.main.node
  if (!main?.page || main.page.rec.internalOnly || main.rec.sourceLibraryKey)
    engine.refuse({ code: 'main-elsewhere' })
  // Must be saved before the page, selection and camera change below.
  returnPositions.set(engine, { refs: [...layerIds], page: engine.pageKey, camera: { ...engine.camera } })
  engine.showPage(main.page)
  engine.select([main.key])
  // Without a viewport width there is nothing to fit the component into, so the camera stays as it
  // is.
  if (engine.viewport.width) engine.setCamera(cameraToFit(engine, boundingBoxOnPage(main), 1))
  engine.emit({ type: 'INSTANCE_NAVIGATION', returnTo: layerIds[0]! })
}

function returnToInstance(engine: EngineInstance) {
  const origin = returnPositions.get(engine)
  // Cleared before any check, so a position can be used only once, even if none of its layers
  // exist any more.
  returnPositions.delete(engine)
  engine.emit({ type: 'INSTANCE_NAVIGATION' })
  if (!origin) engine.refuse({ code: 'nothing-to-apply' })
  // A layer inside an instance may have disappeared while the instance remains. For "I12:3;4:5",
  // the part before the first semicolon gives the instance 12:3, which is selected instead. Refs
  // without a remaining layer or instance are dropped.
  const refs = origin.refs.flatMap((ref) => {
    if (engine.doc.layer(ref)) return [ref]
    const top = ref.startsWith('I') ? ref.slice(1).split(';')[0]! : ''
    return engine.doc.node(top) ? [top] : []
  })
  if (!refs.length) return
  engine.showPageAndSelect(origin.page, refs)
  engine.setCamera(origin.camera)
}

/** Finds the component set to which a deleted variant belonged, by the ids of its variant properties. */
function findSetOfDeletedVariant(engine: EngineInstance, main: DocNode): DocNode | null {
  const ids = new Set(main.rec.variantPropSpecs?.map((spec) => guidText(spec.propDefId)))
  // Without variant properties, no set can match, so the search through the whole document is
  // skipped.
  if (!ids.size) return null
  for (const node of engine.doc.all())
    if (isComponentSet(node) && !node.rec.isSoftDeleted && !isLibraryCopy(node))
      if (node.rec.componentPropDefs?.some((def) => ids.has(guidText(def.id)))) return node
  return null
}

function restoreComponent(engine: EngineInstance, _args: unknown, layerIds: readonly string[]): string[] {
  const write = engine.steps.write!
  const layer = engine.doc.layer(layerIds[0] ?? '')
  const node = storedLayers(engine, layerIds)[0]
  const shown = layer && contentOf(layer)?.main.node
  // if the component is a variant in a set, restore the whole set
  const main = node?.rec.sourceLibraryKey
    ? node
    : shown && isComponentSet(shown.parent)
      ? shown.parent!
      : shown
  if (!main) engine.refuse({ code: 'nothing-to-apply' })
  // The instance next to which the component will appear. For a layer inside an instance this is
  // the outermost one, and there is none if the selected node is itself the component to restore.
  const beside = layer instanceof InnerLayer ? layer.top : node !== main ? node : null
  const page = beside?.page ?? engine.page!
  const { isSoftDeleted, sourceLibraryKey } = main.rec
  // whether the component comes from another file, either through a library or because it was pasted together with an
  // instance
  const isForeign = !!sourceLibraryKey || (!isSoftDeleted && !!main.page?.rec.internalOnly)
  // A component that is neither deleted nor foreign is already in place.
  if (!isSoftDeleted && !isForeign) engine.refuse({ code: 'nothing-to-apply' })
  const set = isSoftDeleted ? findSetOfDeletedVariant(engine, main) : null
  // A variant that returns to its set keeps its position, and only the deletion mark is removed.
  // If no set is found, it is placed on the page like any other component.
  if (set && set !== main) {
    write.move(main, set, Number.POSITIVE_INFINITY, { keepLocal: true })
    write.set(main, { isSoftDeleted: undefined })
  } else {
    write.move(main, page, Number.POSITIVE_INFINITY, { keepLocal: true })
    let at = { x: 0, y: 0 }
    if (beside) {
      let top: DocNode = beside
      // Climbs to the layer directly on the page, so that the component is placed relative to the
      // outermost frame and not to the instance inside it.
      while (top.parent && top.parent !== page) top = top.parent
      const { x, y, width } = boundingBoxOnPage(top)
      // Aligns the right edges: with a frame at x 300 that is 200 wide and a component that is 120
      // wide, x is 300 + 200 - 120 = 380.
      at = { x: x + width - main.size.x, y }
      // if this position is occupied, move the component to the right
      write.set(main, { transform: translation(at.x, at.y) })
      // The search is given the component itself, so the transform has to be written before this
      // call. Only the horizontal offset is used, and no result means no shift.
      at.x += offsetToFreeSpace(engine, page, [main])?.x ?? 0
    }
    write.set(main, {
      transform: translation(at.x, at.y),
      isSoftDeleted: undefined,
      visible: undefined,
      // a component of this file keeps its asset key, while one from another file becomes a new component
      ...(isForeign && {
        sourceLibraryKey: undefined,
        version: undefined,
        key: undefined,
        componentKey: undefined,
      }),
    })
  }
  engine.select([main.key])
  return [main.key]
}

/**
 * Returning is available only while a position is stored for the engine.
 */
export const navigateCommands: Record<string, Command> = {
  GO_TO_MAIN_COMPONENT: defineCommand(undefined, { refs: layerRefs }, goToMainComponent, hasInstance),
  RETURN_TO_INSTANCE: defineCommand(undefined, {}, returnToInstance, (it) => returnPositions.has(it)),
  RESTORE_COMPONENT: {
    ...defineCommand('Restore component', { refs: layerRefs }, restoreComponent),
    copies: true,
  },
}
