import { useEffect, useState } from 'react'
import type { Block, Together } from '../../shared/store/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { useSettingsState } from '../settings/state.ts'

/** The code of a file whose link has another password by now. */
export const LOCKED = 'locked'
/** And of one whose person was taken out: its link is all that is left to them. */
export const UNINVITED = 'uninvited'

/**
 * What keeps a file closed to this person, by the service's last word, now and whenever that changes. Undefined until
 * it is known: nothing of the file may show before.
 */
export function useClosed(fileKey: string | null): Block | null | undefined {
  const [known, setKnown] = useState<{ fileKey: string; closed: Block | null } | null>(null)
  useEffect(() => {
    if (!fileKey) return
    let wanted = true
    let wasClosed = false
    const say = (closed: Block | null) => {
      if (!wanted) return
      // what was typed into a field counts, though nobody pressed Enter
      if (closed && !wasClosed && document.activeElement instanceof HTMLElement) document.activeElement.blur()
      wasClosed = closed !== null
      const next = { fileKey, closed }
      setKnown((last) => (JSON.stringify(last) === JSON.stringify(next) ? last : next))
    }
    const take = ({ blocked, locked, uninvited }: Together) =>
      say(blocked ?? (locked ? { code: uninvited ? UNINVITED : LOCKED } : null))
    const { multiplayer } = getStoreClient()
    const stop = multiplayer.watch(({ fileKey: key, state }) => {
      if (key === fileKey) take(state)
    })
    // nobody closes files where there is no such service
    multiplayer.fileState(fileKey).then(take, () => say(null))
    return () => {
      wanted = false
      stop()
    }
  }, [fileKey])

  const now = fileKey === null ? null : known?.fileKey === fileKey ? known.closed : undefined
  // what the settings show now, such as new recovery codes, they show only once
  const isBusy = useSettingsState().open
  const [shown, setShown] = useState(now)
  if (shown !== now && !(shown && now === null && isBusy)) setShown(now)
  return shown
}
