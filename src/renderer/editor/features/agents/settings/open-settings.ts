import { agentsOf } from '../../../agents/index.ts'
import type { EditorController } from '../../../controller/controller.ts'

/** Opens the agent settings in the left panel, even if the panel is hidden or shows another tab. */
export function openAgentSettings(ed: EditorController): void {
  ed.ui.set({ railTab: 'agents', uiHidden: false, uiMinimized: false })
  agentsOf(ed).openSetting(null)
}
