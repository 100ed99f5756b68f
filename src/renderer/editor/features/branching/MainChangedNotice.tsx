import { Button, IconButton, useT } from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { branchingOf, useBranching } from './state.ts'
import './branching.css'

/** Notice in a branch that its main file has changed since the branch was created or last updated. */
export function MainChangedNotice() {
  const t = useT()
  const branching = branchingOf(useEditor())
  const shows = useBranching(
    ({ record, mainChanged, quietUntil, window }) =>
      record?.status === 'active' && mainChanged && !window && quietUntil < Date.now(),
  )
  const viewOnly = useUi((ui) => ui.viewOnly)
  if (!shows || !branching || viewOnly) return null
  const { fileKey } = branching
  return (
    <div className="branch-notice" role="status">
      <span>{t('There are updates from the main file')}</span>
      <Button variant="primary" onClick={() => branching.open({ kind: 'update', branchFileKey: fileKey })}>
        {t('Update')}
      </Button>
      <IconButton icon="24.close.small" label={t('Dismiss')} onClick={() => branching.dismissNotice()} />
    </div>
  )
}
