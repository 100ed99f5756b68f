import { t } from '../../../shared/i18n/index.ts'
import { canExportFile } from '../../../shared/store/export-access.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { showToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { isExportAllowed } from '../controller/permissions.ts'
import { isEditable } from '../input/key-targets.ts'

/**
 * When the window gets the focus, the permission to export is loaded again if it is older than this, in ms. Windows are
 * focused often, and permissions rarely change.
 */
export const PERMISSION_MAX_AGE_MS = 30_000

/**
 * Returns whether the user may copy and export the file's content, and shows a message if not. To be called before
 * every export.
 */
export function warnUnlessExportAllowed(ed: Pick<EditorController, 'ui'>): boolean {
  if (isExportAllowed(ed)) return true
  const message = t('The owner of this file doesn’t allow viewers to copy or export it.')
  showToast({ kind: 'error', message })
  return false
}

/**
 * Keeps the permission to copy and export up to date, and blocks copying while it is missing. Returns a function that
 * stops this.
 */
export function syncExportPermission(ed: EditorController): (() => void) | undefined {
  const { fileKey } = ed.source
  if (!fileKey) return
  const store = getStoreClient()
  const end = new AbortController()
  let latest = 0
  let loaded = 0
  let known = false
  const load = () => {
    const own = ++latest
    loaded = Date.now()
    const take = (allowed: boolean) => {
      if (own !== latest || end.signal.aborted || ed.engine.destroyed) return
      known = true
      if (isExportAllowed(ed) !== allowed) ed.ui.set({ exportBlocked: !allowed })
    }
    // a file of another user can't be exported until its permissions are known
    canExportFile(store, fileKey, () => known || take(false)).then(take, () => {})
  }
  load()
  const onFocus = () => {
    if (Date.now() - loaded >= PERMISSION_MAX_AGE_MS) load()
  }
  window.addEventListener('focus', onFocus, { signal: end.signal })
  let rules = ''
  const offEvents = store.multiplayer.watch(({ fileKey: key, state }) => {
    const { role, blocked, locked, canExport } = state
    const now = JSON.stringify([role, Boolean(blocked), locked, canExport])
    if (key !== fileKey || now === rules) return
    rules = now
    load()
  })
  const hold = (event: Event) => {
    if (ed.selection.length === 0 || isEditable(event.target) || warnUnlessExportAllowed(ed)) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const type of ['copy', 'cut']) {
    window.addEventListener(type, hold, { capture: true, signal: end.signal })
  }
  return () => {
    end.abort()
    offEvents()
  }
}
