/**
 * The home page. `FileBrowser` renders it, `browser.ts` contains its state, `commands.ts` its commands for files and
 * folders, and `data.ts` loads its data from the store. Features with their own screens register in `slots.ts`.
 */
import { type ComponentType, lazy, Suspense, useEffect, useState } from 'react'
import { IdleWarning } from '../account/IdleWarning.tsx'
import { readAccount } from '../account/use-account.ts'
import { useLogInNote } from '../account/use-log-in-note.ts'
import { isWebApp } from '../boot/web.ts'
import { ToastHost, TooltipManager, useThemeRoot } from '../design/index.ts'
import { type FilesBackend, filesBackend } from '../files/backend.ts'
import { desktopAs } from '../files/desktop.ts'
import { closeSettings, openSettings, useSettingsState } from '../settings/state.ts'
import { Transfers } from '../transfers/Transfers.tsx'
import { branchSwitcher } from './branch-switcher.tsx'
import { START } from './browser.ts'
import { loadWorkspaceData } from './data.ts'
import { FileBrowser, Waiting } from './FileBrowser.tsx'
import { later } from './later.tsx'
import { errorText } from './messages.ts'
import { slots } from './slots.ts'

slots.openSettings = openSettings
slots.convertToSocial = true
slots.OrganizationSpace = lazy(() => import('./organizations/OrgSpace.tsx'))

const SettingsHost = later(
  async () => (await import('../settings/SettingsHost.tsx')).SettingsHost,
  closeSettings,
)
const FileSettingsDialog = later(
  async () => (await import('../file-settings/FileSettingsDialog.tsx')).FileSettingsDialog,
  ({ onClose }) => onClose(),
)
const WebGate = lazy(() => import('../welcome/WebGate.tsx'))

export default function FilesApp() {
  useThemeRoot()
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
const backendLoading = filesBackend().then((backend) => {
  const { Switcher, ...branches } = branchSwitcher(backend)
  Object.assign(slots, branches)
  slots.FileSettings = (props) => <FileSettingsDialog backend={backend} {...props} />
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
        loadWorkspaceData(backend.workspace, START),
        readAccount().catch(() => {}),
      ])
      return { backend, data }
    })
    // `Home` runs into the same error and shows it
    .catch(() => null),
  new Promise<null>((done) => setTimeout(done, FIRST_RENDER_WAIT_MS, null)),
])

const tellReady = () => desktopAs.home()?.ready()

function Settings() {
  const { open } = useSettingsState()
  return open && <SettingsHost />
}

function Home() {
  const [backend, setBackend] = useState<FilesBackend | null>(first?.backend ?? null)
  const [error, setError] = useState<string | null>(null)
  useLogInNote(true)
  useEffect(() => {
    backendLoading.then(setBackend, (reason) => setError(errorText(reason)))
  }, [])
  // the desktop window stays hidden until the page is ready, so an error must count as ready, too: its message would
  // stay hidden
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
        <Waiting />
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
