import { useCallback, useEffect, useMemo, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../shared/i18n/index.ts'
import { isStoreError, type Recovery } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { useFileAccessRejection } from '../../account/use-file-block.ts'
import { isWebVisitor } from '../../account/web-session.ts'
import { earlyInputOfPage } from '../../boot/early-input.ts'
import { isWebApp } from '../../boot/web-version.ts'
import { showToast, useT } from '../../design/index.ts'
import { requireServerReachable } from '../../files/open-file.ts'
import { errorMessageOf } from '../../load-and-run.ts'
import { ensureLocalCopy } from '../../present/local-key.ts'
import { runEditorCommand } from '../commands/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { EditorApp } from '../shell/EditorApp.tsx'
import type { DocumentSource } from '../source/document-source.ts'
import { BlockedFilePage } from './BlockedFilePage.tsx'
import { builtInDocumentSource } from './built-in-document.ts'
import { DamagedFileRecovery } from './DamagedFileRecovery.tsx'
import { FileOpenError } from './FileOpenError.tsx'
import { FileOpenInOtherTab } from './FileOpenInOtherTab.tsx'
import { acquireDocument, openDocumentAhead, releaseDocument } from './open-documents.ts'
import { setDownloadProgress, setOpenProgress } from './open-progress.ts'
import { noteOpeningStep } from './opening-steps.ts'
import { PrototypeOnlyView, useIsPrototypeOnly } from './PrototypeOnlyView.tsx'
import { fileKeyInHistory, useSyncSharedKeyToUrl } from './shared-url.ts'
import { type AssignedFile, editorBridge, prepareSparePage, waitForAssignedFile } from './spare-page.ts'

/**
 * Returns the file that the desktop application assigns to this page, if it is a spare page. Spare pages are loaded in
 * advance without a file, so that the next file opens faster.
 */
function useAssignedFile(isSparePage: boolean): AssignedFile | null {
  const [adopted, setAdopted] = useState<AssignedFile | null>(null)
  useEffect(() => {
    const bridge = isSparePage ? editorBridge() : null
    if (!bridge) return
    let wanted = true
    prepareSparePage()
    void waitForAssignedFile(bridge).then((adoption) => {
      if (!wanted) return
      noteOpeningStep('attached')
      void openDocumentAhead(adoption.fileKey, adoption.tabId)
      setAdopted(adoption)
    })
    return () => {
      wanted = false
    }
  }, [isSparePage])
  return adopted
}

interface OpenResult {
  fileKey: string
  source: DocumentSource | null
  error: string | null
  /**
   * Whether the document is damaged. False if it couldn't be opened for another reason, such as a missing connection.
   */
  lost?: boolean
  /** Whether another tab of this browser has the file open. */
  elsewhere?: boolean
}

/**
 * Tells the user that the file was recovered after a crash or from a backup. If content was lost, the message stays
 * until the user closes it.
 */
function showRecoveryMessage(ed: EditorController, { droppedFrames, isSetBack }: Recovery) {
  if (isSetBack)
    showToast({
      message: t('This file came back from a backup. What was newer is in its version history.'),
      action: {
        label: t('Version history'),
        onAction: () => void runEditorCommand(ed, 'file.version-history'),
      },
    })
  else if (droppedFrames > 0)
    showToast({ message: t('Part of this file was damaged. The rest was recovered'), duration: 0 })
  else showToast({ message: t('This file was recovered after an unexpected quit') })
}

/** Shows the progress of a shared file's download to this device. Returns a function that stops this. */
function showDownloadProgress(fileKey: string): () => void {
  return getStoreClient().multiplayer.watch((event) => {
    const { opening } = event
    if (event.fileKey !== fileKey || !opening || 'error' in opening) return
    if ('done' in opening || opening.reading) setOpenProgress(0.72, 0.78)
    else if (opening.received) setDownloadProgress(opening.received, opening.total)
  })
}

function useOpenedDocument(fileKey: string | null, tabId: string | null): Omit<OpenResult, 'fileKey'> {
  const t = useT()
  const [result, setResult] = useState<OpenResult | null>(null)
  useEffect(() => {
    if (!fileKey) return
    let wanted = true
    setOpenProgress(0.05, 0.3)
    const stopFollowing = showDownloadProgress(fileKey)
    acquireDocument(fileKey, tabId).then(
      (source) => {
        stopFollowing()
        if (!wanted) return
        noteOpeningStep('sourceOpened')
        setOpenProgress(0.8, 0.86)
        // render at once, because the editor's set-up begins with this render
        flushSync(() => setResult({ fileKey, source, error: null }))
      },
      (reason) => {
        stopFollowing()
        const lost = isStoreError(reason) && reason.code === 'corrupt'
        if (lost) console.warn(reason)
        const error = lost ? t('The document is damaged') : errorMessageOf(reason)
        const elsewhere = isWebApp() && isStoreError(reason) && reason.code === 'already-open'
        if (wanted) setResult({ fileKey, source: null, error, lost, elsewhere })
      },
    )
    return () => {
      wanted = false
      stopFollowing()
      releaseDocument(fileKey)
    }
  }, [fileKey, tabId])
  return result?.fileKey === fileKey ? result : { source: null, error: null }
}

const markFirstFrame = () => noteOpeningStep('firstFrame')

/**
 * Goes from the editor to the file browser, in a plain browser. Stays here if the service can't be reached. If changes
 * can't be saved, or something is still being loaded or exported, the browser asks the user before it leaves.
 */
async function saveAndGoToFiles(): Promise<void> {
  try {
    await requireServerReachable()
    const ed = window.__quorixEditor
    if (ed) await new Promise<void>((go) => void ed.flush('leave', go).then(go, () => go()))
    location.assign(location.pathname)
  } catch (error) {
    showToast({ kind: 'error', message: errorMessageOf(error) })
  }
}

/**
 * Returns the key of the local copy of the file that the URL names, and creates the copy if necessary. After a reload,
 * the key is read from the tab's history, so this works even if the service can't be reached.
 */
async function findOrCreateLocalFile(keyInUrl: string): Promise<string> {
  const before = fileKeyInHistory()
  const file =
    before &&
    (await getStoreClient()
      .workspace.getFile(before)
      .catch(() => null))
  return file ? file.fileKey : ensureLocalCopy(keyInUrl)
}

/**
 * Returns the key of the local file that the URL names. In a plain browser the URL may name a shared file, which is
 * then downloaded first.
 */
function useLocalFileKey(keyInUrl: string | null): { key: string | null; error: string | null } {
  const isHere = keyInUrl === null || !isWebApp()
  const [found, setFound] = useState<{ key: string | null; error: string | null }>({ key: null, error: null })
  useEffect(() => {
    if (isHere) return
    let wanted = true
    findOrCreateLocalFile(keyInUrl).then(
      (key) => wanted && setFound({ key, error: null }),
      (reason) => wanted && setFound({ key: null, error: errorMessageOf(reason) }),
    )
    return () => {
      wanted = false
    }
  }, [keyInUrl, isHere])
  return isHere ? { key: keyInUrl, error: null } : found
}

/** The editor page: determines which document to edit, opens it and passes it to the editor. */
export function EditorRoute() {
  const [query] = useState(() => new URLSearchParams(location.search))
  const linked = query.get('file')
  const doc = query.get('doc')
  const [spare] = useState(() => !linked && !doc && editorBridge() !== null)
  const adopted = useAssignedFile(spare)
  const local = useLocalFileKey(linked)
  const fileKey = local.key ?? adopted?.fileKey ?? null
  const tabId = linked ? query.get('tab') : (adopted?.tabId ?? null)

  const stored = useOpenedDocument(fileKey, tabId)
  const isStored = linked !== null || fileKey !== null || spare
  const builtIn = useMemo(() => (isStored ? null : builtInDocumentSource(doc)), [isStored, doc])
  const prototypeOnly = useIsPrototypeOnly(fileKey)
  const closed = useFileAccessRejection(fileKey)
  useSyncSharedKeyToUrl(fileKey)
  const source = prototypeOnly === null || closed === undefined ? null : (builtIn ?? stored.source)

  const onReady = useCallback((ed: EditorController) => {
    window.__quorixEditor = ed
    noteOpeningStep('ready')
    if (ed.source.recovery) showRecoveryMessage(ed, ed.source.recovery)
    if (query.get('rulers') === '1') ed.ui.set({ rulers: true })
  }, [])

  const error = local.error ?? stored.error
  // report the error, otherwise agents would wait for the file until their tool calls time out
  useEffect(() => {
    if (error) editorBridge()?.tab.report({ error })
  }, [error])
  const isClosed = Boolean(error || closed || prototypeOnly)
  useEffect(() => {
    if (isClosed) earlyInputOfPage().drop()
  }, [isClosed])
  if (closed && fileKey) return <BlockedFilePage fileKey={fileKey} {...closed} />
  if (stored.elsewhere && fileKey) return <FileOpenInOtherTab fileKey={fileKey} />
  if (error)
    return (
      <FileOpenError error={error} canRetry={!stored.lost}>
        {stored.lost && fileKey && editorBridge() && <DamagedFileRecovery fileKey={fileKey} />}
      </FileOpenError>
    )
  if (prototypeOnly && fileKey) return <PrototypeOnlyView fileKey={fileKey} />
  const initialView = doc === 'reference' && !fileKey ? { zoom: 1, at: { x: 120, y: 95 } } : 'fit'
  return (
    <EditorApp
      source={source}
      waiting={!source && !fileKey && !linked}
      onFirstFrame={markFirstFrame}
      onReady={onReady}
      initialView={initialView}
      onBackToFiles={editorBridge() || isWebVisitor() ? undefined : saveAndGoToFiles}
    />
  )
}
