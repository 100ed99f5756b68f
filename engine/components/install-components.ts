/*
 * Fills the `hooks` object with the functions that do the work for components, variables, styles
 * and assets. Running `installComponents` computes nothing about a document: it stores functions
 * and merges tables of calls and commands, so the work starts when the core calls a hook. Single
 * functions become fields of `hooks`, while named calls and commands are merged into `hooks.calls`
 * and `hooks.commands`, which must already exist. Three more functions go to `instanceLayout`, a
 * module-level object that the layout code shares, not a part of `hooks`. A hook must be set here
 * before the core relies on it.
 */
import { listDependencyNodes } from '../assets/dependencies.ts'
import { payloadCalls } from '../assets/encode-assets.ts'
import { updateCalls } from '../assets/library-updates.ts'
import { listCalls } from '../assets/own-assets.ts'
import { pasteAssets } from '../assets/paste-assets.ts'
import { copiedVersionOf } from '../assets/stand-ins.ts'
import type { DocNode } from '../doc/node.ts'
import type { Hooks } from '../hooks.ts'
import { instanceLayout } from '../layout/layout-cell.ts'
import { assetRegistryOf, resetAssetRegistry } from '../variables/asset-registry.ts'
import { collectionCommands } from '../variables/collection-commands.ts'
import { styleCommands } from '../variables/style-commands.ts'
import { bindingCommands } from '../variables/variable-bindings.ts'
import { variableCalls } from '../variables/variable-calls.ts'
import { variableCommands } from '../variables/variable-commands.ts'
import { propagateRecordChanges, updateInstancesOfTexts } from './affected-layers.ts'
import { backdropReachOfInstance } from './backdrop-reach.ts'
import { createCommands } from './commands/create.ts'
import { detachCommands } from './commands/detach.ts'
import { instanceCommands } from './commands/instances.ts'
import { navigateCommands } from './commands/navigate.ts'
import { changeCommands } from './commands/overrides.ts'
import { propertyCommands } from './commands/properties.ts'
import { slotCommands } from './commands/slots.ts'
import { componentCalls } from './component-info.ts'
import { mergeConcurrentSlotContents } from './concurrent-slots.ts'
import { contentMeasurements } from './content-size.ts'
import { instanceFieldsInsteadOfCopy } from './copied-components.ts'
import {
  assignKeysToCopies,
  excludeUsedAssets,
  findSoftDeletedOriginals,
  softDeleteUsedComponents,
} from './copy-and-delete.ts'
import { copyAsIndependentLayers } from './detached-layers.ts'
import { growComponentSets } from './grow-component-sets.ts'
import { findInnerLayer, InnerLayer, instanceChildren, trackedInnerLayers } from './inner-layer.ts'
import { contentOutsideBox, remeasureOverhang } from './overhang.ts'
import { processPostponedInstances } from './postponed-updates.ts'
import { previewOverride } from './preview-override.ts'
import { sharedLayerRegistryOf } from './shared-layer-registry.ts'
import { SharedLayer } from './shared-layers.ts'
import { copySlotLayersForEditing, getOrCreateSlotContent, positionSlotContents } from './slot-content.ts'
import { fieldsOutsideSet, updateVariantMembership } from './variant-membership.ts'
import {
  nestingProblem,
  resolvedFields,
  resolvedInstanceOf,
  sharedRootOfInstance,
  visibleRecordOf,
} from './visible-values.ts'
import { toInstanceRecordFields, writeVisibleFields } from './write-overrides.ts'

/**
 * Connects variables, styles and components with the engine's core. The core only calls them through `hooks`, so that
 * it doesn't depend on them.
 */
export function installComponents(hooks: Hooks) {
  // The arrow function passes on exactly one argument, so anything more that a caller gives to
  // this hook is dropped. Functions assigned directly, like `findInnerLayer` below, receive every
  // argument, so their parameters have to fit the hook's.
  hooks.resolvedFields = (node) => resolvedFields(node)
  hooks.instanceChildren = (node) => instanceChildren(node)
  hooks.findInnerLayer = findInnerLayer
  hooks.visibleRecordOf = visibleRecordOf
  hooks.sharedLayerOf = sharedRootOfInstance
  hooks.contentOutsideBox = contentOutsideBox
  hooks.remeasureOverhang = remeasureOverhang
  hooks.backdropReach = backdropReachOfInstance
  hooks.trackedInnerLayers = (node) => trackedInnerLayers(node)
  // `void` drops the result of the reset, so the core gets undefined and can't come to depend on a
  // registry returned here.
  hooks.onDocumentLoaded = (doc) => void resetAssetRegistry(doc)
  // The registry is looked up by document on each call and not kept in this closure, so one
  // `hooks` object can serve several documents, also after a reset.
  hooks.index = (doc, until) => assetRegistryOf(doc).readPendingReferences(until)
  hooks.changed = propagateRecordChanges
  hooks.updateSkippedInstances = processPostponedInstances
  hooks.freeSharedLayers = (doc, what) => sharedLayerRegistryOf(doc).freeUnused(what)
  // Both numbers are read when the hook is called, and a new object is returned. With 3 entries in
  // `layerTrees` and a `createdCount` of 10, the result is 3 `bodies` and 10 `bodiesBuilt`; later
  // changes don't alter it.
  hooks.countSharedLayers = (doc) => ({
    bodies: sharedLayerRegistryOf(doc).layerTrees.size,
    bodiesBuilt: sharedLayerRegistryOf(doc).createdCount,
  })
  hooks.writeVisibleFields = writeVisibleFields
  hooks.toInstanceRecordFields = toInstanceRecordFields
  hooks.preview = previewOverride
  hooks.getOrCreateSlotContent = (it, layer) => getOrCreateSlotContent(it, layer)
  hooks.copySlotLayersForEditing = copySlotLayersForEditing
  hooks.joinConcurrentSlotContents = (it) => mergeConcurrentSlotContents(it)
  hooks.copyAsIndependentLayers = copyAsIndependentLayers
  hooks.nestingProblem = nestingProblem
  hooks.instanceFieldsForCopy = instanceFieldsInsteadOfCopy
  hooks.fieldsWithoutParent = fieldsOutsideSet
  hooks.settleCopies = assignKeysToCopies
  hooks.findReturningComponents = findSoftDeletedOriginals
  hooks.beforeStepLayout = updateVariantMembership
  hooks.growComponentSets = growComponentSets
  hooks.hideUsedComponents = softDeleteUsedComponents
  hooks.spareUsedAssets = excludeUsedAssets
  hooks.assetsNeededBy = listDependencyNodes
  hooks.assetVersionOf = copiedVersionOf
  hooks.pasteAssets = pasteAssets
  // Copies into the existing object, so entries already there stay unless a table has the same
  // name. Among these tables the later one wins: a name in both `listCalls` and `updateCalls`
  // would end up with the function from `updateCalls`.
  Object.assign(hooks.calls, variableCalls, listCalls, payloadCalls, updateCalls, componentCalls)
  Object.assign(hooks.commands, collectionCommands, variableCommands, bindingCommands, styleCommands)
  // Merged after the variable and style commands, so a component command would replace one of
  // those with an equal name. Command names must therefore be unique across both groups.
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
  // These three assignments apply to the whole module, whichever `hooks` object was passed. They
  // use nothing from `hooks`, so installing again for another object just sets equivalent
  // functions.
  instanceLayout.remeasureTexts = updateInstancesOfTexts
  instanceLayout.placed = (layer) => positionSlotContents(layer as DocNode)
  // A layer reaches its content in one of three ways: a `SharedLayer` holds its resolved instance,
  // an `InnerLayer` gets it from its shared layer, and everything else is treated as a `DocNode`
  // and resolved. A new class of layer needs its own branch, or it would end up in the last one.
  instanceLayout.contentMeasureOf = (layer) => {
    const content =
      layer instanceof SharedLayer
        ? layer.resolvedInstance.content
        : layer instanceof InnerLayer
          ? layer.sharedLayer.resolvedInstance.content
          : resolvedInstanceOf(layer as DocNode).content
    // Content can be null, as `resolveInstance` returns when the component isn't found or is
    // nested in itself. Null is then passed on as the answer, and nothing is measured.
    return content && contentMeasurements(content)
  }
}
