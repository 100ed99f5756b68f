/*
 * Provides the agent tool that sets or removes the development status of layers. It checks the
 * arguments first, then writes through `setStatusAndSaveVersion`, and answers only when that has
 * finished.
 */
import { createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import {
  type AgentToolFunctions,
  rejectCall,
  requireNamedLayerIds,
  type ToolEnv,
} from '../../agents/calls/tool-env.ts'
import { setStatusAndSaveVersion } from './review/design-status.ts'
import { canHaveStatus } from './state.ts'

/**
 * Maps the accepted spellings to the stored status. Null is a real value here, which removes the
 * status.
 */
const STATUSES: Readonly<Record<string, 'BUILD' | 'COMPLETED' | null>> = {
  NONE: null,
  REMOVE: null,
  READY_FOR_DEV: 'BUILD',
  BUILD: 'BUILD',
  READY: 'BUILD',
  COMPLETED: 'COMPLETED',
}

async function setDevStatus(env: ToolEnv, args: Readonly<Record<string, unknown>>): Promise<ToolResult> {
  const nodes = [...new Set(requireNamedLayerIds(env, args, 'set_dev_status'))]
  // A missing or null status becomes 'NONE', and ' ready-for dev ' becomes 'READY_FOR_DEV'.
  const asked = String(args.status ?? 'NONE')
    .trim()
    .toUpperCase()
    .replaceAll(/[\s-]+/g, '_')
  // Tests for the key, since the value for 'NONE' and 'REMOVE' is null.
  if (!Object.hasOwn(STATUSES, asked)) rejectCall('status: READY_FOR_DEV, COMPLETED or null (remove).')
  const status = STATUSES[asked]!
  // One unsuitable layer rejects the whole call before anything is written.
  const wrong = nodes.find((id) => !canHaveStatus(env.ed, id))
  if (wrong)
    rejectCall(`${wrong}: a status goes on a top-level frame, component or section (Dev Mode's rule).`)
  const { description } = args
  const more = typeof description === 'string' ? { description: description.slice(0, 1000) } : {}
  const join = async (write: () => void) => {
    await env.ed.whenFree()
    env.write('Set status', write, nodes)
  }
  // Without `join`, the default applies, which adds the version's id to the latest undo step.
  const mark = () => setStatusAndSaveVersion(env.ed, nodes, status, more, env.isOneStep ? join : undefined)
  // Wait until the version is saved and its id is stored in the designs. An agent can't change the document any more
  // after its response has ended.
  await env.write('Set status', () => ({ kept: mark() }), nodes).kept
  return {
    ...createTextResult({ status: status === 'BUILD' ? 'READY_FOR_DEV' : status, nodes }),
    touched: nodes,
  }
}

export const tools: AgentToolFunctions = { set_dev_status: setDevStatus }
