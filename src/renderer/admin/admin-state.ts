/**
 * The state that all areas of the admin console share. It contains the organisation, the store with its data, and a
 * version number. After each change the version increases, and all lists are loaded again.
 */
import { createContext, useContext, useEffect, useMemo, useRef, useState } from 'react'
import type { ExportKind } from '../../shared/cloud/orgs/activity.ts'
import type { OrganisationStore } from '../../shared/cloud/orgs/index.ts'
import type { PrivatePlugin } from '../../shared/cloud/orgs/library-plugin-records.ts'
import type { ActivityQuery, PeopleQuery, TeamQuery } from '../../shared/cloud/orgs/records.ts'
import { downloadBytes } from '../boot/download.ts'
import { dismissToast, showToast } from '../design/index.ts'
import { errorMessageOf, type LoadedData, runOrShowError, useLoadedData } from '../load-and-run.ts'
import type { SharedFonts } from './fonts.ts'

type GroupCalls = 'groups' | 'createGroup' | 'updateGroup' | 'setGroupMembers' | 'deleteGroup'
interface StoreParts extends Omit<OrganisationStore, 'orgs' | 'teams'> {
  orgs: Pick<OrganisationStore['orgs'], 'get' | GroupCalls>
  teams: Pick<OrganisationStore['teams'], 'update' | 'restore'>
}
/**
 * Loads and changes the organisation's data. Some parts are optional: if one is missing, the console hides the areas
 * that need it.
 */
export type ConsoleStore = Pick<StoreParts, 'admin'> & Partial<StoreParts>

/** Ids of the areas in the console's sidebar. */
export type AreaId =
  | 'dashboard'
  | 'people'
  | 'groups'
  | 'seatRequests'
  | 'guestRequests'
  | 'teams'
  | 'workspaces'
  | 'drafts'
  | 'libraries'
  | 'fonts'
  | 'plugins'
  | 'billing'
  | 'settings'
  | 'activity'
  | 'logs'

export interface AdminInputs {
  orgId: string
  store: ConsoleStore
  /** Receives an exported list. Without it, the browser downloads the list. */
  onExportCsv?: (name: string, text: string) => void
  /** Returns the current time in ms, for tests with a fixed time. Default: `Date.now`. */
  now?: () => number
  /** Calls for the organisation's fonts. Missing where fonts can't be uploaded, such as in a browser. */
  fonts?: SharedFonts
  /** Set if the user manages only this workspace, not the whole organisation. */
  workspace?: { id: string; name: string }
  /** Whether the user manages only billing groups. */
  groupsOnly?: boolean
  /** Registers a listener for changes by other admins. Returns a function that removes it. */
  watch?: (listener: () => void) => () => void
  /** Tests an identity provider by logging in through it. */
  onTestSso?: (tenantId: string) => Promise<void>
  onTryPlugin?: (plugin: PrivatePlugin) => void
}

/** Result of a change, or null if it failed. In that case the user has already seen an error message. */
export type ChangeResult<Value> = { value: Value } | null

export interface AdminState extends AdminInputs {
  now: () => number
  /** Increased after every change. All lists then load again. */
  version: number
  changed: () => void
  /** Why the area's data couldn't be loaded, or null if it could. */
  failure: string | null
  setFailure: (failure: string | null) => void
  /** Closes the error message about the last failed change. Called when the user opens another area, for example. */
  forget: () => void
  run: <Value>(write: () => Promise<Value>, doneText?: string) => Promise<ChangeResult<Value>>
  exportCsv: (kind: ExportKind, query?: PeopleQuery & TeamQuery & ActivityQuery) => Promise<void>
}

const FILE_NAMES: Record<ExportKind, string> = { people: 'people', teams: 'teams', activity: 'activity' }

export const showError = (reason: unknown) => showToast({ kind: 'error', message: errorMessageOf(reason) })

export function useAdminState(inputs: AdminInputs): AdminState {
  const [version, setVersion] = useState(0)
  const [failure, setFailure] = useState<string | null>(null)
  const { orgId, store, workspace } = inputs
  const latest = useRef(inputs)
  latest.current = inputs
  const steady = useMemo(() => {
    const now = () => (latest.current.now ?? Date.now)()
    const changed = () => setVersion((last) => last + 1)
    let failed: number | undefined
    const forget = () => {
      if (failed !== undefined) dismissToast(failed)
      failed = undefined
    }
    const run: AdminState['run'] = async (write, doneText) => {
      // error messages stay until they are closed, so close the one about the previous attempt
      forget()
      const done = await runOrShowError(write, { tell: (_, reason) => (failed = showError(reason)) })
      if (!done) return null
      changed()
      if (doneText) showToast({ message: doneText })
      return done
    }
    const exportCsv: AdminState['exportCsv'] = async (kind, query) => {
      const done = await run(() => latest.current.store.admin.exportCsv(latest.current.orgId, kind, query))
      if (!done) return
      const name = `${FILE_NAMES[kind]}-${new Date(now()).toISOString().slice(0, 10)}.csv`
      const save = latest.current.onExportCsv
      if (save) save(name, done.value)
      // a byte order mark tells spreadsheet programs that the text is UTF-8
      else downloadBytes(new TextEncoder().encode(`\uFEFF${done.value}`), name, 'text/csv')
    }
    return { now, changed, setFailure, forget, run, exportCsv }
  }, [])
  const { fonts, groupsOnly, watch, onTestSso, onTryPlugin } = inputs
  useEffect(() => watch?.(steady.changed), [watch, steady])
  return useMemo(
    () => ({
      orgId,
      store,
      workspace,
      groupsOnly,
      fonts,
      onTestSso,
      onTryPlugin,
      version,
      failure,
      ...steady,
    }),
    [orgId, store, workspace, groupsOnly, fonts, onTestSso, onTryPlugin, version, failure, steady],
  )
}

export const AdminContext = createContext<AdminState | null>(null)

export function useAdmin(): AdminState {
  const state = useContext(AdminContext)
  if (!state) throw new Error('outside the console')
  return state
}

/**
 * Returns an optional part of the store. Throws if it is missing, which can't happen in areas that are shown only with
 * that part.
 */
export function useStorePart<Name extends keyof StoreParts>(name: Name): StoreParts[Name] {
  const facet = useAdmin().store[name]
  if (!facet) throw new Error(`the console has no ${name}`)
  return facet as StoreParts[Name]
}

/**
 * Loads data for an area of the console, and loads it again after every change. If that fails, the console shows the
 * error above the area.
 */
export function useAdminData<Value>(
  load: () => Promise<Value>,
  about: readonly unknown[] = [],
): LoadedData<Value> {
  const { version, setFailure } = useAdmin()
  const read = useLoadedData(load, about, version)
  const { error } = read
  useEffect(() => {
    if (error === null) return
    setFailure(error)
    return () => setFailure(null)
  }, [error, setFailure])
  return read
}

/**
 * Loads the organisation's governance rules. `available` says whether the service supports them, and `on` whether the
 * organisation has the plan that includes them.
 */
export function useGovernance() {
  const { store, orgId } = useAdmin()
  const { data: overview } = useAdminData(async () => store.governance?.overview(orgId), [orgId])
  return { overview, on: overview?.governancePlus === true, available: store.governance !== undefined }
}
