/*
 * Takes a person from an invitation link into the organisation. `followInvitation` reads the
 * organisation's id from the page's address and either switches to that space, sets the `join-org`
 * dialog on the browser model or shows a message. `JoinDialog` takes the same id and invitation,
 * sends the acceptance and then switches the space.
 */
import { tx } from '../../../shared/i18n/index.ts'
import type { NotificationItem } from '../../../shared/notifications/records.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { Button, Dialog, useT } from '../../design/index.ts'
import { attempt } from '../../reads.ts'
import type { Browser } from '../browser.ts'
import { tell } from '../messages.ts'

/** Follows the link of a letter that invites into an organisation, which this page's address has then. */
export async function followInvitation(browser: Browser): Promise<void> {
  const address = new URL(location.href)
  const orgId = address.searchParams.get('org')
  if (!orgId) return
  // handled once: a reload stays where the person went since
  address.searchParams.delete('org')
  // Replaces the current history entry rather than adding one, so Back doesn't return to the
  // address with `org` in it.
  history.replaceState(history.state, '', address)
  const { org, notifications } = browser.backend
  await attempt(async () => {
    // Somebody who is already in the organisation goes straight there, and the requests aren't
    // loaded.
    if ((await org.orgs.list()).some(({ id }) => id === orgId)) return browser.switchSpace(orgId)
    const { items } = await notifications.list({ filter: 'requests' })
    // For an `org_invite`, `threadId` is compared with the organisation's id. An invitation with a
    // `state` has been answered already and doesn't count.
    const invitation = items.find(
      ({ kind, threadId, state }) => kind === 'org_invite' && threadId === orgId && !state,
    )
    if (invitation) browser.set({ dialog: { kind: 'join-org', orgId, invitation } })
    else tell({ message: tx('invitation', 'This invitation is for another address, or was taken back.') })
  })
}

interface JoinDialogProps {
  browser: Browser
  orgId: string
  invitation: NotificationItem
  onClose: () => void
}

export function JoinDialog({ browser, orgId, invitation, onClose }: JoinDialogProps) {
  const t = useT()
  const org = invitation.text ?? ''
  const join = async () => {
    onClose()
    // The dialog is closed by now, so the answer is sent without it, and the space changes only
    // after a truthy result.
    const joined = await attempt(() => getStoreClient().notifications.answer(invitation.id, true))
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
