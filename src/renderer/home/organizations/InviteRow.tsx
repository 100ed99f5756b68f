/** The form that adds people and user groups to a team or folder. */
import { type KeyboardEvent, useId, useState } from 'react'
import { splitEmailList } from '../../../shared/cloud/emails.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import { normalizeForSearch } from '../../../shared/store/browse.ts'
import type { MemberRole, OrgMember, OrgPeople } from '../../../shared/store/index.ts'
import { Avatar, Button, Select, TextInput, useT } from '../../design/index.ts'
import { emailsNotSent, sentInvitationsText } from '../../sharing/invitation-texts.ts'
import { showMessage } from '../messages.ts'
import { saveChange, useOrg } from './context.ts'

/**
 * Returns the email address if the text contains exactly one, with or without a name before it. Otherwise returns null.
 */
function singleEmailIn(text: string): string | null {
  const [email = '', ...more] = splitEmailList(text)
  return more.length === 0 && /^[^@]+@[^@]+$/.test(email) ? email : null
}

export const roleOptions = () => [
  { value: 'editor' as const, label: t('can edit') },
  { value: 'viewer' as const, label: t('can view') },
]

type Invitation = { role: MemberRole } & ({ email: string } | { groupId: string })

interface Suggestion {
  key: string
  name: string
  second: string
  picture?: string
  /** Set for a person. Choosing the suggestion puts this address into the text field. */
  email?: string
  /** Set for a user group. Choosing the suggestion puts the group's name into the text field. */
  groupId?: string
}

const MAX_SUGGESTIONS = 6

/**
 * Returns the people and user groups of the organisation that match the text, without those who are already members.
 */
function suggestInvitees(
  { people, groups }: OrgPeople,
  query: string,
  members: readonly OrgMember[],
): Suggestion[] {
  const wanted = normalizeForSearch(query.trim())
  if (!wanted) return []
  const there = new Set(members.flatMap(({ principal, inherited }) => (inherited ? [] : principal)))
  const found = [
    ...groups.map(({ id, name, memberCount }) => ({
      key: `g:${id}`,
      name,
      second: tp(memberCount, '1 member', '{n} members'),
      groupId: id,
    })),
    ...people.map(({ id, name, email, picture }) => ({
      key: `u:${id}`,
      name: name || email,
      second: name ? email : '',
      picture,
      email,
    })),
  ]
  const fits = ({ name, second, key }: Suggestion) =>
    !there.has(key) && normalizeForSearch(`${name} ${second}`).includes(wanted)
  return found.filter(fits).slice(0, MAX_SUGGESTIONS)
}

interface InviteRowProps {
  members: readonly OrgMember[]
  /** Sends the invitation and returns all members, including the new one. */
  onInvite: (invitation: Invitation) => Promise<readonly OrgMember[]>
}

export function InviteRow({ members, onInvite }: InviteRowProps) {
  const t = useT()
  const { browser, orgId, info } = useOrg()
  const [text, setText] = useState('')
  const [group, setGroup] = useState<Suggestion | null>(null)
  const [role, setRole] = useState<MemberRole>('editor')
  const [isBusy, setBusy] = useState(false)
  const [orgPeople, setKnown] = useState<OrgPeople | null>(null)
  const [isOpen, setOpen] = useState(false)
  const [at, setAt] = useState(0)
  const list = useId()
  const shown = isOpen && orgPeople && !group ? suggestInvitees(orgPeople, text, members) : []
  const isReady = group !== null || singleEmailIn(text) !== null

  const openSuggestions = () => {
    setOpen(true)
    // guests may not see who else is in the organisation
    if (info?.role === 'guest') return
    browser.backend.org.orgs.people(orgId).then(setKnown, () => {})
  }
  const chooseSuggestion = (one: Suggestion) => {
    setText(one.email ?? one.name)
    setGroup(one.groupId ? one : null)
    setOpen(false)
  }
  const send = async () => {
    if (!isReady || isBusy) return
    setBusy(true)
    const email = singleEmailIn(text) ?? text.trim()
    const who = group?.groupId ? { groupId: group.groupId } : { email }
    const done = await saveChange(() => onInvite({ ...who, role }))
    setBusy(false)
    // if the invitation failed, keep the text, so that the user can correct it
    if (!done) return
    const address = email.toLowerCase()
    const isIn =
      group !== null ||
      done.value.some(({ person, email }) => (person?.email ?? email)?.toLowerCase() === address)
    showMessage({
      message: isIn
        ? sentInvitationsText([email], emailsNotSent(done.value), 'organization')
        : t('Asked an admin to approve {who}', { who: email }),
    })
    setText('')
    setGroup(null)
  }
  const onKeys = (event: KeyboardEvent) => {
    const { key } = event
    const one = shown[at]
    if (!one) return
    if (key === 'ArrowDown' || key === 'ArrowUp')
      setAt((at + (key === 'ArrowDown' ? 1 : shown.length - 1)) % shown.length)
    // Enter chooses a suggestion, unless the user has typed a complete address
    else if (key === 'Enter' && !singleEmailIn(text)) chooseSuggestion(one)
    else if (key === 'Escape') setOpen(false)
    else return
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div className="org-invite">
      <div
        className="org-invite-field"
        onKeyDownCapture={onKeys}
        onFocus={openSuggestions}
        onBlur={() => setOpen(false)}
      >
        <TextInput
          size="large"
          label={t('Email')}
          placeholder={t('Add people or user groups')}
          value={text}
          maxLength={254}
          onChange={(next) => {
            setText(next)
            setGroup(null)
            setOpen(true)
            setAt(0)
          }}
          onExit={(reason) => reason === 'enter' && void send()}
        />
        {shown.length > 0 && (
          <div id={list} role="listbox" aria-label={t('People and user groups')} className="ds-menu">
            {shown.map((one, i) => (
              <div
                key={one.key}
                role="option"
                aria-selected={i === at}
                data-highlighted={i === at ? '' : undefined}
                className="ds-menu-item"
                onPointerMove={() => setAt(i)}
                // choose on pointer down: a click would come too late, because the list closes when the field loses the
                // focus
                onPointerDown={(event) => {
                  event.preventDefault()
                  chooseSuggestion(one)
                }}
              >
                <Avatar name={one.name} src={one.picture} size={20} />
                <span className="ds-menu-label">{one.name}</span>
                <span className="ds-menu-space-between" />
                <span className="ds-menu-hint">{one.second}</span>
              </div>
            ))}
          </div>
        )}
      </div>
      <Select
        label={t('Permission')}
        size="large"
        width={120}
        value={role}
        options={roleOptions()}
        onChange={setRole}
      />
      <Button size="large" variant="primary" disabled={!isReady} loading={isBusy} onClick={() => void send()}>
        {t('Invite')}
      </Button>
    </div>
  )
}
