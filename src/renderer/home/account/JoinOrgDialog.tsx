import { t, tx } from '../../../shared/i18n/index.ts'
import type { NotificationItem } from '../../../shared/notifications/notification-types.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { Button, Dialog, useT } from '../../design/index.ts'
import { bridgeFor } from '../../files/desktop.ts'
import { errorMessageOf, runOrShowError } from '../../load-and-run.ts'
import type { FileBrowserModel } from '../browser.ts'
import type { HomeLocation } from '../locations.ts'
import { showMessage } from '../messages.ts'

const RETRY_MS = 250
const MAX_TRIES = 40

/**
 * Handles the link from an invitation email, if this page was opened with one. Offers to join the organisation. If the
 * user already has access, goes to the organisation or the shared files instead. Returns a function that cancels this.
 */
export function openInvitationFromPageUrl(browser: FileBrowserModel): () => void {
  const address = new URL(location.href)
  const [orgId, teamId, projectId, kind] = ['org', 'team', 'project', 'place'].map((name) => {
    const value = address.searchParams.get(name)
    address.searchParams.delete(name)
    return value
  })
  const isShared = kind === 'shared'
  if (!(orgId || isShared) || bridgeFor.home()) return () => {}
  // remove the invitation from the URL, so that a reload doesn't open it again
  history.replaceState(history.state, '', address)
  if (!orgId) {
    void browser.switchSpace('local', { kind: 'shared' })
    return () => {}
  }
  const place: HomeLocation | undefined = teamId
    ? { kind: 'team', teamId }
    : projectId
      ? { kind: 'project', projectId }
      : undefined
  const { org, notifications } = browser.backend
  let isDone = false
  const look = async () => {
    const isIn = (await org.orgs.list()).some(({ id }) => id === orgId)
    const { items } = await notifications.list({ filter: 'requests' })
    if (isDone) return
    isDone = true
    const invitation = items.find(
      ({ kind, threadId, state }) => kind === 'org_invite' && threadId === orgId && !state,
    )
    if (invitation) browser.set({ dialog: { kind: 'join-org', orgId, invitation } })
    else if (isIn) await browser.switchSpace(orgId, place)
    else showMessage({ message: t('This invitation is for another address, or was taken back.') })
  }
  // shortly after logging in, the page's store doesn't know the account yet and refuses requests, so try again
  let tries = 0
  let waiting = 0
  const again = () =>
    void look().catch((error) => {
      if (isDone) return
      if (++tries < MAX_TRIES) waiting = window.setTimeout(again, RETRY_MS)
      else showMessage({ kind: 'error', message: errorMessageOf(error) })
    })
  again()
  return () => {
    isDone = true
    clearTimeout(waiting)
  }
}

interface JoinDialogProps {
  browser: FileBrowserModel
  orgId: string
  invitation: NotificationItem
  onClose: () => void
}

export function JoinOrgDialog({ browser, orgId, invitation, onClose }: JoinDialogProps) {
  const t = useT()
  const org = invitation.text ?? ''
  const join = async () => {
    onClose()
    const joined = await runOrShowError(() => getStoreClient().notifications.answer(invitation.id, true))
    if (joined) await browser.switchSpace(orgId)
  }
  return (
    <Dialog
      open
      title={t('Join {org}?', { org })}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('Not now')}</Button>
          <Button variant="primary" onClick={() => void join()}>
            {tx('invitation', 'Join')}
          </Button>
        </>
      }
    >
      <p>
        {t('{name} invited you. You see the organization’s teams and files once you join.', {
          name: invitation.actor?.name || t('Somebody'),
        })}
      </p>
    </Dialog>
  )
}
