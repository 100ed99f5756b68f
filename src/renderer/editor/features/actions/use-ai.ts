import { useEffect, useState, useSyncExternalStore } from 'react'
import { type AiActions, findImageAction, getAi } from '../../ai/service.ts'
import type { EditorController } from '../../controller/controller.ts'
import { type AiRow, IMAGE_EDITING } from './ai-rows.ts'
import { closeActionsMenu } from './close.ts'

const neverSubscribe = () => () => {}
const getNull = () => null

/** Returns the AI actions of the open file and their state. Both are null if AI actions aren't available. */
export function useAiActions(ed: EditorController) {
  const [actions] = useState(() => getAi()?.of(ed) ?? null)
  const state = useSyncExternalStore(
    actions ? (listener) => actions.subscribe(listener) : neverSubscribe,
    actions ? () => actions.get() : getNull,
  )
  useEffect(() => {
    void actions?.refreshAvailability()
    return () => actions?.handlePanelClosed()
  }, [actions])
  return { actions, state }
}

/**
 * Starts an AI action, or opens its form if it needs more information first. Returns false if the action isn't
 * available.
 */
export function runAiAction(ed: EditorController, { section, action, form }: AiRow): boolean {
  if (section === IMAGE_EDITING) {
    const own = findImageAction(action)
    if (!own) return false
    closeActionsMenu(ed)
    own.run(ed)
    return true
  }
  const actions = getAi()?.of(ed)
  if (!actions) return false
  if (form) actions.openForm(form)
  else
    void startAiAction(actions, action).then((result) => {
      if (result != null && !actions.get().error) closeActionsMenu(ed)
    })
  return true
}

function startAiAction(actions: AiActions, action: string): Promise<unknown> {
  const options = { fromPanel: true }
  if (action === 'rename-layers') return actions.renameLayers(options)
  if (action === 'shorten') return actions.editTexts({ kind: 'shorten' }, options)
  return actions.addInteractions(options)
}
