import type { DocNode } from '../doc/node.ts'
import type { Hooks } from '../hooks.ts'
import { instances } from '../layout/cell.ts'
import { bindingCommands } from '../variables/binding.ts'
import { collectionCommands } from '../variables/collections.ts'
import { variableCalls } from '../variables/reads.ts'
import { renewShelf } from '../variables/shelf.ts'
import { styleCommands } from '../variables/styles.ts'
import { variableCommands } from '../variables/variables.ts'
import { Sub } from './body.ts'
import { InnerLayer, resolve, sublayers } from './inner.ts'
import { expansionOf, overlay, paintedAs, recordOf } from './instances.ts'
import { insideOf } from './natural.ts'
import { changed } from './spread.ts'
import { writeShown } from './write.ts'

/** Puts variables, styles and components into the kernel's hooks. */
export function installComponents(hooks: Hooks) {
  hooks.overlay = (node) => overlay(node as DocNode)
  hooks.sublayers = (node) => sublayers(node as DocNode)
  hooks.resolve = resolve
  hooks.record = recordOf
  hooks.paintedAs = paintedAs
  hooks.loaded = (doc) => void renewShelf(doc)
  hooks.changed = changed
  hooks.writeShown = writeShown
  Object.assign(hooks.calls, variableCalls)
  Object.assign(hooks.commands, collectionCommands, variableCommands, bindingCommands, styleCommands)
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
