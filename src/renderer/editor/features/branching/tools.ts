import { createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import {
  type AgentToolFunctions,
  rejectCall,
  requireText,
  type ToolEnv,
} from '../../agents/calls/tool-env.ts'
import { branchingOf } from './state.ts'

/**
 * Creates a branch of the open file for an agent. This is the action "branch" of the tool `file_action`. The main
 * process handles the tool's other actions.
 */
async function createBranchForAgent(env: ToolEnv, args: Record<string, unknown>): Promise<ToolResult> {
  const { ed } = env
  if (args.action !== 'branch') return rejectCall(`action: ${String(args.action)} isn't done here.`)
  const branching = branchingOf(ed)
  if (!branching) return rejectCall("This file can't have branches.")
  const name = requireText(args.name, 'name', 200).trim()
  // Save pending edits first, so that the branch contains them.
  await ed.flush()
  const { branchFileKey } = await branching.branches.create(branching.fileKey, name)
  return createTextResult({
    branched: { fileKey: branchFileKey, name },
    note: "It isn't opened: file_action open does that.",
  })
}

export const tools: AgentToolFunctions = { file_action: createBranchForAgent }
