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

/** Runs a write that belongs to what was just done. */
type Join = (write: () => void) => void | Promise<void>

/**
 * Gives designs a status, as one step. A version of the file is kept with it, to compare later changes with, and
 * followers of the file hear of it. Ends when the version is noted, too.
 */
export function markDesigns(
  ed: EditorController,
  ids: readonly string[],
  status: Marked,
  options: MarkOptions = {},
  join: Join = (write) => joinNewest(ed, write),
): Promise<void> {
  const targets = ed.engine.destroyed ? [] : targetsOf(ed, ids)
  if (!targets.length) return Promise.resolve()
  const { label, workflow, writes } = markWrites(targets, status, options, Date.now())
  const taken = new Set<string>()
  ed.batch(label, () => {
    for (const { id, fields } of writes) if (ed.engine.setProps([id], fields) === OK) taken.add(id)
  })
  const marked = targets.filter(({ id }) => taken.has(id))
  if (marked.length < targets.length) showToast({ kind: 'error', message: t("The status couldn't be set") })
  const title = versionTitle(marked, workflow, t)
  const { source } = ed
  for (const report of statusReports(marked, status, options))
    source.devMode?.reportStatus(report).catch((error) => console.warn('editor: status not told', error))
  return title ? keepVersion(ed, marked, title, join) : Promise.resolve()
}

async function keepVersion(
  ed: EditorController,
  marked: readonly MarkTarget[],
  title: string,
  join: Join,
): Promise<void> {
  try {
    const version = await ed.source.saveVersion?.({ title })
    if (version && !ed.engine.destroyed) await join(() => noteVersion(ed, marked, version.id))
  } catch (error) {
    console.warn('editor: no version kept', error)
  }
}

/** Clocks of the service and of this computer differ, so the version can't be told by its time. */
function noteVersion({ engine }: EditorController, marked: readonly MarkTarget[], version: string): void {
  const ids = marked.map(({ id }) => id)
  // it may have lost its status meanwhile
  for (const { guid, pluginData } of engine.readNodes(ids, { fields: ['pluginData'] }))
    if (statusIn(pluginData, null)) engine.setProps([guid], { pluginData: withVersion(pluginData, version) })
}

/** Nobody undoes such a write by itself. */
function joinNewest({ engine }: EditorController, write: () => void): void {
  if (engine.txnBeginAmend(engine.undoState().undoLabel) !== OK) return
  write()
  engine.txnCommit()
}

/** Sets one of the owner's statuses, null for none. */
export function setWorkflow(ed: EditorController, ids: readonly string[], workflow: string | null): void {
  const status = devStatusFor(workflow)
  void markDesigns(ed, ids, status === 'NONE' ? null : status, { workflow })
}
