import type { AgentToolFunctions } from '../../../agents/calls/tool-env.ts'
import { applyTemplateTool, fillSlotsTool, newPostTool, saveTemplateTool } from './creation-tools.ts'
import { exportPostsTool } from './export-tool.ts'
import { checkPostsTool, resizePostTool, setCampaignTool, setPostTool } from './post-tools.ts'
import { getBoardTool, listFormatsTool, listTemplatesTool } from './reading-tools.ts'

/**
 * The agents' tools for social media posts. They work on the agent's own page, which isn't necessarily the page that
 * the user sees.
 */
export const tools: AgentToolFunctions = {
  get_board: getBoardTool,
  list_formats: listFormatsTool,
  list_templates: listTemplatesTool,
  new_post: newPostTool,
  apply_template: applyTemplateTool,
  fill_slots: fillSlotsTool,
  set_post: setPostTool,
  resize_post: resizePostTool,
  set_campaign: setCampaignTool,
  check_posts: checkPostsTool,
  save_as_template: saveTemplateTool,
  export_posts: exportPostsTool,
}
