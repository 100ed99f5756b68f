/*
 * Edits the conditions of one conditional action. The component keeps no state of its own: the
 * branches come from the action, and each edit builds a new list and passes a copy of the action
 * to the parent. `ExpressionField` does the showing and typing of a condition.
 */
import type { EngineConditionalActions, EnginePrototypeAction } from '../../../../../shared/schema/index.ts'
import { Button, IconButton, useT } from '../../../../design/index.ts'
import { useEntryNames } from '../../../panel/list-entries.ts'
import { ExpressionField } from './ExpressionField.tsx'
import type { WriteValue } from './TriggerSettings.tsx'

interface Props {
  action: EnginePrototypeAction
  onChange: WriteValue<EnginePrototypeAction>
}

const NO_BRANCHES: readonly EngineConditionalActions[] = []

/**
 * Fields for the conditions of a conditional action: one for `if` and one for each `else if`. The last branch is `else`
 * and has no condition.
 */
export function ConditionFields({ action, onChange }: Props) {
  const t = useT()
  const branches = action.conditionalActions ?? NO_BRANCHES
  // Copies the action with the new branches, so that its other fields are kept and the current
  // list isn't modified.
  const write = (conditionalActions: readonly EngineConditionalActions[], label = 'Edit conditional') =>
    onChange({ ...action, conditionalActions: [...conditionalActions] }, label)
  // The slice starts at 0, so `at` is also the branch's index in `branches`. The button below
  // inserts just before `else`: with `if`, `else if` and `else`, `Math.max(1, 2)` gives 2, and
  // `else` moves to 3. The 1 keeps a new branch from going in front of `if`.
  const asked = branches.slice(0, -1)
  const names = useEntryNames(branches)
  return (
    <>
      {asked.map((branch, at) => (
        <div key={names[at]} className="condition-branch">
          <span className="expression-prefix">{at === 0 ? t('if') : t('else if')}</span>
          <ExpressionField
            label={t('Condition')}
            data={branch.condition}
            onCommit={(condition) => write(branches.with(at, { ...branch, condition }))}
          />
          {at > 0 && (
            <IconButton
              icon="24.minus.small"
              label={t('Remove condition')}
              onClick={() => write(branches.toSpliced(at, 1), 'Remove condition')}
            />
          )}
        </div>
      ))}
      <Button
        fullWidth
        onClick={() =>
          write(branches.toSpliced(Math.max(1, branches.length - 1), 0, { actions: [] }), 'Add condition')
        }
      >
        {t('Add else if')}
      </Button>
    </>
  )
}
