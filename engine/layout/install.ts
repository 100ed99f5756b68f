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
export function installLayout(hooks: Hooks) {
  hooks.layout = layOutMarked
  hooks.beforeWrite = beforeWrite
  hooks.keepSizes = keepSizes
  hooks.resizes = (doc) => !!openSpaces(doc)?.size
  hooks.stored = stored
  hooks.dropSlot = dropSlot
  hooks.resized = resized
  hooks.fontsBound = (it) => {
    remeasureInstances(it.doc)
    payDebts(it)
  }
  hooks.chrome.push(spacingHandles, trackPills)
  Object.assign(hooks.calls, layoutCalls)
  Object.assign(hooks.commands, layoutCommands)
}
