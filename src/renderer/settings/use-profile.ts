import { useCallback, useEffect, useRef, useState } from 'react'
import type { Profile } from '../../shared/cloud/records.ts'
import { requestAsUser } from '../account/account-request.ts'
import { useAccount } from '../account/use-account.ts'
import { dismissToast, showToast } from '../design/index.ts'

export type ProfilePatch = Partial<Pick<Profile, 'name' | 'picture' | 'role' | 'viewHistory' | 'prefs'>>

/**
 * Loads the signed-in user's profile from the cloud service, and saves changes to it. After another user has signed in,
 * the former user's profile is never returned.
 */
export function useProfile() {
  const account = useAccount()
  const userId = account.state?.user?.id ?? null
  const [profile, setProfile] = useState<Profile | null>(null)
  const [error, setError] = useState<string | null>(null)
  const failure = useRef(0)
  const current = useRef(userId)
  current.current = userId

  const load = useCallback(() => {
    if (userId === null) return
    setError(null)
    requestAsUser<Profile>('GET', '/me/profile').then(
      (found) => current.current === userId && setProfile(found),
      (reason: Error) => current.current === userId && setError(reason.message),
    )
  }, [userId])
  useEffect(load, [load])

  /** Saves changes to the profile. Returns false if that failed; the user has then seen the error. */
  async function save(patch: ProfilePatch): Promise<boolean> {
    try {
      const saved = await requestAsUser<Profile>('PATCH', '/me/profile', patch)
      if (current.current === userId) setProfile(saved)
      dismissToast(failure.current)
      return true
    } catch (reason) {
      failure.current = showToast({ kind: 'error', message: (reason as Error).message })
      return false
    }
  }
  return {
    account,
    profile: profile !== null && profile.id === userId ? profile : null,
    error: userId === null ? null : error,
    load,
    save,
  }
}
