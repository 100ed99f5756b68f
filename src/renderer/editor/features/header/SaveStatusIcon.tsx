/*
 * Warns about changes that stay unsaved, first with an icon in the header and then with a toast.
 * Both are driven by the state of the editor's save tracker: a non-null `icon` means that saving
 * is stuck, and only then does the timer for the toast start. The toast stays until the changes
 * are saved or refused, or the component is unmounted. Its action opens a dialog that explains
 * where the changes are kept.
 */
import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { Button, Dialog, dismissToast, Icon, showToast, tooltipProps, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { SAVE_STATUS, type SaveStatus, saveStatusOf } from '../../save-status/tracker.ts'

const REASON_TEXT: Readonly<Record<NonNullable<SaveStatus['reason']>, string>> = {
  disconnected: "You're offline. Changes are saved on this computer and sent when you're back online.",
  local: 'Your latest changes are taking long to save. Keep this file open.',
  server: 'Your latest changes are saved on this computer and still on their way to the server.',
}

/** Shows a warning if changes take too long to be saved. Hidden as long as everything is saved in time. */
export function SaveStatusIcon() {
  const t = useT()
  const ed = useEditor()
  const tracker = saveStatusOf(ed)
  const { icon, reason, unsaved, online, refused } = useSyncExternalStore(
    tracker.subscribe,
    () => tracker.state,
  )
  // Id of the warning toast, or 0 if none is open. It is a ref because no output depends on it,
  // and so that the effects and the timer read the latest value.
  const toast = useRef(0)
  const [explaining, setExplaining] = useState(false)
  // While the user works, there are always unsaved changes. Only mention them if they can't be saved.
  const stuck = icon !== null

  useEffect(() => {
    if (refused) {
      // Hide this message, because the editor shows another message that explains why the changes were refused.
      dismissToast(toast.current)
      toast.current = 0
      return
    }
    if (!unsaved) {
      // Changes that were saved before the warning appeared end here, so "Changes saved" is only
      // shown as the answer to a warning.
      if (!toast.current) return
      dismissToast(toast.current)
      toast.current = 0
      if (online) showToast({ message: t('Changes saved') })
      return
    }
    if (!stuck) return
    const timer = setTimeout(() => {
      if (toast.current) return
      toast.current = showToast({
        message: t('You have unsaved changes'),
        duration: 0,
        keepOnAction: true,
        action: { label: t('Learn more'), onAction: () => setExplaining(true) },
      })
    }, SAVE_STATUS.toastMs)
    // Cancels the warning if saving recovers in time. Any change of the dependencies also restarts
    // the wait, for example going offline while already stuck.
    return () => clearTimeout(timer)
  }, [unsaved, stuck, online, refused])
  // Kept apart from the effect above, whose cleanup runs on each change of its dependencies. Here,
  // the open toast must survive until the component is unmounted.
  useEffect(() => () => dismissToast(toast.current), [])

  return (
    <>
      {icon && !refused && (
        <span
          className="editor-save-status"
          data-status={icon}
          role="img"
          aria-label={reason ? t(REASON_TEXT[reason]) : ''}
          {...tooltipProps(reason ? t(REASON_TEXT[reason]) : '')}
        >
          <Icon name="24.warning" />
        </span>
      )}
      <Dialog
        size="small"
        title={t('Your changes are safe')}
        open={explaining}
        onClose={() => setExplaining(false)}
        footer={
          <Button variant="primary" onClick={() => setExplaining(false)}>
            {t('OK')}
          </Button>
        }
      >
        {t(
          "Every change is saved on this computer as you make it, and a shared file's changes go to the server when it can be reached. Keep this file open until they're saved, or they're sent the next time it opens.",
        )}
      </Dialog>
    </>
  )
}
