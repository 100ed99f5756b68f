import { guidKey } from '../../src/shared/schema/index.ts'
import { updatedModeChoices } from '../../src/shared/variables/records.ts'
import { newInstanceFields } from '../components/commands/instances.ts'
import { withAncestors } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { hooks } from '../hooks.ts'
import { LayoutCell } from '../layout/layout-cell.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { responsiveSizeOf } from './canvas-area.ts'
import { interactiveLayersOf } from './interactive-layers.ts'
import type { PrototypeRun } from './run.ts'
import { PROTOTYPE_SESSION, screenContaining } from './screens.ts'

/** Prepares screens and overlays before a prototype shows them. */

/**
 * Prepares the screens and overlays to which the next click may lead, so that the click doesn't have to wait. Stops at
 * `deadline`. Returns whether more is left to do.
 */
export function prepareLinkedScreens(run: PrototypeRun, deadline: number): boolean {
  const { doc } = run.it
  if (!hooks.index(doc, deadline)) return true
  for (const { node } of run.visibleScreens)
    for (const target of interactiveLayersOf(node).targets) {
      const next = doc.node(target)
      const design = next?.page === run.page ? screenContaining(next) : null
      if (!design || !doc.pendingTopLayers.has(design)) continue
      if (performance.now() >= deadline) return true
      run.it.completeLayoutAround(design)
    }
  return false
}

/**
 * Prepares a screen or overlay: lays it out, applies the chosen variable modes and fits its size to the available area.
 */
export function prepareScreenOrOverlay(run: PrototypeRun, frameId: string, isScreen: boolean) {
  const { it } = run
  const node = it.doc.node(frameId)
  if (!node) return
  it.completeLayoutAround(node)
  if (node.type === 'SYMBOL') createTemporaryInstance(run, node)
  applyVariableModes(run, frameId)
  resizeScreenOrOverlayToFit(run, frameId, isScreen)
}

/**
 * Creates a temporary instance to show instead of a main component. Otherwise text typed into the component would
 * appear in all of its instances.
 */
function createTemporaryInstance(run: PrototypeRun, mainComponent: DocNode) {
  const { doc } = run.it
  if (doc.node(run.temporaryInstances.get(mainComponent.key))) return
  const home = withAncestors(mainComponent.parent).find(({ type }) => type === 'CANVAS' || type === 'SECTION')
  if (!home) return
  const guid = { sessionID: PROTOTYPE_SESSION, localID: mainComponent.guid.localID }
  while (doc.node(guid)) guid.localID += 1 << 20
  run.runChanges.write({ what: 'guest', design: mainComponent.key }, (write) => {
    write.create(home, {
      ...newInstanceFields(mainComponent),
      guid,
      transform: mainComponent.transform,
      visible: true,
    })
  })
  run.temporaryInstances.set(mainComponent.key, guidKey(guid))
}

/**
 * Applies the chosen variable modes to a single screen or overlay. Applying them to the page would lay out all frames
 * on it.
 */
export function applyVariableModes(run: PrototypeRun, frameId: string) {
  const node = run.shownNodeOf(frameId)
  const wanted = JSON.stringify(run.state.modes)
  if (!node || (run.appliedModes.get(frameId) ?? '{}') === wanted) return
  run.runChanges.revertChangesWhere(({ what, design }) => what === 'mode' && design === frameId)
  run.appliedModes.set(frameId, wanted)
  const registry = assetRegistryOf(run.it.doc)
  let choice = node.rec.variableModeBySetMap ?? {}
  for (const [collection, mode] of Object.entries(run.state.modes)) {
    const base = registry.collectionWithParents(collection).at(-1)?.id
    choice = updatedModeChoices(
      { variableModeBySetMap: choice },
      collection,
      mode,
      base === collection ? undefined : base,
    )
  }
  if (!Object.keys(run.state.modes).length) return
  run.runChanges.write({ what: 'mode', design: frameId }, (write) =>
    write.set(node, { variableModeBySetMap: choice }),
  )
}

/**
 * Resizes a screen or overlay that is set to fit the available area. Its layers adapt as if the user had resized it.
 */
function resizeScreenOrOverlayToFit(run: PrototypeRun, frameId: string, isScreen: boolean) {
  const node = run.shownNodeOf(frameId)
  if (!node) return
  const { area } = run
  const room = { x: area.box.width / area.scale, y: area.box.height / area.scale }
  const fits = node.get('overlayFitWindow') ?? 'NONE'
  const wanted = isScreen
    ? area.fit && `${area.fit.x} ${area.fit.y}`
    : fits !== 'NONE' && `${fits} ${room.x} ${room.y}`
  if ((run.fittedSizes.get(frameId) ?? '') === (wanted || '')) return
  run.runChanges.revertChangesWhere(({ what, design }) => what === 'size' && design === frameId)
  run.fittedSizes.set(frameId, wanted || '')
  if (!wanted) return
  const drawn = node.laid.size
  const hugs = new LayoutCell(node).hugsHeight
  const size = isScreen
    ? responsiveSizeOf(drawn, area.fit!, hugs, !!run.deviceScreenSize && drawn.y === run.deviceScreenSize.y)
    : { x: fits === 'HEIGHT' ? drawn.x : room.x, y: fits === 'WIDTH' ? drawn.y : room.y }
  const axes = { x: size.x !== drawn.x, y: size.y !== drawn.y }
  if (!axes.x && !axes.y) return
  run.runChanges.write({ what: 'size', design: frameId }, (write) =>
    write.set(node, hooks.resizeFields(node, size, axes)),
  )
}
