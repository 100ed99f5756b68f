/*
 * Maps the names by which agents call the prototype tools to the functions that run them. The keys
 * are what callers send, so renaming one breaks its callers even if the function stays.
 */
import type { AgentToolFunctions } from '../../../agents/calls/tool-env.ts'
import { removeFlowTool, setFlowTool } from './flows.ts'
import { addInteractionTool, removeInteractionTool, updateInteractionTool } from './interactions.ts'
import { getPrototypeTool, setPrototypeSettingsTool } from './settings.ts'

export const tools: AgentToolFunctions = {
  get_prototype: getPrototypeTool,
  add_interaction: addInteractionTool,
  update_interaction: updateInteractionTool,
  remove_interaction: removeInteractionTool,
  set_flow_starting_point: setFlowTool,
  remove_flow_starting_point: removeFlowTool,
  set_prototype_settings: setPrototypeSettingsTool,
}
