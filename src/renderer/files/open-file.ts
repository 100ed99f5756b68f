import { t } from '../../shared/i18n/index.ts'
import { formatIntentUrlSuffix, type OpenIntent } from '../../shared/shared-link.ts'
import { type StoreClient, StoreError } from '../../shared/store/index.ts'
import { detectStoreMode, flushInPageStore } from '../../store/page/index.ts'
import { getBridge } from './desktop.ts'

type Workspace = Pick<StoreClient['workspace'], 'recordViewed' | 'createFile'>

export interface OpenOptions {
  newTab?: boolean
  title?: string
  intent?: OpenIntent
}
export interface OpenDeps {
  workspace?: Workspace
  navigate?: (address: string, newTab: boolean) => void
}

export const editorUrl = (fileKey: string, intent?: OpenIntent) =>
  `?editor&file=${fileKey}${formatIntentUrlSuffix(intent)}`

function navigateInBrowser(address: string, newTab: boolean) {
  if (newTab) window.open(address, '_blank', 'noopener')
  else location.assign(address)
}

/**
 * How long to wait for the service's response before leaving the page, in ms. After this time, the connection is
 * probably just slow, so the page is left anyway.
 */
const RESPONSE_TIMEOUT_MS = 500

/**
 * Throws an error if the service can't be reached. Call it before leaving a page: otherwise the browser would replace a
 * working page with an error page.
 */
export async function requireServerReachable(): Promise<void> {
  const asked = fetch(location.pathname, { method: 'HEAD', cache: 'no-store' }).catch(() => {
    throw new StoreError('offline', t("Couldn't reach the server. Check your connection and try again."))
  })
  await Promise.race([asked, new Promise((late) => setTimeout(late, RESPONSE_TIMEOUT_MS))])
}

/** How long to wait before contacting an unreachable service again, in ms. */
const RETRY_MS = 2000

/**
 * Resolves once the service can be reached. Wait for this before reloading a page automatically. Otherwise the user
 * could come back to the browser's error page.
 */
export async function waitForServer(signal: AbortSignal): Promise<void> {
  const answers = () =>
    fetch(location.pathname, { method: 'HEAD', cache: 'no-store', signal }).then(
      ({ status }) => status < 500,
      () => false,
    )
  while (!(await answers())) {
    signal.throwIfAborted()
    await new Promise((later) => setTimeout(later, RETRY_MS))
  }
}

/**
 * Opens a file in a tab of the desktop window, or goes to the editor in a plain browser. `existing` in the result says
 * whether the file already had a tab.
 */
export async function openFileTab(
  fileKey: string,
  { newTab = false, title, intent }: OpenOptions = {},
  deps: OpenDeps = {},
): Promise<{ existing: boolean } | undefined> {
  const desktop = getBridge()
  if (desktop && 'nav' in desktop) {
    // the intent for a shared file has further fields, which the store keeps until the editor reads them
    const { nodeId, commentId, versionId } = intent ?? {}
    const { existing } = await desktop.nav.openFile({
      fileKey,
      title,
      background: newTab,
      nodeId,
      commentId,
      versionId,
    })
    return { existing: existing === true }
  }
  if (!deps.navigate && !newTab) await requireServerReachable()
  await deps.workspace?.recordViewed(fileKey).catch(() => {})
  if (!deps.navigate && detectStoreMode() === 'dev') await flushInPageStore().catch(() => {})
  const navigate = deps.navigate ?? navigateInBrowser
  navigate(editorUrl(fileKey, intent), newTab)
  return undefined
}

export async function openFile(fileKey: string, options?: OpenOptions, deps?: OpenDeps): Promise<void> {
  await openFileTab(fileKey, options, deps)
}

/**
 * Requests for the same kind of new file within this time count as one, in ms. Otherwise a double click or a held key
 * would create several files.
 */
const REPEATED_REQUEST_MS = 500
let lastNewFile: { at: number; what: string; file: Promise<string> } | undefined

/** Creates a design file, or a Social file if the editor type is "buzz", and opens it. Returns the file's key. */
export function createDesignFileOnce(...args: Parameters<typeof createAndOpenDesignFile>): Promise<string> {
  const [folderId, , , editorType] = args
  const what = `${folderId} ${editorType}`
  const at = performance.now()
  const again = lastNewFile?.what === what && at - lastNewFile.at < REPEATED_REQUEST_MS
  const file = again ? lastNewFile!.file : createAndOpenDesignFile(...args)
  lastNewFile = { at, what, file }
  return file
}

async function createAndOpenDesignFile(
  folderId: string | null,
  workspace: Workspace,
  deps: OpenDeps = {},
  editorType: 'design' | 'buzz' = 'design',
): Promise<string> {
  const social = editorType === 'buzz' ? 'buzz' : undefined
  const desktop = getBridge()
  if (desktop && 'nav' in desktop) {
    const made = await desktop.nav.newFile({ ...(folderId && { folderId }), editorType: social })
    if (made) return made.fileKey
  }
  const file = await workspace.createFile({ folderId, ...(social ? { editorType: social } : {}) })
  await openFile(file.fileKey, { title: file.name }, { ...deps, workspace })
  return file.fileKey
}
