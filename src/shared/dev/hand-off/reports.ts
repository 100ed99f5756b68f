/*
 * Turns an unknown value into a status report, or throws a StoreError. The kind is looked up first
 * because it determines which statuses are accepted; ids and texts are then normalized into a new
 * object, so other fields are dropped.
 */
import { isObject } from '../../json.ts'
import { StoreError } from '../../store/index.ts'
import { toSingleLine, validateNodeId } from './validate.ts'

/** For each kind of notification about a design, the statuses that the design may have. */
const KIND_STATUS = {
  ready: ['READY_FOR_DEV'],
  completed: ['COMPLETED'],
  removed: ['NONE'],
  changed_done: ['READY_FOR_DEV', 'COMPLETED'],
} as const
export type ReportKind = keyof typeof KIND_STATUS
export interface StatusReport {
  nodeId: string
  nodeName: string
  status: 'READY_FOR_DEV' | 'COMPLETED' | 'NONE'
  kind: ReportKind
  changeMessage?: string
}

export function validateStatusReport(value: unknown): StatusReport {
  if (!isObject(value)) throw new StoreError('invalid', 'a status report is {nodeId, nodeName, status, kind}')
  const { kind, status, changeMessage } = value
  // Object.hasOwn keeps inherited names such as "toString" from passing as a kind. An unknown kind
  // gets an empty list of statuses, so it fails with the same error as a mismatched status.
  const known = typeof kind === 'string' && Object.hasOwn(KIND_STATUS, kind)
  const statuses: readonly unknown[] = known ? KIND_STATUS[kind as ReportKind] : []
  if (!statuses.includes(status))
    throw new StoreError('invalid', "the status doesn't go with the kind of change")
  // An empty message adds no changeMessage key to the result.
  const message = typeof changeMessage === 'string' ? changeMessage.trim().slice(0, 1000) : ''
  return {
    nodeId: validateNodeId(value.nodeId),
    nodeName: toSingleLine(value.nodeName, 200) ?? '',
    status: status as StatusReport['status'],
    kind: kind as ReportKind,
    ...(message && { changeMessage: message }),
  }
}
