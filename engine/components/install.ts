/*
 * Gives the engine's core its entry points into components, variables and assets by assigning them
 * to the `hooks` object it receives. Control later runs from the core through a hook to the
 * imported function, which gets the document, node or layer as an argument, as no state is kept
 * here. Calls and commands are looked up by name, so their tables are merged into two objects that
 * `hooks` already has. Layout has a separate connection: `instanceLayout` gets three callbacks,
 * with which it reaches instances without a `hooks` object.
 */
import { listNeededNodes } from '../assets/closure.ts'
import { listCalls } from '../assets/list.ts'
import { pasteAssets } from '../assets/paste.ts'
import { payloadCalls } from '../assets/payload.ts'
import { copiedVersionOf } from '../assets/stand-ins.ts'
import { updateCalls } from '../assets/updates.ts'
import type { DocNode } from '../doc/node.ts'
import type { Hooks } from '../hooks.ts'
import { instanceLayout } from '../layout/cell.ts'
import { bindingCommands } from '../variables/binding.ts'
import { collectionCommands } from '../variables/collections.ts'
import { variableCalls } from '../variables/reads.ts'
import { assetRegistryOf, resetAssetRegistry } from '../variables/shelf.ts'
import { styleCommands } from '../variables/styles.ts'
import { variableCommands } from '../variables/variables.ts'
import { backdropReachOfInstance } from './backdrops.ts'
import { SharedLayer } from './body.ts'
import { changeCommands } from './commands/changes.ts'
import { createCommands } from './commands/create.ts'
import { detachCommands } from './commands/detach.ts'
import { instanceCommands } from './commands/instances.ts'
import { navigateCommands } from './commands/navigate.ts'
import { propertyCommands } from './commands/properties.ts'
import { slotCommands } from './commands/slots.ts'
import { instanceFieldsForCopy } from './copies.ts'
import { componentCalls } from './info.ts'
import { findInnerLayer, InnerLayer, instanceChildren, trackedInnerLayers } from './inner.ts'
import {
  nestingProblem,
  resolvedFields,
  resolvedInstanceOf,
  sharedLayerOf,
  visibleRecordOf,
} from './instances.ts'
import { sharedLayerRegistryOf } from './kept.ts'
import { reportPostponedInstances } from './later.ts'
import {
  assignKeysToCopies,
  findReturningComponents,
  hideUsedComponents,
  spareUsedAssets,
} from './lifecycle.ts'
import { fieldsOutsideSet, updateMovedComponents } from './membership.ts'
import { contentMeasurements } from './natural.ts'
import { contentOutsideBox, remeasureOverhang } from './overhang.ts'
import { previewOverride } from './preview.ts'
import { joinConcurrentSlotContents } from './rivals.ts'
import { copySlotLayersForEditing, getOrCreateSlotContent, positionSlotContents } from './slots.ts'
import { onRecordsChanged, updateInstancesOfTexts } from './spread.ts'
import { copyAsIndependentLayers } from './standalone.ts'
import { growComponentSets } from './widen.ts'
import { toInstanceRecordFields, writeVisibleFields } from './write.ts'

/**
 * Connects variables, styles and components with the engine's core. The core only calls them through `hooks`, so that
 * it doesn't depend on them.
 */
export function installComponents(hooks: Hooks) {
  // Only `node` is passed on. If `resolvedFields` gets another parameter that the core should set,
  // this wrapper has to change too, as it would silently leave it out.
  hooks.resolvedFields = (node) => resolvedFields(node)
  hooks.instanceChildren = (node) => instanceChildren(node)
  hooks.findInnerLayer = findInnerLayer
  // The hook and its function have different names here and in several lines below, such as
  // `settleCopies` and `assignKeysToCopies`. To find the users of a function, search for the
  // hook's name as well.
  hooks.record = visibleRecordOf
  hooks.sharedLayerOf = sharedLayerOf
  hooks.contentOutsideBox = contentOutsideBox
  hooks.remeasureOverhang = remeasureOverhang
  hooks.backdropReach = backdropReachOfInstance
  hooks.trackedInnerLayers = (node) => trackedInnerLayers(node)
  // The hook returns nothing, whatever the reset returns.
  hooks.onDocumentLoaded = (doc) => void resetAssetRegistry(doc)
  hooks.index = (doc, until) => assetRegistryOf(doc).search(until)
  hooks.changed = onRecordsChanged
  hooks.updateSkippedInstances = reportPostponedInstances
  // `what` is handed to the document's registry unchanged, so the registry alone decides what it
  // means and which layers are freed.
  hooks.freeSharedLayers = (doc, what) => sharedLayerRegistryOf(doc).freeUnused(what)
  // `bodies` is the current size of a collection, while `bodiesBuilt` is a separate counter, so
  // the two needn't be equal. Each call reads them again from the registry of the given document.
  hooks.countSharedLayers = (doc) => ({
    bodies: sharedLayerRegistryOf(doc).layerTrees.size,
    bodiesBuilt: sharedLayerRegistryOf(doc).createdCount,
  })
  hooks.writeVisibleFields = writeVisibleFields
  hooks.toInstanceRecordFields = toInstanceRecordFields
  hooks.preview = previewOverride
  hooks.getOrCreateSlotContent = (it, layer) => getOrCreateSlotContent(it, layer)
  hooks.copySlotLayersForEditing = copySlotLayersForEditing
  hooks.joinConcurrentSlotContents = (it) => joinConcurrentSlotContents(it)
  hooks.copyAsIndependentLayers = copyAsIndependentLayers
  hooks.nestingProblem = nestingProblem
  hooks.instanceFieldsForCopy = instanceFieldsForCopy
  hooks.fieldsWithoutParent = fieldsOutsideSet
  hooks.settleCopies = assignKeysToCopies
  hooks.findReturningComponents = findReturningComponents
  hooks.beforeStepLayout = updateMovedComponents
  hooks.growComponentSets = growComponentSets
  hooks.hideUsedComponents = hideUsedComponents
  hooks.spareUsedAssets = spareUsedAssets
  hooks.assetsNeededBy = listNeededNodes
  hooks.assetVersionOf = copiedVersionOf
  hooks.pasteAssets = pasteAssets
  // If two tables had an equal name, the function from the table further right would be kept,
  // without an error. The object itself stays the same, so references to `hooks.calls` taken
  // earlier also see the new entries.
  Object.assign(hooks.calls, variableCalls, listCalls, payloadCalls, updateCalls, componentCalls)
  Object.assign(hooks.commands, collectionCommands, variableCommands, bindingCommands, styleCommands)
  // The second merge adds to the result of the first. Swapping the two would change which command
  // is kept if a component command and a style command had the same name.
  Object.assign(
    hooks.commands,
    createCommands,
    instanceCommands,
    propertyCommands,
    changeCommands,
    detachCommands,
    navigateCommands,
    slotCommands,
  )
  instanceLayout.remeasureTexts = updateInstancesOfTexts
  // The cast only affects types: at runtime, `positionSlotContents` receives whatever layer the
  // layout passes.
  instanceLayout.placed = (layer) => positionSlotContents(layer as DocNode)
  // Finds the content to measure by the class of the layer. For an `InnerLayer` it goes through
  // `sub`, so inner layers with the same `sub` get measurements of the same content. Layers of
  // neither class are resolved as document nodes, so that branch has to stay last.
  instanceLayout.contentMeasureOf = (layer) => {
    const content =
      layer instanceof SharedLayer
        ? layer.expansion.content
        : layer instanceof InnerLayer
          ? layer.sub.expansion.content
          : resolvedInstanceOf(layer as DocNode).content
    // Without content there is nothing to measure, and the empty value itself is returned. Code
    // that uses this callback has to handle that case before it reads a measurement.
    return content && contentMeasurements(content)
  }
}
