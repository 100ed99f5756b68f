import type { AgentToolFunctions } from '../../../agents/calls/env.ts'
import { exportPostsTool } from './exporting.ts'
import { applyTemplateTool, fillSlotsTool, newPostTool, saveTemplateTool } from './making.ts'
import { getBoardTool, listFormatsTool, listTemplatesTool } from './reading.ts'
import { checkPostsTool, resizePostTool, setCampaignTool, setPostTool } from './records.ts'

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
