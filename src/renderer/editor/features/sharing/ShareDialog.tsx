/*
 * Shows the share dialog while the editor's shareOpen flag is set, and switches between its four
 * views. The views replace each other instead of stacking, and each can return to the list of
 * people. One FileSharing object is created per opening and handed to the people, settings and
 * embed views, so they work on the same state. The preview view gets none, because it works
 * directly with the editor. Closing clears the flag, which unmounts the content and closes the
 * FileSharing object.
 */
import { useEffect, useState } from 'react'
import { AccountGate } from '../../../account/AccountGate.tsx'
import { isWebApp } from '../../../boot/web-version.ts'
import { Button, Dialog, useT } from '../../../design/index.ts'
import { FileAccessView } from '../../../sharing/FileAccessView.tsx'
import { FileSharing } from '../../../sharing/file-sharing.ts'
import { LinkSettingsDialog } from '../../../sharing/LinkSettingsDialog.tsx'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { EmbedCodeView } from './EmbedCodeView.tsx'
import { createShareableFile } from './open-file.ts'
import { PublishPreviewView } from './PublishPreviewView.tsx'

/**
 * The content is mounted only while the dialog is open, so every opening starts with the people
 * view and a fresh FileSharing object.
 */
export function ShareDialog() {
  const isOpen = useUi((ui) => ui.shareOpen)
  return isOpen ? <ShareDialogContent /> : null
}

/** Time in ms for which a button says that something was copied. */
const COPIED_MS = 1500

/** Returns whether something was copied a moment ago, and a function to call after copying. */
export function useCopiedNotice(): [isCopied: boolean, note: () => void] {
  // Counts the copies instead of storing a boolean, so that a repeated copy is also a change and
  // restarts the time. With copies at 0 ms and 1000 ms, the notice ends at 2500 ms, not at 1500
  // ms.
  const [times, setTimes] = useState(0)
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    // Zero means that nothing was copied yet; without this check the notice would appear on
    // mounting.
    if (times === 0) return
    setCopied(true)
    const timer = setTimeout(() => setCopied(false), COPIED_MS)
    // Stops the earlier timer before a new one starts, and also when the component goes away.
    return () => clearTimeout(timer)
  }, [times])
  return [isCopied, () => setTimes((old) => old + 1)]
}

function ShareDialogContent() {
  const t = useT()
  const ed = useEditor()
  const [view, setView] = useState<'people' | 'settings' | 'embed' | 'preview'>('people')
  const [people, setPeople] = useState<FileSharing | null>(null)
  // Creating the object in an effect pairs each one with a close call, both on unmounting and when
  // another editor takes its place.
  useEffect(() => {
    const own = new FileSharing(createShareableFile(ed))
    setPeople(own)
    return () => own.close()
  }, [ed])
  const [isCopied, noteCopied] = useCopiedNotice()
  const [isCopying, setCopying] = useState(false)
  // Gives the focus back to the canvas, so that the keyboard works there again.
  const close = () => {
    ed.ui.set({ shareOpen: false })
    ed.focusCanvas()
  }
  const copy = async () => {
    if (!people) return
    setCopying(true)
    // The notice appears only if the call reports success; otherwise the button just stops
    // loading.
    if (await people.shareAndCopyLink()) noteCopied()
    setCopying(false)
  }
  // True for the first render, before the effect has run. This return must stay below the hooks,
  // because React needs the same hooks in the same order on each render.
  if (!people) return null
  if (view === 'settings')
    return <LinkSettingsDialog people={people} onBack={() => setView('people')} onClose={close} />
  if (view === 'preview') return <PublishPreviewView onBack={() => setView('people')} onClose={close} />
  if (view === 'embed')
    return <EmbedCodeView people={people} onBack={() => setView('people')} onClose={close} />
  return (
    <Dialog
      open
      size="medium"
      className="sharing"
      title={t('Share “{name}”', { name: ed.source.fileName })}
      onClose={close}
      footer={
        <>
          {/* unlike the other buttons, this needs no account; the web app can't create previews */}
          {!isWebApp() && (
            <Button variant="ghost" icon="24.play" onClick={() => setView('preview')}>
              {t('Preview')}
            </Button>
          )}
          <AccountGate>
            <Button variant="ghost" icon="24.code" onClick={() => setView('embed')}>
              {t('Get embed code')}
            </Button>
            <span className="sharing-gap" />
            <Button icon="24.link" loading={isCopying} onClick={() => void copy()}>
              {isCopied ? t('Copied') : t('Copy link')}
            </Button>
          </AccountGate>
        </>
      }
    >
      <FileAccessView people={people} isFirst onSettings={() => setView('settings')} />
    </Dialog>
  )
}
