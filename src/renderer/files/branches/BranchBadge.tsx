/*
 * Maps a branch's status to a badge tone and an English text, which is translated only when the
 * badge is rendered.
 */
import type { BranchRecord } from '../../../shared/store/index.ts'
import { Badge, useT } from '../../design/index.ts'

const STATUS = {
  active: { tone: 'brand', text: 'Branch' },
  archived: { tone: 'default', text: 'Archived' },
  merged: { tone: 'success', text: 'Merged' },
} as const

export function BranchBadge({ branch }: { branch: Pick<BranchRecord, 'status'> }) {
  const { tone, text } = STATUS[branch.status]
  return <Badge tone={tone}>{useT()(text)}</Badge>
}
