/*
 * Shows who can open a file and lets permitted users change that. FileAccessView first handles a
 * missing file key, unavailable accounts and a user who isn't logged in; only then does it list
 * general access, members, other people from the team, and requests to edit. The rows read what
 * they show from the shared FileSharing object through useSharingState and call its methods for
 * changes, while its canShare and canRemoveAccess decide whether a row offers a choice or plain
 * text. Local state only tracks which extra dialog is open.
 */
import { useState } from 'react'
import type { FileMember, TeamPerson } from '../../shared/cloud/records.ts'
import { hasFileOpen } from '../../shared/cloud/room.ts'
import { ServerDialog } from '../account/ServerDialog.tsx'
import { useAccount } from '../account/use-account.ts'
import { Avatar, Banner, Button, Dialog, Icon, Select, useT } from '../design/index.ts'
import { type FileSharing, generalAccessOf, useSharingState } from './file-sharing.ts'
import { InviteBar } from './InviteBar.tsx'
import './sharing.css'

interface PeopleViewProps {
  people: FileSharing
  /** Whether to focus the email field for invitations when this view appears. */
  isFirst?: boolean
  onSettings: () => void
}

/**
 * The early returns come after all hooks, because React needs the same hooks to run in the same
 * order on each render.
 */
export function FileAccessView({
  people: fileSharing,
  isFirst: focusesInviteInput = false,
  onSettings,
}: PeopleViewProps) {
  const t = useT()
  const { info, members, requests, team } = useSharingState(fileSharing)
  const { state, available, run } = useAccount()
  // Whether the dialog for choosing a server is open.
  const [connects, setConnects] = useState(false)
  if (!fileSharing.fileKey)
    return <p className="sharing-note">{t('Sharing needs a file in your workspace.')}</p>
  if (!available)
    return <p className="sharing-note">{t('Sharing needs the desktop app or a signed-in browser.')}</p>
  const me = state?.user
  if (!me) {
    const logIn = async () => {
      // Without a server there is nothing to log in to, so the server dialog opens instead. The
      // check is for null exactly: while `state` is undefined, the login is attempted.
      if (state?.server === null) return setConnects(true)
      await run('log-in')
    }
    return (
      <div className="sharing-log-in">
        <p className="sharing-note">{t('Log in to invite people to this file and work on it together.')}</p>
        <Button variant="primary" loading={state?.signingIn} onClick={() => void logIn()}>
          {state?.google ? t('Log in with Google…') : t('Log in…')}
        </Button>
        {connects && <ServerDialog server={state?.lastServer} onClose={() => setConnects(false)} />}
      </div>
    )
  }
  // Takes the place of the member list while that is empty, so the user appears as the owner
  // instead of the list having no people.
  const own: FileMember = {
    email: me.email,
    userId: me.id,
    name: me.name ?? '',
    role: 'owner',
    pending: false,
  }
  // Emails are compared in lower case, so that a person who is both a member and in the team is
  // listed once, with the role given for this file.
  const named = new Set(members.map(({ email }) => email.toLowerCase()))
  const inherited = team.filter(({ email }) => !named.has(email.toLowerCase()))
  return (
    <div className="sharing-people">
      {info?.access.capped === 'external' && (
        <Banner tone="warning">{t('Your organization only allows you to view this file.')}</Banner>
      )}
      {info?.access.capped === 'seat' && (
        <Banner tone="warning">{t('Your seat only lets you view this file.')}</Banner>
      )}
      {fileSharing.canShare && <InviteBar people={fileSharing} isFirst={focusesInviteInput} />}
      <h3>{t('Who has access')}</h3>
      <ul>
        <GeneralAccessRow people={fileSharing} onSettings={onSettings} />
        {(members.length > 0 ? members : [own]).map((member) => (
          <MemberRow key={member.userId ?? member.email} people={fileSharing} member={member} me={me.email} />
        ))}
      </ul>
      {inherited.length > 0 && (
        <>
          <h3>
            {info?.org?.teamName
              ? t('People in {team}', { team: info.org.teamName })
              : t('People in this team')}
          </h3>
          <ul>
            {inherited.map((person) => (
              <TeamAccessRow key={person.userId} people={fileSharing} person={person} me={me.id} />
            ))}
          </ul>
        </>
      )}
      {requests.length > 0 && (
        <>
          <h3>{t('Requests')}</h3>
          <ul>
            {requests.map((request) => (
              <li key={request.userId} className="sharing-row">
                <Avatar name={request.name || request.email} src={request.picture} size={28} />
                <span className="sharing-name">
                  <b>{request.name || request.email}</b> {t('wants to edit')}
                </span>
                <Button onClick={() => void fileSharing.answerEditRequest(request, false)}>
                  {t('Deny')}
                </Button>
                {/* not a primary button: Enter in a dialog clicks its first primary button, and would approve the request by accident */}
                <Button onClick={() => void fileSharing.answerEditRequest(request, true)}>
                  {t('Approve')}
                </Button>
              </li>
            ))}
          </ul>
        </>
      )}
    </div>
  )
}

/** Shows who can open the file by its link. Users who may share the file can click it to change that. */
function GeneralAccessRow({ people: fileSharing, onSettings }: PeopleViewProps) {
  const t = useT()
  const { info } = useSharingState(fileSharing)
  // `audience` selects both the icon and the text, so the two maps below need an entry for each of
  // its values. A role of 'none' shows no role text.
  const { audience, role } = generalAccessOf(info)
  const icon = { anyone: '24.globe', org: '24.people', invited: '24.lock' } as const
  const reaches = {
    anyone: t('Anyone'),
    org: t('Anyone at {org}', { org: info?.org?.name ?? '' }),
    invited: t('People invited to file'),
  }
  const text = (
    <>
      <span className="sharing-icon">
        <Icon name={icon[audience]} />
      </span>
      <span className="sharing-name">{reaches[audience]}</span>
      {role !== 'none' && (
        <span className="sharing-role">{role === 'editor' ? t('can edit') : t('can view')}</span>
      )}
    </>
  )
  // Without permission to share, the row is plain text; otherwise the same content becomes a
  // button that opens the settings.
  if (!fileSharing.canShare) return <li className="sharing-row">{text}</li>
  return (
    <li>
      <button type="button" className="sharing-row" onClick={onSettings}>
        {text}
        <Icon name="24.chevron.right" />
      </button>
    </li>
  )
}

interface TeamPersonRowProps {
  people: FileSharing
  person: TeamPerson
  me: string
}

/** A person who has access through the file's team. This access can be removed for a single file. */
function TeamAccessRow({ people: fileSharing, person, me: ownUserId }: TeamPersonRowProps) {
  const t = useT()
  const { userId, email, name, picture, role, owner, excluded } = person
  const isMe = userId === ownUserId
  // The order matters: being the owner outranks an exclusion, and an exclusion outranks the team
  // role. An excluded viewer is therefore shown as "No access", not "can view".
  const own = owner
    ? t('owner')
    : excluded
      ? t('No access')
      : role === 'viewer'
        ? t('can view')
        : t('can edit')
  // Removing access needs canRemoveAccess, but giving it back needs canShare. The owner's row and
  // the user's own row never offer a choice. In the menu, 'now' is the present state and does
  // nothing when chosen. 'other' reverses it by passing the old `excluded` as the new access: true
  // for an excluded person gives access back, false for others removes it.
  return (
    <li className="sharing-row" data-excluded={excluded || undefined}>
      <Avatar name={name || email} src={picture} size={28} />
      <span className="sharing-name">
        <span>
          {name || email}
          {isMe && ` ${t('(you)')}`}
        </span>
        {name && <small>{email}</small>}
      </span>
      {owner || isMe || !(excluded ? fileSharing.canShare : fileSharing.canRemoveAccess) ? (
        <span className="sharing-role">{own}</span>
      ) : (
        <Select
          label={t('{email} access', { email })}
          variant="ghost"
          width="hug"
          value="now"
          options={[
            { value: 'now', label: own },
            '-',
            { value: 'other', label: excluded ? t('Give access back') : t('Remove access') },
          ]}
          onChange={(choice) => choice === 'other' && void fileSharing.setInheritedAccess(person, excluded)}
        />
      )}
    </li>
  )
}

interface MemberRowProps {
  people: FileSharing
  member: FileMember
  me: string
}

/**
 * One person in the member list, with a menu for the role where the user may change it. Choosing a
 * role or "Remove" takes effect at once, but choosing "Owner" first asks for confirmation.
 */
function MemberRow({ people: fileSharing, member, me: ownEmail }: MemberRowProps) {
  const t = useT()
  const { state, info } = useSharingState(fileSharing)
  // Whether the confirmation for transferring ownership is open. The menu takes its value from
  // `role`, so cancelling has nothing to reset.
  const [gives, setGives] = useState(false)
  const { email, name, picture, role, pending, userId } = member
  const isMe = email === ownEmail
  // Looks for a peer with the same user ID who has this file open. Members without a user ID can't
  // be matched, and the user's own row doesn't show this.
  const isHere =
    !isMe && userId !== null && state?.peers.some((peer) => peer.userId === userId && hasFileOpen(peer))
  const shown = name || email
  // Decides whether "Owner" is offered. A file that isn't shared, or whose state isn't known,
  // counts as the user's own. Pending members can't be chosen as owner in any case.
  const isOwner = !state?.shared || state.role === 'owner'
  const roles = { owner: t('owner'), editor: t('can edit'), viewer: t('can view') }
  // The role is plain text for owners, for the user's own row, and if the user can't share. Users
  // who can share but not remove access can turn a viewer into an editor, but not the reverse: an
  // editor's role is then fixed text, and "Remove" is left out. If the user's own access is
  // capped, their editor role is shown as "can view", since that is what they can do at present.
  return (
    <li className="sharing-row">
      <Avatar name={shown} src={picture} size={28} />
      <span className="sharing-name">
        <span>
          {shown}
          {isMe && ` ${t('(you)')}`}
          {pending && ` · ${t('invited')}`}
          {isHere && ` · ${t('in this file')}`}
        </span>
        {name && <small>{email}</small>}
      </span>
      {role === 'owner' ||
      isMe ||
      !fileSharing.canShare ||
      (!fileSharing.canRemoveAccess && role === 'editor') ? (
        <span className="sharing-role">
          {roles[isMe && role === 'editor' && info?.access.capped ? 'viewer' : role]}
        </span>
      ) : (
        <Select
          label={t('{email} role', { email })}
          variant="ghost"
          width="hug"
          value={role as string}
          options={[
            ...(isOwner && !pending ? [{ value: 'owner', label: t('Owner') }] : []),
            { value: 'editor', label: roles.editor },
            { value: 'viewer', label: roles.viewer },
            ...(fileSharing.canRemoveAccess ? ['-' as const, { value: 'remove', label: t('Remove') }] : []),
          ]}
          onChange={(choice) =>
            choice === 'owner'
              ? setGives(true)
              : void fileSharing.setRole(member, choice as 'editor' | 'viewer' | 'remove')
          }
        />
      )}
      {gives && (
        <Dialog
          open
          title={t('Transfer ownership')}
          onClose={() => setGives(false)}
          footer={
            <>
              <Button onClick={() => setGives(false)}>{t('Cancel')}</Button>
              <Button
                variant="primary"
                onClick={() => {
                  // Closes the dialog before the transfer starts, so the button can't be clicked a
                  // second time while it runs.
                  setGives(false)
                  void fileSharing.transferFileOwnership(member)
                }}
              >
                {t('Transfer ownership')}
              </Button>
            </>
          }
        >
          {t(
            '{name} will become the owner of this file, and you’ll have can edit access. You can’t undo this action.',
            { name: shown },
          )}
        </Dialog>
      )}
    </li>
  )
}
