/*
 * Answers an agent's question about one name: engine commands are looked up first and anything
 * else goes to the schema, so a command wins over a property or type that shares its name.
 */
import { type CommandId, ENGINE_COMMAND_DOCS } from '../../../../../engine/index.ts'
import { describePropertyOrType } from '../../../../shared/agents/schema/index.ts'
import { createErrorResult, createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'

export function describeSchemaTool({ field, name }: Record<string, unknown>): ToolResult {
  const asked = String(field ?? name ?? '')
  const command = asked.trim()
  // `hasOwn` keeps a name such as `constructor` from matching an inherited member.
  const args =
    Object.hasOwn(ENGINE_COMMAND_DOCS, command) && ENGINE_COMMAND_DOCS[command as keyof typeof CommandId]
  if (args)
    return createTextResult({
      name: command,
      kind: 'engine command (run_command {engineCommand, args})',
      args,
    })
  const described = describePropertyOrType(asked)
  return described.ok ? createTextResult(described.value) : createErrorResult(described.error)
}
