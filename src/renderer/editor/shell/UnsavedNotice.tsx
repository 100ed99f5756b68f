import { useCallback, useEffect, useSyncExternalStore } from 'react'
import { explainSystemError, type MultiplayerEvent } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { Banner, useT } from '../../design/index.ts'
import { useEditor } from '../controller/hooks.ts'
import { watchFileEvents } from '../presence/service.ts'
import { unsavedError } from '../save-status/tracker.ts'

/**
 * Shows a warning while changes can't be saved. In a plain browser, it also makes the browser ask before the user
 * leaves the page with unsaved changes.
 */
export function UnsavedNotice() {
  const t = useT()
  const ed = useEditor()
  const { source } = ed
  const subscribe = useCallback(
    (listener: () => void) => source.onSaveState?.(listener) ?? (() => {}),
    [source],
  )
  const failed = useSyncExternalStore(subscribe, () => unsavedError(source))

  useEffect(() => {
    // the desktop application saves the file before it closes a tab, and asks the user itself
    if (window.quorix) return
    const { fileKey } = source
    // Whether images are still being uploaded. If the user left now, other people would see gaps in their place until
    // this user opens the file here again.
    let sendsImages = false
    const take = (state: MultiplayerEvent['state']) => {
      sendsImages = state.sendsImages === true
    }
    const unwatch = fileKey && watchFileEvents(fileKey, ({ state }) => take(state))
    if (fileKey)
      getStoreClient()
        .multiplayer.fileState(fileKey)
        .then(take, () => {})
    const ask = (event: BeforeUnloadEvent) => {
      // removing the focus from a field applies what the user has typed into it
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
      const state = source.saveState?.()
      if (state?.failed || state?.pendingSince || ed.hasUnfinishedWork || sendsImages) event.preventDefault()
    }
    window.addEventListener('beforeunload', ask)
    return () => {
      if (unwatch) unwatch()
      window.removeEventListener('beforeunload', ask)
    }
  }, [ed, source])

  if (!failed) return null
  return (
    <div className="editor-unsaved" data-unsaved="">
      <Banner tone="danger">
        {t("Your latest changes aren't saved: {reason}", { reason: t(explainSystemError(failed.message)) })}
      </Banner>
    </div>
  )
}
