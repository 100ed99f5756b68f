/*
 * Turns the rejection of a file into a page with a reason and, where there is one, a next step.
 * `BlockReason` first looks at the rejection's code and turns to the parsed access rule only when
 * no code has matched. Alongside, an effect looks up the file's organisation, which supplies the
 * name in the texts and the id that agreeing to policies needs. The page can therefore appear
 * before the organisation is known, with a general wording in place of its name.
 */
import { useEffect, useState } from 'react'
import type { AccessRejection } from '../../shared/store/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { isWebApp } from '../boot/web-version.ts'
import { Button, EmptyState, ToastHost, TooltipManager, useApplyTheme, useT } from '../design/index.ts'
import { askForLinkPassword } from '../files/new-password.ts'
import { SettingsHost } from '../settings/SettingsHost.tsx'
import { openSettings } from '../settings/state.ts'
import { parseAccessRule } from './access-rule.ts'
import { accountBridge } from './account-bridge.ts'
import { GuestAccessEnded, IpBlocked, NetworkRestricted, TwoFactorRequired } from './gates.tsx'
import { PolicyGate } from './PolicyGate.tsx'
import { runAccountEntry } from './use-account.ts'
import { LOCKED, UNINVITED } from './use-file-block.ts'
import { isWebVisitor } from './web-session.ts'

type FileBlockedProps = AccessRejection & { fileKey: string }

/**
 * The page shown instead of a file that the user isn't allowed to open. It explains the reason and offers what the user
 * can do about it.
 */
export function FileBlocked(props: FileBlockedProps) {
  useApplyTheme()
  // The two-factor case opens the settings from this page, so the page brings its own
  // `SettingsHost`.
  return (
    <>
      <main className="gate-page">
        <BlockReason {...props} />
      </main>
      <SettingsHost />
      <TooltipManager />
      <ToastHost />
    </>
  )
}

function BlockReason({ fileKey, code, gate: given }: FileBlockedProps) {
  const t = useT()
  const gate = parseAccessRule(given)
  // Read from the raw value, because the result of `parseAccessRule` carries no organisation id.
  // As a plain string it also keeps the effect below from running again when an equal gate arrives
  // as a new object.
  const named = (given as { orgId?: unknown } | null | undefined)?.orgId
  const [org, setOrg] = useState<{ id: string; name?: string } | null>(null)
  useEffect(() => {
    const { workspace, orgs } = getStoreClient()
    const find = async () => {
      const { space } = await workspace.getFile(fileKey)
      // The organisation of the file's own space takes precedence; the one named in the rejection
      // is used only if the space gives none.
      const id = space?.orgId ?? (typeof named === 'string' ? named : null)
      if (id === null) return
      // Stores the id before the list is loaded, so that agreeing to policies doesn't have to wait
      // for the name. When the id is unchanged, the known object is kept; replacing it would drop
      // a name found by an earlier search.
      setOrg((known) => (known?.id === id ? known : { id }))
      const found = (await orgs.list()).find((each) => each.id === id)
      if (found) setOrg(found)
    }
    find().catch(() => {})
    // look again when the list of organisations changes, because the name may not have been loaded yet
    return orgs.watch(() => void find().catch(() => {}))
  }, [fileKey, named])
  const orgName = org?.name ?? t('This organization')

  const isLocked = code === LOCKED
  // Asks for the password as soon as the page appears. The button further down calls the same
  // function, for users who have dismissed the question. The effect has to stay above the returns,
  // since hooks must run in the same order in each render.
  useEffect(() => {
    if (isLocked) void askForLinkPassword(fileKey)
  }, [isLocked, fileKey])

  if (code === 'network_restricted')
    return <NetworkRestricted onLogOut={() => void accountBridge()?.signOut()} />
  // `location.pathname` has neither query nor hash, so going back from `/app?x=1#y` loads `/app`.
  const lock = (title: string, body?: string, action?: { label: string; onClick: () => void }) => (
    <div className="gate">
      <EmptyState size="page" icon="24.lock.small" title={title} body={body} action={action}>
        {isWebApp() && !isWebVisitor() && (
          <Button onClick={() => location.assign(location.pathname)}>{t('Back to files')}</Button>
        )}
      </EmptyState>
    </div>
  )
  if (isLocked)
    return lock(t('This file is password protected'), undefined, {
      label: t('Enter password'),
      onClick: () => void askForLinkPassword(fileKey),
    })
  if (code === UNINVITED)
    return lock(
      t('You don’t have access to this file any more.'),
      t('Whoever has the password of its link can still open it.'),
      { label: t('Enter password'), onClick: () => void askForLinkPassword(fileKey, false) },
    )
  if (code === 'key_unavailable')
    return lock(
      t('This file is locked: your organization’s key can’t be reached.'),
      t('Your copy stays on this computer. It opens again once your organization’s key can be reached.'),
    )
  if (code === 'place_closed')
    return lock(
      t('This file’s team or folder was deleted.'),
      t('It opens again once that is restored. Your copy stays on this computer.'),
    )
  if (code === 'gone') return lock(t('This file was deleted'))
  if (code === 'unshared')
    return lock(
      t('You don’t have access to this file any more.'),
      t('Ask the owner for access to open it again.'),
      isWebVisitor() ? { label: t('Log in'), onClick: () => void runAccountEntry('log-in') } : undefined,
    )
  // `gate` is null if the rejection has no rule or one that `parseAccessRule` doesn't recognise;
  // both end in the general message of the default case.
  switch (gate?.kind) {
    case 'two_factor':
      return <TwoFactorRequired orgName={orgName} onSetUp={() => openSettings('security')} />
    case 'ip':
      return <IpBlocked orgName={orgName} ip={gate.ip} />
    case 'guest':
      return <GuestAccessEnded orgName={orgName} />
    case 'policy':
      // The key joins the policy ids, such as `a,b`. If the list changes to `a,c`, a new
      // `PolicyGate` starts with no agreements remembered. Without `onMet`, the gate shows its
      // opening message after the last agreement, until this page is replaced.
      return (
        <PolicyGate
          key={gate.policies.map(({ id }) => id).join()}
          title={
            org?.name
              ? t('Agree to {org}’s policies to open this file.', { org: org.name })
              : t('Agree to your organization’s policies to open this file.')
          }
          policies={gate.policies}
          onAgree={async (id) => {
            // `PolicyGate` catches this error and shows its message, and the user can open the
            // policies again from there.
            if (!org) throw new Error(t('This file’s organization isn’t known yet. Try again in a moment.'))
            await getStoreClient().governance.acknowledgePolicy(org.id, id)
          }}
        />
      )
    default:
      return lock(
        t('You don’t have access to this file any more.'),
        t('Your organization’s rules keep this file closed for now. Your copy stays on this computer.'),
      )
  }
}
