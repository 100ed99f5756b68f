import { agentsOf } from '../../../agents/index.ts'
import type { EditorController } from '../../../controller/controller.ts'

/** The panel's settings, from wherever one is. */
export function openAgentSettings(ed: EditorController): void {
  ed.ui.set({ railTab: 'agents', uiHidden: false, uiMinimized: false })
  agentsOf(ed).openSetting(null)
}
