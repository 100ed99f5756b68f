import { useEffect, useState, useSyncExternalStore } from 'react'
import { getStoreClient } from '../../../../store/page/index.ts'
import { useAccount } from '../../../account/use-account.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { Presence, PresenceState } from '../../presence/presence.ts'
import { presenceOf } from '../../presence/service.ts'

/**
 * Returns the state of the other users in the file, and the object that controls it. Throws if the file can't be
 * shared, so only use it in components that aren't rendered for such files.
 */
export function usePresence(): [PresenceState, Presence] {
  const presence = presenceOf(useEditor())
  if (!presence) throw new Error('usePresence: nobody else can be in this file')
  return [useSyncExternalStore(presence.subscribe, presence.get), presence]
}

const subscribeToNothing = () => () => {}

/**
 * Returns one value of the file's presence state, such as the number of other users. Undefined if the file can't be
 * shared.
 */
export function usePresenceValue<Value extends string | number | boolean>(
  read: (room: PresenceState) => Value,
): Value | undefined {
  const presence = presenceOf(useEditor())
  return (
    useSyncExternalStore(presence?.subscribe ?? subscribeToNothing, () => presence && read(presence.get())) ??
    undefined
  )
}

/** Whether the user has opened a shared file through its link, without being logged in. */
export function useIsGuest(): boolean {
  const isShared = usePresenceValue(({ shared }) => shared)
  const { state } = useAccount()
  return isShared === true && state !== null && !state.user
}

/** Returns the profile pictures of users in the file, by user id. */
export function useProfilePictures(userIds: readonly string[]): ReadonlyMap<string, string> {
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
