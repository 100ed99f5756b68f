/*
 * Gives agents the library functions of the editor as tools. A call first checks its arguments,
 * then refreshes the libraries' state, and then hands the work to the library code or, for
 * inserting, to an engine command. Anything that can't be done ends in rejectCall with a text that
 * the agent can read and act on, where possible before the file is changed. Successful calls
 * return a small JSON-like result with ids, keys and names for later calls.
 */
import { createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import {
  type AgentToolFunctions,
  rejectCall,
  requireLayer,
  requireText,
  type ToolEnv,
} from '../../agents/calls/tool-env.ts'
import { runEngineCommandOrThrow } from '../../agents/tools/run-engine.ts'
import { applyLibraryUpdates } from '../../libraries/apply-updates.ts'
import { setLibraryEnabled } from '../../libraries/enable-library.ts'
import { importAsset } from '../../libraries/import-assets.ts'
import { isComponentKind, listInstances } from '../../libraries/library-copies.ts'
import { componentIdsOf, librariesOf } from '../../libraries/library-index.ts'
import { checkDraft } from '../../libraries/publishing/checks.ts'
import { createPublishDraft } from '../../libraries/publishing/publish-draft.ts'
import { publishLibrary } from '../../libraries/publishing/publish-library.ts'
import { isChangedItem, planPublication } from '../../libraries/publishing/publish-plan.ts'
import { planLibrarySwap, swapLibrary } from '../../libraries/swap-library.ts'
import { withoutRemovals } from '../../libraries/updates.ts'

type Args = Readonly<Record<string, unknown>>

/**
 * Goes into the results of updating and swapping, so that the agent knows these changes share the
 * user's undo history.
 */
const UNDO_NOTE = "A step of the user's own history: their undo takes it back."
const MAX_NAMED_INSTANCES = 400

/**
 * The state is read after the refresh, because one taken earlier could lack libraries that have
 * been added since.
 */
async function loadLibrariesOrReject({ ed }: ToolEnv) {
  const libraries = librariesOf(ed)
  await libraries.refresh()
  const state = libraries.get()
  if (!state.on) rejectCall("Libraries aren't available in this file.")
  return { libraries, state }
}

/**
 * Returns a function that summarises how the file uses a library component: the number of its instances, their most
 * frequent names and the id of one of them.
 */
function createComponentUsageReader({ ed }: ToolEnv) {
  const { engine } = ed
  const pages = engine.pages().map(({ guid }) => guid)
  // Maps each main component to the ids of its instances. It is filled once, so that asking about
  // many components doesn't search the pages again.
  const byMain = new Map<string, string[]>()
  for (const { id, main } of listInstances(engine, pages, { nested: true }))
    byMain.set(main, [...(byMain.get(main) ?? []), id])
  return (mains: readonly string[]) => {
    // One copy can stand for several component ids; their instances are counted together.
    const ids = mains.flatMap((main) => byMain.get(main) ?? [])
    // Lets the caller leave the usage out instead of reporting zeros.
    if (ids.length === 0) return undefined
    const names = new Map<string, number>()
    // Reading names is limited to the first 400 instances to bound the cost, while the counts
    // cover all of them. With 1000 instances, the names are the most frequent among 400, but
    // instances is 1000.
    for (const { name = '' } of engine.readNodes(ids.slice(0, MAX_NAMED_INSTANCES), { fields: ['name'] }))
      names.set(name, (names.get(name) ?? 0) + 1)
    // The sort is stable, so names that occur equally often stay in the order in which they were
    // found.
    const instanceNames = [...names].sort(([, a], [, b]) => b - a).slice(0, 3)
    return {
      instances: ids.length,
      topLevel: ids.filter((id) => !id.startsWith('I')).length,
      instanceNames: instanceNames.map(([name]) => name),
      sample: ids[0],
    }
  }
}

/**
 * With assets, the call lists what that one library offers and stops there. Without it, the call
 * describes the whole file: enabled libraries with what is in use, others that could be enabled,
 * and waiting updates.
 */
async function getLibrariesTool(env: ToolEnv, { assets }: Args): Promise<ToolResult> {
  const { libraries, state } = await loadLibrariesOrReject(env)
  if (assets != null) {
    const library = requireText(assets, 'assets', 200)
    const manifest = await libraries.manifest(library)
    if (!manifest) return rejectCall(`No library ${library} (get_libraries lists them).`)
    // Assets that are there just because others depend on them are left out, as they aren't meant
    // to be picked.
    const listed = manifest.assets.filter(({ dependencyOnly }) => !dependencyOnly)
    return createTextResult({ library, assets: listed.map(({ key, kind, name }) => ({ key, kind, name })) })
  }
  // Created once for all libraries, since it goes through the instances on every page.
  const usage = createComponentUsageReader(env)
  const copies = libraries.copies()
  // Variables are left out. Copies that aren't components, such as styles, are listed without
  // usage, and so are components without instances.
  const held = (library: string) =>
    copies
      .filter((copy) => copy.library === library && copy.kind !== 'VARIABLE')
      .map((copy) => {
        const used = isComponentKind(copy.kind) ? usage(componentIdsOf(env.ed, copy)) : undefined
        return { key: copy.key, kind: copy.kind, name: copy.name, ...(used && { usage: used }) }
      })
  // An enabled library isn't repeated under available. An update can concern several copies; the
  // first one gives it its name.
  return createTextResult({
    enabled: state.enabled.map((fileKey) => ({
      fileKey,
      name: libraries.nameOf(fileKey),
      inUse: held(fileKey),
    })),
    available: state.available
      .filter(({ fileKey }) => !state.enabled.includes(fileKey))
      .map(({ fileKey, name }) => ({ fileKey, name })),
    updates: libraries.availableUpdates().map(({ id, libraryName, kind, copies: [copy] }) => ({
      id,
      library: libraryName,
      kind,
      name: copy?.name,
    })),
  })
}

async function setLibraryEnabledTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const library = requireText(args.library, 'library', 200)
  const { state } = await loadLibrariesOrReject(env)
  // Leaving the argument out adds the library; just the value false removes it.
  const on = args.enabled !== false
  // Removing isn't checked against the list, so a library that is no longer available can still be
  // taken out of the file. Adding one that is already enabled passes too.
  if (on && !state.available.some(({ fileKey }) => fileKey === library) && !state.enabled.includes(library))
    rejectCall(`No library ${library} (get_libraries lists them).`)
  await setLibraryEnabled(env.ed, library, on)
  return createTextResult({ library, enabled: on })
}

async function acceptUpdatesTool(env: ToolEnv): Promise<ToolResult> {
  const { libraries } = await loadLibrariesOrReject(env)
  // Filtered before the check for an empty list, so a file whose updates are all dropped here is
  // told that there is nothing to take.
  const updates = withoutRemovals(libraries.availableUpdates())
  if (updates.length === 0) rejectCall('There are no updates to take.')
  return createTextResult({ updated: await applyLibraryUpdates(env.ed, updates), note: UNDO_NOTE })
}

async function swapLibraryTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const [from, to] = [requireText(args.from, 'from', 200), requireText(args.to, 'to', 200)]
  if (from === to) rejectCall('from, to: two libraries.')
  await loadLibrariesOrReject(env)
  const plan = await planLibrarySwap(env.ed, from, to)
  if (!plan) return rejectCall(`The library ${to} can't be read.`)
  // Splits the plan by whether the other library has a match. Of 5 rows with 3 matches, 3 are
  // swapped and the names of the other 2 are returned, so that the agent can tell the user what
  // stayed.
  const [found, lacking] = [plan.rows.filter(({ match }) => match), plan.rows.filter(({ match }) => !match)]
  const withoutPartner = lacking.map(({ copy }) => copy.name)
  // Stops before anything is written, so that no empty undo step can come from this call.
  if (found.length === 0) rejectCall(`Nothing of ${from} in this file has a partner in ${to}.`)
  const keys = new Set(found.map(({ copy }) => copy.key))
  const swapped = await swapLibrary(env.ed, plan, { keys, swapDefaults: true })
  return createTextResult({ swapped, withoutPartner, note: UNDO_NOTE })
}

async function insertComponentTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const { ed } = env
  const library = requireText(args.library, 'library', 200)
  const key = requireText(args.key, 'key', 200)
  // Checked before the import, so that a wrong parentId doesn't leave an imported component behind
  // that nothing uses.
  const parent = args.parentId == null ? null : requireLayer(env, args.parentId, []).guid
  await loadLibrariesOrReject(env)
  // The import comes first because the engine command needs the id of the component's copy in this
  // file, not the library's key.
  const main = await importAsset(ed, library, key)
  if (!main) return rejectCall(`No component ${key} in ${library} (get_libraries with assets lists them).`)
  // Coordinates that aren't numbers are dropped rather than rejected, and the command then runs
  // without them.
  const place = {
    ...(typeof args.x === 'number' && { x: args.x }),
    ...(typeof args.y === 'number' && { y: args.y }),
    ...(parent && { parent }),
  }
  const [created] = env.write('Insert component', () =>
    runEngineCommandOrThrow(env, 'INSERT_INSTANCE', { main, ...place }),
  )
  // The new layer is also reported as touched, next to the result that the agent reads.
  return { ...createTextResult({ created }), touched: created ? [created] : [] }
}

/**
 * Publishes what has changed and has no errors. Changed assets with errors are held back and named
 * in the result, unless something in the publication depends on them, in which case nothing is
 * published.
 */
async function publishLibraryTool(env: ToolEnv, { description }: Args): Promise<ToolResult> {
  const { ed } = env
  const { state } = await loadLibrariesOrReject(env)
  if (state.inDrafts) rejectCall('A file in Drafts can’t be published: the user moves it to a folder first.')
  const draft = await createPublishDraft(ed)
  const { limits, errors } = await checkDraft(ed, draft)
  const isWrong = (key: string) => limits.has(key) || errors.has(key)
  // Removed assets count as changes as well, since they need a new version of the library too.
  const changed = [...draft.items.filter(isChangedItem), ...draft.removed]
  const selected = new Set(changed.flatMap(({ key }) => (isWrong(key) ? [] : [key])))
  const heldBack = changed.flatMap(({ key, name }) => (isWrong(key) ? [name] : []))
  // The plan can include assets beyond the selected ones. If A is fine but needs B, which has an
  // error, B turns up here although it was never selected, and the call is rejected. If A doesn't
  // need B, A is published and B is held back.
  const needed = [...planPublication(draft, selected).chosen].filter(isWrong)
  if (needed.length > 0) rejectCall(`What is published needs assets with errors: ${heldBack.join(', ')}.`)
  // Tells a file in which every change has an error apart from one without changes.
  if (selected.size === 0)
    rejectCall(heldBack.length > 0 ? `These have errors: ${heldBack.join(', ')}.` : 'Nothing has changed.')
  // Trimmed before it is cut, so that leading spaces don't use up the 5000 characters.
  const about = typeof description === 'string' ? description.trim().slice(0, 5000) : ''
  const { version } = await publishLibrary(ed, draft, { selected, description: about })
  return createTextResult({
    published: { version, changes: selected.size },
    ...(heldBack.length > 0 && { heldBack }),
  })
}

/**
 * The keys are the names by which agents call the tools; messages above mention get_libraries, so
 * renaming it means changing them too.
 */
export const tools: AgentToolFunctions = {
  get_libraries: getLibrariesTool,
  set_library_enabled: setLibraryEnabledTool,
  accept_library_updates: acceptUpdatesTool,
  swap_library: swapLibraryTool,
  insert_library_component: insertComponentTool,
  publish_library: publishLibraryTool,
}
