/*
 * Plugs layout's functions into the hooks object it is given, so that the core reaches layout
 * through that object. Single hooks are overwritten, while chrome, calls and commands are extended
 * in place. A second run on the same object would therefore push the chrome entries twice.
 */
import type { Hooks } from '../hooks.ts'
import { layoutCalls } from './calls.ts'
import { layoutCommands } from './commands.ts'
import { fieldsForResize, findDropSlot } from './edit-in-layout.ts'
import { trackLabels } from './grid-track-labels.ts'
import { storeFormerInstanceSizes } from './keep-instance-sizes.ts'
import { storeRemeasuredTextBoxes } from './late-fonts.ts'
import { remeasureTextsInInstances } from './measure-text.ts'
import { layOutMarked } from './run-layout.ts'
import { spacingHandles } from './spacing-handles.ts'
import {
  containersResizedByWrite,
  findLayersWithUnstoredLayout,
  setConstraintReferenceSize,
  storeLayoutBeforeWrite,
} from './store-layout.ts'

/** Connects layout to the engine's core. */
export function installLayout(coreHooks: Hooks) {
  coreHooks.layout = layOutMarked
  coreHooks.beforeWrite = storeLayoutBeforeWrite
  // Does nothing unless `rememberInstanceSizes` has noted instances earlier during the same write.
  coreHooks.keepInstanceSizes = storeFormerInstanceSizes
  // No result and an empty one both count as false.
  coreHooks.resizesContainers = (doc) => !!containersResizedByWrite(doc)?.size
  coreHooks.setConstraintReference = setConstraintReferenceSize
  coreHooks.layoutResultsToStore = findLayersWithUnstoredLayout
  coreHooks.findDropPosition = findDropSlot
  coreHooks.resizeFields = fieldsForResize
  coreHooks.onFontsLoaded = (it) => {
    remeasureTextsInInstances(it.doc)
    // Stores nothing while a step is open or the engine is read-only; the remeasuring above runs
    // regardless.
    storeRemeasuredTextBoxes(it)
  }
  coreHooks.chrome.push(spacingHandles, trackLabels)
  Object.assign(coreHooks.calls, layoutCalls)
  Object.assign(coreHooks.commands, layoutCommands)
}
