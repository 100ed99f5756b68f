import type { AgentRuns } from '../../../agents/calls/env.ts'
import { exportPostsTool } from './exporting.ts'
import { applyTemplateTool, fillSlotsTool, newPostTool, saveTemplateTool } from './making.ts'
import { getBoard, listFormats, listTemplates } from './reading.ts'
import { checkPostsTool, resizePostTool, setCampaignTool, setPostTool } from './records.ts'

/** What agents do with posts. Their page is their own: the one that the person looks at may be another. */
export const tools: AgentRuns = {
  get_board: getBoard,
  list_formats: listFormats,
  list_templates: listTemplates,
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
