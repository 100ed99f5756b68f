import { OK } from '../../../../../../engine/index.ts'
import {
  commonDevStatus,
  createStatusReports,
  type MarkOptions,
  type MarkTarget,
  planStatusWrites,
  statusVersionTitle,
} from '../../../../../shared/dev/review/mark.ts'
import { devStatusForOwnerStatus, setStatusVersion, statusIn } from '../../../../../shared/dev/statuses.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import { showToast } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'

type StatusToSet = Parameters<typeof planStatusWrites>[1]

function readStatusFields({ engine }: EditorController, ids: readonly string[]): MarkTarget[] {
  return engine
    .readNodes(ids, { fields: ['name', 'pluginData', 'sectionStatusInfo', 'editInfo'] })
    .map(({ guid: id, name = '', pluginData, sectionStatusInfo, editInfo }) => ({
      id,
      name,
      ...(pluginData && { pluginData }),
      ...(sectionStatusInfo && { sectionStatusInfo }),
      ...(editInfo && { editInfo }),
    }))
}

/** Returns the status that all of these designs have, or "mixed" if they differ. */
export const commonStatusOf = (ed: EditorController, ids: readonly string[]) =>
  commonDevStatus(readStatusFields(ed, ids))

/** Makes a change as part of the previous undo step, so that both are undone together. */
type WriteJoiner = (write: () => void) => void | Promise<void>

/**
 * Sets the status of designs as one undo step, and notifies people who follow the file. Also saves a version of the
 * file, with which later changes can be compared. Resolves when the version's id is stored in the designs.
 */
export function setStatusAndSaveVersion(
  ed: EditorController,
  designIds: readonly string[],
  status: StatusToSet,
  options: MarkOptions = {},
  joinUndoStep: WriteJoiner = (write) => addToLatestUndoStep(ed, write),
): Promise<void> {
  const targets = ed.engine.destroyed ? [] : readStatusFields(ed, designIds)
  if (!targets.length) return Promise.resolve()
  const { label, workflow, writes } = planStatusWrites(targets, status, options, Date.now())
  const taken = new Set<string>()
  ed.batch(label, () => {
    for (const { id, fields } of writes) if (ed.engine.setProps([id], fields) === OK) taken.add(id)
  })
  const marked = targets.filter(({ id }) => taken.has(id))
  if (marked.length < targets.length) showToast({ kind: 'error', message: t("The status couldn't be set") })
  const title = statusVersionTitle(marked, workflow, t)
  const { source } = ed
  for (const report of createStatusReports(marked, status, options))
    source.devMode?.reportStatus(report).catch((error) => console.warn('editor: status not told', error))
  return title ? saveVersionOfStatus(ed, marked, title, joinUndoStep) : Promise.resolve()
}

async function saveVersionOfStatus(
  ed: EditorController,
  designs: readonly MarkTarget[],
  title: string,
  joinUndoStep: WriteJoiner,
): Promise<void> {
  try {
    const version = await ed.source.saveVersion?.({ title })
    if (version && !ed.engine.destroyed) await joinUndoStep(() => storeVersionId(ed, designs, version.id))
  } catch (error) {
    console.warn('editor: no version kept', error)
  }
}

/**
 * Stores the id of the saved version in the designs, so that they can be compared with it later. The version's time
 * isn't enough to find it, because the clocks of the service and this device differ.
 */
function storeVersionId(
  { engine }: EditorController,
  designTargets: readonly MarkTarget[],
  versionId: string,
): void {
  const ids = designTargets.map(({ id }) => id)
  // Skip designs that have lost their status in the meantime.
  for (const { guid, pluginData } of engine.readNodes(ids, { fields: ['pluginData'] }))
    if (statusIn(pluginData, null))
      engine.setProps([guid], { pluginData: setStatusVersion(pluginData, versionId) })
}

/** Adds a change to the latest undo step, because undoing it separately would make no sense. */
function addToLatestUndoStep({ engine }: EditorController, write: () => void): void {
  if (engine.txnBeginAmend(engine.undoState().undoLabel) !== OK) return
  write()
  engine.txnCommit()
}

/** Sets one of the workflow statuses, such as "In progress" or "In review". Null removes the status. */
export function setWorkflowStatus(
  ed: EditorController,
  designIds: readonly string[],
  workflowStatus: string | null,
): void {
  const status = devStatusForOwnerStatus(workflowStatus)
  void setStatusAndSaveVersion(ed, designIds, status === 'NONE' ? null : status, { workflow: workflowStatus })
}
