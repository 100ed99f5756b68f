import type { BranchRecord } from '../../../../shared/store/index.ts'
import { Badge, useT } from '../../../design/index.ts'
import { useUi } from '../../controller/hooks.ts'
import { useBranching } from './state.ts'
import './branching.css'

const STATUS = {
  active: { tone: 'brand', text: 'Branch' },
  archived: { tone: 'default', text: 'Archived' },
  merged: { tone: 'success', text: 'Merged' },
} as const

export function BranchBadge({ branch }: { branch: Pick<BranchRecord, 'status'> }) {
  const { tone, text } = STATUS[branch.status]
  return <Badge tone={tone}>{useT()(text)}</Badge>
}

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
