import { OK } from '../../../../../../engine/index.ts'
import {
  commonStatus,
  type MarkOptions,
  type MarkTarget,
  markWrites,
  statusReports,
  versionTitle,
} from '../../../../../shared/dev/review/mark.ts'
import { devStatusFor, statusIn, withVersion } from '../../../../../shared/dev/statuses.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import { showToast } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'

type Marked = Parameters<typeof markWrites>[1]

function targetsOf({ engine }: EditorController, ids: readonly string[]): MarkTarget[] {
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

/** The dev status that designs share. */
export const statusOfTargets = (ed: EditorController, ids: readonly string[]) =>
  commonStatus(targetsOf(ed, ids))

/**
 * Gives designs a status, as one step. A version of the file is kept with it, to compare later changes with, and
 * followers of the file hear of it.
 */
export function markDesigns(
  ed: EditorController,
  ids: readonly string[],
  status: Marked,
  options: MarkOptions = {},
): void {
  if (ed.engine.destroyed) return
  const targets = targetsOf(ed, ids)
  if (!targets.length) return
  const { label, workflow, writes } = markWrites(targets, status, options, Date.now())
  const taken = new Set<string>()
  ed.batch(label, () => {
    for (const { id, fields } of writes) if (ed.engine.setProps([id], fields) === OK) taken.add(id)
  })
  const marked = targets.filter(({ id }) => taken.has(id))
  if (marked.length < targets.length) showToast({ kind: 'error', message: t("The status couldn't be set") })
  const title = versionTitle(marked, workflow, t)
  const { source } = ed
  if (title)
    source.saveVersion?.({ title }).then(
      ({ id }) => noteVersion(ed, marked, id),
      (error) => console.warn('editor: no version kept', error),
    )
  for (const report of statusReports(marked, status, options))
    source.devMode?.reportStatus(report).catch((error) => console.warn('editor: status not told', error))
}

/**
 * Clocks of the service and of this computer differ, so the version can't be told by its time. The note joins the newest
 * step: nobody undoes it by itself.
 */
function noteVersion({ engine }: EditorController, marked: readonly MarkTarget[], version: string): void {
  if (engine.destroyed || engine.txnBeginAmend(engine.undoState().undoLabel) !== OK) return
  const ids = marked.map(({ id }) => id)
  // it may have lost its status meanwhile
  for (const { guid, pluginData } of engine.readNodes(ids, { fields: ['pluginData'] }))
    if (statusIn(pluginData, null)) engine.setProps([guid], { pluginData: withVersion(pluginData, version) })
  engine.txnCommit()
}

/** Sets one of the owner's statuses, null for none. */
export function setWorkflow(ed: EditorController, ids: readonly string[], workflow: string | null): void {
  const status = devStatusFor(workflow)
  markDesigns(ed, ids, status === 'NONE' ? null : status, { workflow })
}
