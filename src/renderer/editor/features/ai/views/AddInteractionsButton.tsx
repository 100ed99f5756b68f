/*
 * Renders one button that both starts and stops the linking of screens. The selection decides
 * whether it appears, and the current run decides which of the two roles it has.
 */
import { Badge, Button, ignoreDoubleClick, useT } from '../../../../design/index.ts'
import { useEditor, useEngineSelection } from '../../../controller/hooks.ts'
import { aiActionsOf } from '../controller.ts'
import { areTopLevelFrames } from '../reading/screens.ts'
import { useAiState } from './AiPage.tsx'

/**
 * A button in the prototype panel that lets AI link the selected screens. It is shown if at least two screens are
 * selected.
 */
export function AddInteractionsButton() {
  const t = useT()
  const ed = useEditor()
  const ai = aiActionsOf(ed)
  const { run, enabled } = useAiState(ai)
  const { refs } = useEngineSelection(ed.store)
  // The length is checked first because `areTopLevelFrames` is true for an empty list. The hooks
  // stay above this return, since React needs them in the same order on each render.
  if (refs.length < 2 || !areTopLevelFrames(ed, refs)) return null
  // During its own run the button stays enabled, so that it can stop it.
  const isAdding = run?.action === 'add-interactions'
  return (
    <div className="ai-add-interactions">
      <Button
        fullWidth
        icon={isAdding ? undefined : '24.prototyping'}
        aria-busy={isAdding || undefined}
        tooltip={isAdding ? t('Stop') : undefined}
        disabled={!isAdding && (!enabled || run !== null)}
        onClick={isAdding ? ignoreDoubleClick(() => ai.stop()) : () => void ai.addInteractions()}
      >
        {isAdding ? t('Adding interactions…') : t('Add interactions')}
      </Button>
      <Badge>{t('AI')}</Badge>
    </div>
  )
}
