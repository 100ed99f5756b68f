import { useCallback, useEffect, useSyncExternalStore } from 'react'
import { plainReason } from '../../../shared/store/index.ts'
import { Banner, useT } from '../../design/index.ts'
import { useEditor } from '../controller/hooks.ts'
import { unsavedReason } from '../save-status/tracker.ts'

/** Says that a change didn't reach the store, for as long as that is so, and asks before the page goes. */
export function UnsavedNotice() {
  const t = useT()
  const ed = useEditor()
  const { source } = ed
  const subscribe = useCallback(
    (listener: () => void) => source.onSaveState?.(listener) ?? (() => {}),
    [source],
  )
  const failed = useSyncExternalStore(subscribe, () => unsavedReason(source))

  useEffect(() => {
    // the desktop application asks by itself, after it had the file saved
    if (window.quorix) return
    const ask = (event: BeforeUnloadEvent) => {
      // what was typed into a field counts, though nobody pressed Enter
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
      const state = source.saveState?.()
      if (state?.failed || state?.pendingSince || ed.isArriving) event.preventDefault()
    }
    window.addEventListener('beforeunload', ask)
    return () => window.removeEventListener('beforeunload', ask)
  }, [ed, source])

  if (!failed) return null
  return (
    <div className="editor-unsaved" data-unsaved="">
      <Banner tone="danger">
        {t("Your latest changes aren't saved: {reason}", { reason: t(plainReason(failed.message)) })}
      </Banner>
    </div>
  )
}
