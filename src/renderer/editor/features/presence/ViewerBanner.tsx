import { lazy, Suspense, useEffect, useState } from 'react'
import type { FileInfo } from '../../../../shared/cloud/records.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { useAccount } from '../../../account/use-account.ts'
import { Button, Icon, IconButton, showToast, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { watchFileEvents } from '../../presence/service.ts'
import { useIsGuest } from './hooks.ts'

const SeatRequest = lazy(() => import('./SeatRequestDialog.tsx'))

const RETRY_MS = 3000
/**
 * Maximum time between two attempts to load the user's access to the file, in ms. The time doubles after each failed
 * attempt.
 */
const MAX_RETRY_MS = 60_000

/** A banner for users who can only view the file. It says why, and how they can get the right to edit. */
export function ViewerBanner() {
  const t = useT()
  const { fileKey } = useEditor().source
  const { run } = useAccount()
  const isGuest = useIsGuest()
  const [isClosed, setClosed] = useState(false)
  const [isAsked, setAsked] = useState(false)
  // the user's access to the file; undefined while it's loading, null if it can't be loaded
  const [info, setInfo] = useState<FileInfo | null>()
  const [isUpgrading, setUpgrading] = useState(false)
  const isOver = useIsBranchClosed(fileKey)
  useEffect(() => {
    if (!fileKey) return
    let isAway = false
    let retry: ReturnType<typeof setTimeout> | undefined
    let wait = RETRY_MS
    const read = () => {
      clearTimeout(retry)
      return getStoreClient()
        .multiplayer.fileInfo(fileKey)
        .then(setInfo, () => {
          // try again: the banner needs this information to say why the user can't edit
          if (isAway) return
          setInfo((known) => known ?? null)
          retry = setTimeout(read, wait)
          wait = Math.min(2 * wait, MAX_RETRY_MS)
        })
    }
    void read()
    const stop = watchFileEvents(fileKey, ({ message }) => {
      // after these messages, the user's access may have changed, so load it again
      if (message?.t === 'welcome' || message?.t === 'policy') void read()
      if (message?.t !== 'notice') return
      if (message.kind === 'access-denied') setAsked(false)
      // the user's seat may still prevent editing, so load the new access before offering to ask again
      if (message.kind === 'access-granted') void read().then(() => setAsked(false))
    })
    return () => {
      isAway = true
      stop()
      clearTimeout(retry)
    }
  }, [fileKey])
  const isOutside = info?.access.capped === 'external'
  const seatOf = info?.access.capped === 'seat' ? info.org : undefined
  if (isClosed || info === undefined) return null
  const requestEditAccess = async () => {
    if (!fileKey) return
    setAsked(true)
    try {
      await getStoreClient().multiplayer.requestEdit(fileKey)
      showToast({ message: t('Request sent. You’ll be notified when an editor answers.') })
    } catch (error) {
      setAsked(false)
      const message = t('Couldn’t ask to edit: {error}', { error: (error as Error).message })
      showToast({ kind: 'error', message })
    }
  }
  return (
    <div className="people-banner" role="status">
      <Icon name="24.info" />
      <span>
        {isOver
          ? t('This branch is merged or archived. You can only look at it.')
          : isOutside
            ? t('Your organization only allows you to view this file.')
            : seatOf
              ? t('Your seat only lets you view this file.')
              : isGuest
                ? t('You can only view this file.')
                : t('You can only view and comment on this file.')}
      </span>
      {isGuest && (
        <Button variant="primary" onClick={() => void run('log-in')}>
          {t('Log in')}
        </Button>
      )}
      {seatOf && !isOver && (
        <Button variant="primary" disabled={isAsked} onClick={() => setUpgrading(true)}>
          {isAsked ? t('Requested') : t('Ask to upgrade')}
        </Button>
      )}
      {seatOf && isUpgrading && (
        <Suspense>
          <SeatRequest org={seatOf} onSent={() => setAsked(true)} onClose={() => setUpgrading(false)} />
        </Suspense>
      )}
      {!isOutside && !seatOf && !isOver && !isGuest && (
        <Button
          variant="primary"
          disabled={isAsked || !fileKey}
          tooltip={t('Any of this file’s editors can give you access')}
          onClick={() => void requestEditAccess()}
        >
          {isAsked ? t('Requested') : t('Ask to edit')}
        </Button>
      )}
      <IconButton icon="24.close.small" label={t('Close')} tooltip={false} onClick={() => setClosed(true)} />
    </div>
  )
}

/** Whether the file is a branch that has been merged or archived. */
function useIsBranchClosed(fileKey: string | null | undefined): boolean {
  const [isOver, setOver] = useState(false)
  useEffect(() => {
    if (!fileKey) return
    const { branches } = getStoreClient()
    branches.get(fileKey).then(
      ({ status }) => setOver(status !== 'active'),
      () => {},
    )
    return branches.watch((event) => {
      if ('branch' in event && event.branch.branchFileKey === fileKey)
        setOver(event.branch.status !== 'active')
    })
  }, [fileKey])
  return isOver
}
