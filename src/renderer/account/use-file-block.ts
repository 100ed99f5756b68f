import { useEffect, useState } from 'react'
import type { AccessRejection, SharedFileState } from '../../shared/store/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { useSettingsState } from '../settings/state.ts'

/** Reason code for a file whose link has a new password that the user hasn't entered yet. */
export const LOCKED = 'locked'
/** Reason code for a file from which the user was removed. They can still open it with the password of its link. */
export const UNINVITED = 'uninvited'

/**
 * Returns the reason why the user may not open a file, or null if they may. Undefined until the service has answered;
 * nothing of the file may be shown before that.
 */
export function useFileAccessRejection(fileKey: string | null): AccessRejection | null | undefined {
  const [known, setKnown] = useState<{ fileKey: string; closed: AccessRejection | null } | null>(null)
  useEffect(() => {
    if (!fileKey) return
    let wanted = true
    let wasClosed = false
    const say = (closed: AccessRejection | null) => {
      if (!wanted) return
      // removing the focus from a field saves what the user has typed into it
      if (closed && !wasClosed && document.activeElement instanceof HTMLElement) document.activeElement.blur()
      wasClosed = closed !== null
      const next = { fileKey, closed }
      setKnown((last) => (JSON.stringify(last) === JSON.stringify(next) ? last : next))
    }
    const take = ({ blocked, locked, uninvited }: SharedFileState) =>
      say(blocked ?? (locked ? { code: uninvited ? UNINVITED : LOCKED } : null))
    const { multiplayer } = getStoreClient()
    const stop = multiplayer.watch(({ fileKey: key, state }) => {
      if (key === fileKey) take(state)
    })
    // without a cloud service, no file can be blocked
    multiplayer.fileState(fileKey).then(take, () => say(null))
    return () => {
      wanted = false
      stop()
    }
  }, [fileKey])

  const now = fileKey === null ? null : known?.fileKey === fileKey ? known.closed : undefined
  // keep showing the reason while the settings are open on top of it: they may show something only once, such as new
  // recovery codes
  const isBusy = useSettingsState().open
  const [shown, setShown] = useState(now)
  if (shown !== now && !(shown && now === null && isBusy)) setShown(now)
  return shown
}
