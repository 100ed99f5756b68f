/*
 * Lets agents list, save, rename, restore and duplicate versions of the open file. Each tool first
 * loads the version list, which rejects the call if the file's source has no history, and then
 * checks that the source supports the wanted operation. Results are returned as compact records.
 * Changes to the list also refresh the lists shown in the editor.
 */
import { createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import {
  type AgentToolFunctions,
  numberInRange,
  rejectCall,
  requireText,
  type ToolEnv,
} from '../../agents/calls/tool-env.ts'
import { EXPORT_FORBIDDEN_ERROR, isExportAllowed } from '../../controller/permissions.ts'
import type { VersionInfo, VersionInput } from '../../source/document-source.ts'
import { reloadVersions, restoreVersion } from './history.ts'

/**
 * Argument values are unknown here, so the functions check or convert them before use.
 */
type Args = Readonly<Record<string, unknown>>

/**
 * An empty or null description is left out, but `title` is kept even when it is null.
 */
const toolOutputOf = ({ id, kind, title, description, createdAt }: VersionInfo) => ({
  id,
  kind,
  title,
  ...(description && { description }),
  at: new Date(createdAt).toISOString(),
})

function loadVersions({ ed }: ToolEnv): Promise<VersionInfo[]> {
  const { source } = ed
  return (
    source.listVersions?.() ?? rejectCall('This file has no version history (a playground or a preview).')
  )
}

async function listVersionsTool(env: ToolEnv, { limit, named }: Args): Promise<ToolResult> {
  const versions = await loadVersions(env)
  // `named` drops only autosaves, so versions from imports, merges or restores remain. The limit
  // is applied afterwards and counts just the versions that are left.
  const shown = versions.filter(({ kind }) => named !== true || kind !== 'autosave')
  return createTextResult({
    versions: shown.slice(0, Math.round(numberInRange(limit, 1, 200, 50))).map(toolOutputOf),
  })
}

async function saveOrUpdateVersionTool(env: ToolEnv, { id, title, description }: Args): Promise<ToolResult> {
  const { ed } = env
  const { source } = ed
  // The list itself isn't needed, only the rejection for files without a history.
  await loadVersions(env)
  // Fields that aren't strings are omitted rather than set to null. Longer texts are cut, not
  // refused.
  const input: VersionInput = {
    ...(typeof title === 'string' && { title: title.slice(0, 200) }),
    ...(typeof description === 'string' && { description: description.slice(0, 5000) }),
  }
  // An id means that an existing version is edited; without one, a new version is saved.
  if (id != null) {
    if (!source.updateVersion) return rejectCall("Versions can't be renamed here.")
    const updated = await source.updateVersion(requireText(id, 'id', 200), input)
    reloadVersions()
    return createTextResult({ updated: toolOutputOf(updated) })
  }
  if (!source.saveVersion) return rejectCall("Versions can't be saved here.")
  // Save all pending edits first, so that the version includes them.
  await ed.flush()
  const saved = await source.saveVersion(input)
  reloadVersions()
  return createTextResult({ saved: toolOutputOf(saved) })
}

async function restoreOrDuplicateVersionTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const { ed } = env
  const id = requireText(args.id, 'id', 200)
  // Looking up the id first gives the agent a clear answer for an unknown one, and supplies the
  // title for the restore.
  const version = (await loadVersions(env)).find((each) => each.id === id)
  if (!version) return rejectCall(`No version ${id} (list_versions lists them).`)
  if (args.duplicate === true) {
    if (!isExportAllowed(ed)) rejectCall(EXPORT_FORBIDDEN_ERROR)
    if (!ed.source.duplicateVersion) return rejectCall("Versions can't be duplicated here.")
    const { fileKey, name } = await ed.source.duplicateVersion(id)
    return createTextResult({ duplicated: { fileKey, name }, note: 'A new file in Drafts.' })
  }
  if (!ed.source.restoreVersion) return rejectCall("Versions can't be restored here.")
  // `restoreVersion` catches its own errors and returns false, so the result must be checked. It
  // also flushes pending edits and reloads the lists, which is why neither happens here.
  if (!(await restoreVersion(ed, version, version.title ?? undefined)))
    return rejectCall("The version couldn't be restored.")
  return createTextResult({
    restored: toolOutputOf(version),
    note: "A step of the user's own history: their undo takes it back.",
  })
}

export const tools: AgentToolFunctions = {
  list_versions: listVersionsTool,
  save_version: saveOrUpdateVersionTool,
  restore_version: restoreOrDuplicateVersionTool,
}
