import { Button, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { openFile } from '../../links/open-file.ts'
import { branchingOf, useBranching } from './state.ts'
import './branching.css'

/**
 * Warning in a branch that is already merged. Branches of local files can still be edited then, but the changes no
 * longer reach the main file.
 */
export function MergedNotice() {
  const t = useT()
  const branching = branchingOf(useEditor())
  const shows = useBranching(
    ({ record, window }) => record?.status === 'merged' && record.branchKey === null && !window,
  )
  if (!shows || !branching) return null
  return (
    <div className="branch-notice" role="status">
      <span>{t('This branch was merged. What you change here won’t reach the main file.')}</span>
      <Button variant="primary" onClick={() => void openFile(branching.mainFileKey)}>
        {t('Go to main file')}
      </Button>
    </div>
  )
}
