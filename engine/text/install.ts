/*
 * Connects text editing, writing and stored glyphs to the engine through `hooks`, which it changes
 * in place. Each replaced hook first decides whether text is concerned and otherwise calls its
 * predecessor with the same arguments.
 */
import { isText } from '../../src/shared/document/kinds.ts'
import type { Hooks } from '../hooks.ts'
import { textCalls } from './calls.ts'
import { textCommands } from './commands.ts'
import { glyphsToStore } from './derived.ts'
import { TextEdit } from './edit/text-edit.ts'
import { canEditText, TextPathTool, TextTool } from './edit/tool.ts'
import { textPathCommands } from './path-commands.ts'
import { completeTextFields } from './write.ts'

/**
 * Registers the text module's calls, commands and tools with the engine. Must run after the views are installed,
 * because it wraps their write hook.
 */
export function installText(hooks: Hooks) {
  Object.assign(hooks.calls, textCalls)
  Object.assign(hooks.commands, textCommands, textPathCommands)
  // These constants keep the predecessors reachable once the properties are overwritten. Running
  // this twice would wrap the wrappers.
  const { edit, writeVisibleFields, derivedFieldsOf } = hooks
  // Only the fields of text layers are completed first; `write`, `layer` and `keepChildren` pass
  // through unchanged.
  hooks.writeVisibleFields = (write, layer, fields, keepChildren) =>
    writeVisibleFields(
      write,
      layer,
      isText(layer.get('type')) ? completeTextFields(write.doc, layer, fields) : fields,
      keepChildren,
    )
  hooks.edit = (it, layer, at) => (canEditText(it, layer) ? new TextEdit(it, layer, at) : edit(it, layer, at))
  hooks.derivedFieldsOf = (node) =>
    isText(node.type) || node.type === 'INSTANCE' ? glyphsToStore(node) : derivedFieldsOf(node)
  hooks.tools.TEXT = (it) => new TextTool(it)
  hooks.tools.TEXT_PATH = (it) => new TextPathTool(it)
}
