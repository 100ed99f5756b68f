/**
 * The home window. `FileBrowser` puts the screen together; `browser.ts` holds its state, `commands.ts` what
 * people do with items, `data.ts` what the store knows. Features with screens of their own register in `slots.ts`.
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

// the way to the files opens while the page still chooses its language
const backendLoading = filesBackend().then((backend) => {
  const { Switcher, ...branches } = branchSwitcher(backend)
  Object.assign(slots, branches)
  slots.FileSettings = (props) => <FileSettingsDialog backend={backend} {...props} />
  BranchSwitcher = Switcher
  return backend
})

/** So long the page waits to come complete in its first picture, in ms; nobody sees a spinner by then. */
const FIRST_PICTURE_MS = 300

const first = await Promise.race([
  backendLoading
    .then(async (backend) => {
      const [data] = await Promise.all([
        loadWorkspaceData(backend.workspace, START),
        readAccount().catch(() => {}),
      ])
      return { backend, data }
    })
    // the screen meets the same failure, and shows it
    .catch(() => null),
  new Promise<null>((done) => setTimeout(done, FIRST_PICTURE_MS, null)),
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
  // a window that waits for a page which failed would stay hidden, and its message with it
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
