import type { Hooks } from '../hooks.ts'
import { layoutCalls } from './calls.ts'
import { layoutCommands } from './commands.ts'
import { payDebts } from './debts.ts'
import { trackPills } from './grid-tracks.ts'
import { keepSizes } from './kept-size.ts'
import { layOutMarked } from './run.ts'
import { dropSlot, resized } from './slots.ts'
import { spacingHandles } from './spacing-handles.ts'
import { beforeWrite, openSpaces, stored } from './store.ts'
import { remeasureInstances } from './texts.ts'

/** Connects layout to the engine's core. */
export function installLayout(coreHooks: Hooks) {
  coreHooks.layout = layOutMarked
  coreHooks.beforeWrite = beforeWrite
  coreHooks.keepSizes = keepSizes
  coreHooks.resizes = (doc) => !!openSpaces(doc)?.size
  coreHooks.stored = stored
  coreHooks.dropSlot = dropSlot
  coreHooks.resized = resized
  coreHooks.fontsBound = (it) => {
    remeasureInstances(it.doc)
    payDebts(it)
  }
  coreHooks.chrome.push(spacingHandles, trackPills)
  Object.assign(coreHooks.calls, layoutCalls)
  Object.assign(coreHooks.commands, layoutCommands)
}
