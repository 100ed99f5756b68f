import { useT } from '../../../design/index.ts'
import { BranchBadge } from '../../../files/branches/BranchBadge.tsx'
import { useUi } from '../../controller/hooks.ts'
import { useBranching } from './state.ts'
import './branching.css'

/** The name of the open file. For a branch, its main file's name and a badge come first. */
export function BranchTitle() {
  const t = useT()
  const name = useUi((ui) => ui.fileName)
  const record = useBranching((state) => state.record)
  const mainName = useBranching((state) => state.mainName)
  if (!record) return name
  return (
    <span className="branch-title">
      <small>
        <span>{mainName ?? t('Main file')}</span> / <BranchBadge branch={record} />
      </small>
      <span>{record.name}</span>
    </span>
  )
}
