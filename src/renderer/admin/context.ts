/** What every screen of the console shares: whose organisation, where it is kept, and one signal to read again. */
import { createContext, useContext, useEffect, useMemo, useRef, useState } from 'react'
import type { ExportKind } from '../../shared/cloud/orgs/activity.ts'
import type { OrganisationStore } from '../../shared/cloud/orgs/index.ts'
import type { ActivityQuery, PeopleQuery, TeamQuery } from '../../shared/cloud/orgs/records.ts'
import type { PrivatePlugin } from '../../shared/cloud/orgs/shelf-records.ts'
import { downloadBytes } from '../boot/download.ts'
import { dismissToast, showToast } from '../design/index.ts'
import { attempt, messageOf, type Read, useRead } from '../reads.ts'
import type { SharedFonts } from './fonts.ts'

type Groups = 'groups' | 'createGroup' | 'updateGroup' | 'setGroupMembers' | 'deleteGroup'
interface Facets extends Omit<OrganisationStore, 'orgs' | 'teams'> {
  orgs: Pick<OrganisationStore['orgs'], 'get' | Groups>
  teams: Pick<OrganisationStore['teams'], 'update' | 'restore'>
}
/** What a store lacks has no place in the console. */
export type ConsoleStore = Pick<Facets, 'admin'> & Partial<Facets>

/** The console's places. */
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
  /** Takes a finished list in place of the download. */
  onExportCsv?: (name: string, text: string) => void
  /** The console's clock, in ms. */
  now?: () => number
  /** Missing where fonts can't be uploaded. */
  fonts?: SharedFonts
  /** The one workspace of somebody who manages no more than that. */
  workspace?: { id: string; name: string }
  /** For somebody who manages billing groups alone. */
  groupsOnly?: boolean
  /** Tells of changes that others made. */
  watch?: (listener: () => void) => () => void
  /** Signs in through an identity provider as a test. */
  onTestSso?: (tenantId: string) => Promise<void>
  onTryPlugin?: (plugin: PrivatePlugin) => void
}

/** What a write gave; null when it failed, which the person has read by then. */
export type Done<Value> = { value: Value } | null

export interface AdminState extends AdminInputs {
  now: () => number
  /** One more after every change: every list reads again. */
  version: number
  changed: () => void
  /** Why something shown couldn't be read; null once it could. */
  failure: string | null
  setFailure: (failure: string | null) => void
  /** Takes away what was said of the last failed write: who goes on elsewhere has read it. */
  forget: () => void
  run: <Value>(write: () => Promise<Value>, doneText?: string) => Promise<Done<Value>>
  exportCsv: (kind: ExportKind, query?: PeopleQuery & TeamQuery & ActivityQuery) => Promise<void>
}

const FILE_NAMES: Record<ExportKind, string> = { people: 'people', teams: 'teams', activity: 'activity' }

export const showError = (reason: unknown) => showToast({ kind: 'error', message: messageOf(reason) })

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
      // errors stay until they are closed: the next try makes the last one's out of date
      forget()
      const done = await attempt(write, { tell: (_, reason) => (failed = showError(reason)) })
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
      // the mark tells spreadsheets that letters beyond ASCII are UTF-8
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

/** A facet that the screen is only shown with. */
export function useFacet<Name extends keyof Facets>(name: Name): Facets[Name] {
  const facet = useAdmin().store[name]
  if (!facet) throw new Error(`the console has no ${name}`)
  return facet as Facets[Name]
}

/** What a screen of the console shows: read again after every change of it. A failure stands above the screen. */
export function useLoad<Value>(load: () => Promise<Value>, about: readonly unknown[] = []): Read<Value> {
  const { version, setFailure } = useAdmin()
  const read = useRead(load, about, version)
  const { error } = read
  useEffect(() => {
    if (error === null) return
    setFailure(error)
    return () => setFailure(null)
  }, [error, setFailure])
  return read
}

/** Governance as the screens need it: whether it answers here, and whether the larger plan is on. */
export function useGovernance() {
  const { store, orgId } = useAdmin()
  const { data: overview } = useLoad(async () => store.governance?.overview(orgId), [orgId])
  return { overview, on: overview?.governancePlus === true, available: store.governance !== undefined }
}
