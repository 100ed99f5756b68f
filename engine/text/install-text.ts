/*
 * Plugs text into the engine's shared `hooks` object. Tables of calls and commands are merged in,
 * and two tools are added. Three hooks get wrappers that handle text and pass the rest to the
 * function that was there before.
 */
import { isText } from '../../src/shared/document/layer-kinds.ts'
import type { Hooks } from '../hooks.ts'
import { glyphsToStore } from './derived-glyphs.ts'
import { TextEdit } from './edit/text-edit.ts'
import { canEditText, TextPathTool, TextTool } from './edit/text-tools.ts'
import { completeTextFields } from './style-range.ts'
import { textCalls } from './text-calls.ts'
import { textCommands } from './text-commands.ts'
import { textPathCommands } from './text-path-commands.ts'

/**
 * Registers the text module's calls, commands and tools with the engine. Must run after the modules whose hooks it
 * wraps, such as `writeVisibleFields`.
 */
export function installText(hooks: Hooks) {
  Object.assign(hooks.calls, textCalls)
  Object.assign(hooks.commands, textCommands, textPathCommands)
  // Taken before the assignments below: a wrapper that read `hooks.edit` when called would find
  // itself and never return.
  const { edit, writeVisibleFields, derivedFieldsOf } = hooks
  hooks.writeVisibleFields = (write, layer, fields, keepChildren) =>
    writeVisibleFields(
      write,
      layer,
      isText(layer.get('type')) ? completeTextFields(write.doc, layer, fields) : fields,
      keepChildren,
    )
  hooks.edit = (it, layer, at) => (canEditText(it, layer) ? new TextEdit(it, layer, at) : edit(it, layer, at))
  // Instances go the same way as texts; the earlier hook sees only the other types.
  hooks.derivedFieldsOf = (node) =>
    isText(node.type) || node.type === 'INSTANCE' ? glyphsToStore(node) : derivedFieldsOf(node)
  hooks.tools.TEXT = (it) => new TextTool(it)
  hooks.tools.TEXT_PATH = (it) => new TextPathTool(it)
}
