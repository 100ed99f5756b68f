/**
 * The home window. `FileBrowser` puts the screen together; `browser.ts` holds its state, `commands.ts` what
 * people do with items, `data.ts` what the store knows. Features with screens of their own register in `slots.ts`.
 */
import { useEffect, useState } from 'react'
import { ToastHost, TooltipManager, useThemeRoot } from '../design/index.ts'
import { type FilesBackend, filesBackend } from '../files/backend.ts'
import { desktopAs } from '../files/desktop.ts'
import { FileBrowser, Waiting } from './FileBrowser.tsx'
import { errorText } from './messages.ts'

export default function FilesApp() {
  useThemeRoot()
  return <Home />
}

// the way to the files opens while the page still chooses its language
const backendLoading = filesBackend()
backendLoading.catch(() => {})

const tellReady = () => desktopAs.home()?.ready()

function Home() {
  const [backend, setBackend] = useState<FilesBackend | null>(null)
  const [error, setError] = useState<string | null>(null)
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
        <FileBrowser backend={backend} onReady={tellReady} />
      ) : error !== null ? (
        <p className="home-waiting">{error}</p>
      ) : (
        <Waiting />
      )}
      <TooltipManager />
      <ToastHost />
    </>
  )
}
