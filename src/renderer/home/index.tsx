/**
 * The home page. `FileBrowser` renders it, `browser.ts` contains its state, `commands.ts` its commands for files and
 * folders, and `workspace-data.ts` loads its data from the store. Features with their own screens register in
 * `slots.ts`.
 */
import { type ComponentType, lazy, Suspense, useEffect, useState } from 'react'
import { IdleWarning } from '../account/IdleWarning.tsx'
import { loadAccount } from '../account/use-account.ts'
import { useLogoutOnQuitNotice } from '../account/use-short-session-notice.ts'
import { isWebApp } from '../boot/web-version.ts'
import { ToastHost, TooltipManager, useApplyTheme } from '../design/index.ts'
import { type FilesBackend, getFilesBackend } from '../files/backend.ts'
import { bridgeFor } from '../files/desktop.ts'
import { closeSettings, openSettings, useSettingsState } from '../settings/state.ts'
import { Transfers } from '../transfers/Transfers.tsx'
import { createBranchSwitcher } from './branch-switcher.tsx'
import { FIRST_LOCATION } from './browser.ts'
import { FileBrowser, LoadingSpinner } from './FileBrowser.tsx'
import { lazyComponent } from './lazy.tsx'
import { errorText } from './messages.ts'
import { homeSlots } from './slots.ts'
import { loadWorkspaceData } from './workspace-data.ts'

homeSlots.openSettings = openSettings
homeSlots.convertToSocial = true
homeSlots.OrganizationSpace = lazy(() => import('./organizations/OrgSpace.tsx'))

const SettingsHost = lazyComponent(
  async () => (await import('../settings/SettingsHost.tsx')).SettingsHost,
  closeSettings,
)
const FileSettingsDialog = lazyComponent(
  async () => (await import('../file-settings/FileSettingsDialog.tsx')).FileSettingsDialog,
  ({ onClose }) => onClose(),
)
const WebGate = lazy(() => import('../welcome/RequireWebLogin.tsx'))

export default function FilesApp() {
  useApplyTheme()
  if (!isWebApp()) return <Home />
  return (
    <Suspense fallback={null}>
      <WebGate>
        <Home />
      </WebGate>
    </Suspense>
  )
}

let BranchSwitcher: ComponentType = () => null

// connects to the store while the page is still choosing its language
const backendLoading = getFilesBackend().then((backend) => {
  const { Switcher, ...branches } = createBranchSwitcher(backend)
  Object.assign(homeSlots, branches)
  homeSlots.FileSettings = (props) => <FileSettingsDialog backend={backend} {...props} />
  BranchSwitcher = Switcher
  return backend
})

/**
 * How long to wait for the first data before rendering the page, in ms. The data usually arrives in this time, so the
 * page appears complete and without a spinner.
 */
const FIRST_RENDER_WAIT_MS = 300

const first = await Promise.race([
  backendLoading
    .then(async (backend) => {
      const [data] = await Promise.all([
        loadWorkspaceData(backend.workspace, FIRST_LOCATION),
        loadAccount().catch(() => {}),
      ])
      return { backend, data }
    })
    // if this fails, `Home` gets the same error and shows it
    .catch(() => null),
  new Promise<null>((done) => setTimeout(done, FIRST_RENDER_WAIT_MS, null)),
])

const tellReady = () => bridgeFor.home()?.ready()

function Settings() {
  const { open } = useSettingsState()
  return open && <SettingsHost />
}

function Home() {
  const [backend, setBackend] = useState<FilesBackend | null>(first?.backend ?? null)
  const [error, setError] = useState<string | null>(null)
  useLogoutOnQuitNotice(true)
  useEffect(() => {
    backendLoading.then(setBackend, (reason) => setError(errorText(reason)))
  }, [])
  // The desktop window stays hidden until the page reports that it is ready. Report this after an error, too, so that
  // the user can see the message.
  useEffect(() => {
    if (error !== null) tellReady()
  }, [error])
  return (
    <>
      {backend ? (
        <FileBrowser backend={backend} first={first?.data} onReady={tellReady} />
      ) : error !== null ? (
        <p className="home-waiting">{error}</p>
      ) : (
        <LoadingSpinner />
      )}
      {backend && <BranchSwitcher />}
      <Settings />
      {backend && <Transfers source={backend.uploads} />}
      <IdleWarning />
      <TooltipManager />
      <ToastHost />
    </>
  )
}
