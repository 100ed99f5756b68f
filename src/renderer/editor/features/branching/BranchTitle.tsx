import { useT } from '../../../design/index.ts'
import { BranchBadge } from '../../../files/branches/BranchBadge.tsx'
import { useUi } from '../../controller/hooks.ts'
import { useBranching } from './state.ts'
import './branching.css'

/** The open file's name; a branch's after that of its main file. */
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
