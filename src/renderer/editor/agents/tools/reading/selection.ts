import { type ToolResult, textResult } from '../../../../../shared/agents/tool-call.ts'
import type { ToolEnv } from '../../calls/env.ts'
import { brief } from '../brief.ts'

export function getSelection({ ed }: Pick<ToolEnv, 'ed'>): ToolResult {
  const pages = ed.engine.pages().map(({ guid, name }) => ({ id: guid, name }))
  return textResult({
    file: ed.ui.get().fileName,
    page: pages.find(({ id }) => id === ed.store.page) ?? null,
    pages,
    selection: ed.selectedNodes().map((node) => brief(node, ed.engine)),
  })
}
