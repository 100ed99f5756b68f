import { assetClosure } from '../assets/closure.ts'
import { listCalls } from '../assets/list.ts'
import { pasteAssets } from '../assets/paste.ts'
import { payloadCalls } from '../assets/payload.ts'
import { stateOf } from '../assets/stand-ins.ts'
import { updateCalls } from '../assets/updates.ts'
import type { DocNode } from '../doc/node.ts'
import type { Hooks } from '../hooks.ts'
import { instances } from '../layout/cell.ts'
import { bindingCommands } from '../variables/binding.ts'
import { collectionCommands } from '../variables/collections.ts'
import { variableCalls } from '../variables/reads.ts'
import { renewShelf, shelfOf } from '../variables/shelf.ts'
import { styleCommands } from '../variables/styles.ts'
import { variableCommands } from '../variables/variables.ts'
import { backdropReachIn } from './backdrops.ts'
import { Sub } from './body.ts'
import { changeCommands } from './commands/changes.ts'
import { createCommands } from './commands/create.ts'
import { detachCommands } from './commands/detach.ts'
import { instanceCommands } from './commands/instances.ts'
import { navigateCommands } from './commands/navigate.ts'
import { propertyCommands } from './commands/properties.ts'
import { slotCommands } from './commands/slots.ts'
import { copyAs } from './copies.ts'
import { componentCalls } from './info.ts'
import { InnerLayer, readInside, resolve, sublayers } from './inner.ts'
import { barredFrom, expansionOf, overlay, paintedAs, recordOf } from './instances.ts'
import { keptOf } from './kept.ts'
import { catchUp } from './later.ts'
import { comingBack, copied, keepShown, keepUsed } from './lifecycle.ts'
import { alone, settleMoved } from './membership.ts'
import { insideOf } from './natural.ts'
import { hasOtherOverhang, overhang } from './overhang.ts'
import { preview } from './preview.ts'
import { joinRivalContents } from './rivals.ts'
import { ownInSlots, placeFillings, slotTarget } from './slots.ts'
import { changed, remeasure } from './spread.ts'
import { looseLayers } from './standalone.ts'
import { widenSets } from './widen.ts'
import { ownFields, writeShown } from './write.ts'

/**
 * Connects variables, styles and components with the engine's core. The core only calls them through `hooks`, so that
 * it doesn't depend on them.
 */
export function installComponents(hooks: Hooks) {
  hooks.overlay = (node) => overlay(node)
  hooks.sublayers = (node) => sublayers(node)
  hooks.resolve = resolve
  hooks.record = recordOf
  hooks.paintedAs = paintedAs
  hooks.overhang = overhang
  hooks.hasOtherOverhang = hasOtherOverhang
  hooks.backdropReach = backdropReachIn
  hooks.readInside = (node) => readInside(node)
  hooks.loaded = (doc) => void renewShelf(doc)
  hooks.index = (doc, until) => shelfOf(doc).search(until)
  hooks.changed = changed
  hooks.catchUp = catchUp
  hooks.release = (doc, what) => keptOf(doc).release(what)
  hooks.bodies = (doc) => ({ bodies: keptOf(doc).bodies.size, bodiesBuilt: keptOf(doc).built })
  hooks.writeShown = writeShown
  hooks.ownFields = ownFields
  hooks.preview = preview
  hooks.slotContent = (it, layer) => slotTarget(it, layer)
  hooks.ownInSlots = ownInSlots
  hooks.met = (it) => joinRivalContents(it)
  hooks.loose = looseLayers
  hooks.barredFrom = barredFrom
  hooks.copyAs = copyAs
  hooks.alone = alone
  hooks.copied = copied
  hooks.comingBack = comingBack
  hooks.moved = settleMoved
  hooks.widened = widenSets
  hooks.keepShown = keepShown
  hooks.keepUsed = keepUsed
  hooks.assets = assetClosure
  hooks.stateOf = stateOf
  hooks.pasteAssets = pasteAssets
  Object.assign(hooks.calls, variableCalls, listCalls, payloadCalls, updateCalls, componentCalls)
  Object.assign(hooks.commands, collectionCommands, variableCommands, bindingCommands, styleCommands)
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
  instances.remeasure = remeasure
  instances.placed = (layer) => placeFillings(layer as DocNode)
  instances.inside = (layer) => {
    const content =
      layer instanceof Sub
        ? layer.expansion.content
        : layer instanceof InnerLayer
          ? layer.sub.expansion.content
          : expansionOf(layer as DocNode).content
    return content && insideOf(content)
  }
}
