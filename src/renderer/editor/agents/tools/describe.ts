import { type CommandId, ENGINE_COMMAND_DOCS } from '../../../../../engine/index.ts'
import { describeSchema } from '../../../../shared/agents/schema/index.ts'
import { errorResult, type ToolResult, textResult } from '../../../../shared/agents/tool-call.ts'

export function describeTool({ field, name }: Record<string, unknown>): ToolResult {
  const asked = String(field ?? name ?? '')
  const command = asked.trim()
  const args =
    Object.hasOwn(ENGINE_COMMAND_DOCS, command) && ENGINE_COMMAND_DOCS[command as keyof typeof CommandId]
  if (args)
    return textResult({ name: command, kind: 'engine command (run_command {engineCommand, args})', args })
  const described = describeSchema(asked)
  return described.ok ? textResult(described.value) : errorResult(described.error)
}
