import { useEffect, useState, useSyncExternalStore } from 'react'
import { getStoreClient } from '../../../../store/page/index.ts'
import { useAccount } from '../../../account/use-account.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { Presence, PresenceState } from '../../presence/presence.ts'
import { presenceOf } from '../../presence/service.ts'

/** Only inside parts that aren't drawn for files without people. */
export function usePresence(): [PresenceState, Presence] {
  const presence = presenceOf(useEditor())
  if (!presence) throw new Error('usePresence: nobody else can be in this file')
  return [useSyncExternalStore(presence.subscribe, presence.get), presence]
}

const nothing = () => () => {}

/** One thing the room knows; undefined for a file that nobody else can be in. */
export function useRoom<Value extends string | number | boolean>(
  read: (room: PresenceState) => Value,
): Value | undefined {
  const presence = presenceOf(useEditor())
  return (
    useSyncExternalStore(presence?.subscribe ?? nothing, () => presence && read(presence.get())) ?? undefined
  )
}

/** Whether this person came by a link alone, without an account. */
export function useIsGuest(): boolean {
  const isShared = useRoom(({ shared }) => shared)
  const { state } = useAccount()
  return isShared === true && state !== null && !state.user
}

/** People's pictures by their accounts. */
export function usePeerPictures(userIds: readonly string[]): ReadonlyMap<string, string> {
  const { fileKey } = useEditor().source
  const [pictures, setPictures] = useState<ReadonlyMap<string, string>>(new Map())
  const key = [...new Set(userIds)].sort().join(' ')
  useEffect(() => {
    if (!fileKey || !key) return
    let isWanted = true
    getStoreClient()
      .multiplayer.people(fileKey)
      .then(
        (members) => {
          if (!isWanted) return
          const known = members.flatMap(({ userId, picture }) =>
            userId && picture ? [[userId, picture] as const] : [],
          )
          setPictures(new Map(known))
        },
        () => {},
      )
    return () => {
      isWanted = false
    }
  }, [fileKey, key])
  return pictures
}
