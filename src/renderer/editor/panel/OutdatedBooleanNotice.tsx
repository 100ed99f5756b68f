/*
 * Shows a note with an update button if the given layers include a boolean group and the engine
 * currently allows the upgrade command. Otherwise it renders nothing.
 */
import type { NodeRecord } from '../../../../engine/index.ts'
import { Button, useT } from '../../design/index.ts'
import { isEngineCommandEnabled, runEditorCommand } from '../commands/index.ts'
import { useEditor, useTopics } from '../controller/hooks.ts'
import type { ShownFields } from './shown-fields.ts'

/** Offers to update boolean groups from older files. Until the user does so, they keep their old appearance. */
export function OutdatedBooleanNotice({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  // Whether the engine allows the command isn't part of `nodes`. The notice therefore also listens
  // for changes of selection and undo, or it could keep showing an old answer.
  useTopics(ed.store, 'selection', 'undo')
  const some = nodes.some(({ type }) => type === 'BOOLEAN_OPERATION')
  if (!some || !isEngineCommandEnabled(ed, 'UPGRADE_VECTOR_OPERATION')) return null
  return (
    <div className="design-note">
      <p>
        {nodes.length === 1
          ? t('This boolean group uses an older version of boolean operations.')
          : t('These boolean groups use an older version of boolean operations.')}
      </p>
      <Button onClick={() => runEditorCommand(ed, 'vector.update-boolean')}>{t('Update')}</Button>
    </div>
  )
}
OutdatedBooleanNotice.shows = {} satisfies ShownFields
