/*
 * Decides what the header shows for people: the faces of peers, the account menu, or nothing. In
 * the row, presence supplies the peers and the followed, presenting and speaking users. Faces and
 * menu entries both act through the same presence object, and following from either goes through
 * one toggle.
 */
import { useAccount } from '../../../account/use-account.ts'
import { Avatar, cx, MenuButton, type MenuEntry, tooltipProps, useT } from '../../../design/index.ts'
import { useCurrentPage, useEditor } from '../../controller/hooks.ts'
import { sortAvatars } from '../../presence/people.ts'
import { AccountMenu } from './AccountMenu.tsx'
import { useIsGuest, usePresence, usePresenceValue, useProfilePictures } from './hooks.ts'
import './presence.css'

/** Number of users whose avatars are shown. The others are only listed in the menu. */
const SHOWN_AVATARS = 2

/** The avatars of the other users who have the file open. If there are none, this is the user's own account menu. */
export function AvatarsOrAccountMenu() {
  // Both conditions are needed: a shared file without peers still counts as being alone. A guest
  // who is alone sees nothing, while a guest among peers gets the row.
  const isTogether = usePresenceValue(({ shared, peers }) => shared && peers.length > 0)
  const isGuest = useIsGuest()
  if (isTogether) return <AvatarRow />
  return isGuest ? null : <AccountMenu />
}

/** A row of avatars with a menu. Clicking an avatar starts or stops following that user. */
function AvatarRow() {
  const t = useT()
  // Compared with each peer's page below, to mark the faces of those who are on another page.
  const page = useCurrentPage(useEditor().store)
  const [state, presence] = usePresence()
  const { peers, following, spotlightSince, audio } = state
  const pictures = useProfilePictures(peers.map(({ userId }) => userId))
  const { state: account } = useAccount()
  // The order decides who gets a face, since only the first two are drawn. Each role is passed as
  // a peer id, or null if nobody has it, and only the first of several speakers counts.
  const people = sortAvatars(peers, {
    presenter: peers.find((person) => person.presence?.spotlight)?.id ?? null,
    followed: following?.id ?? null,
    speaker: audio.speaking[0] ?? null,
  })
  const me = account?.user
  // Following a second person doesn't need a stop first: any id other than the followed one goes
  // to `follow`.
  const toggle = (id: number) => (following?.id === id ? presence.stopFollowing() : presence.follow(id))
  // Entry ids have the form `action.peerId`, which `choose` takes apart again, so the two must
  // change together.
  const entries: MenuEntry[] = [
    {
      id: 'spotlight',
      label: spotlightSince === null ? t('Spotlight me') : t('Stop spotlight'),
      icon: '24.megaphone',
    },
    ...(presence.audioAllowed
      ? [
          {
            id: 'audio',
            label: audio.inCall ? t('Leave conversation') : t('Start conversation'),
            icon: '24.mic' as const,
          },
        ]
      : []),
    '-',
    ...people.map(({ id, name, userId }) => ({
      id: `person.${id}`,
      label: name,
      avatar: { name, picture: pictures.get(userId) },
      items: [
        { id: `follow.${id}`, label: following?.id === id ? t('Stop following') : t('Follow') },
        { id: `ask.${id}`, label: t('Ask to spotlight') },
      ],
    })),
  ]
  const choose = (chosen: string) => {
    // `follow.7` gives 'follow' and '7', and Number turns the latter back into the numeric peer
    // id. `spotlight` and `audio` have no dot, so `id` is undefined there and stays unused.
    // `person.7` matches no branch.
    const [what, id] = chosen.split('.')
    if (what === 'spotlight') presence.setSpotlight(spotlightSince === null)
    else if (what === 'audio') audio.inCall ? presence.audio.leave() : void presence.joinAudio()
    else if (what === 'follow') toggle(Number(id))
    else if (what === 'ask') presence.askToPresent(Number(id))
  }
  // With five peers, the row shows two faces and a button with +3. With one or two, that button
  // shows the user's own avatar instead.
  return (
    <div className="people-faces">
      {people.slice(0, SHOWN_AVATARS).map(({ id, name, userId, color, presence: data }) => {
        // Serves as both tooltip and accessible name, since the button contains nothing but an
        // avatar.
        const label =
          following?.id === id ? t('Stop following {name}', { name }) : t('Follow {name}', { name })
        // A peer whose presence is still null isn't marked as elsewhere, because their page isn't
        // known.
        return (
          <button
            key={id}
            type="button"
            className={cx(
              'people-face',
              data !== null && data.page !== page && 'is-elsewhere',
              audio.speaking.includes(id) && 'is-speaking',
            )}
            style={{ borderColor: color }}
            aria-label={label}
            aria-pressed={following?.id === id}
            {...tooltipProps(label)}
            onClick={() => toggle(id)}
          >
            <Avatar name={name} src={pictures.get(userId)} size={24} color={color} />
          </button>
        )
      })}
      <MenuButton label={t('People in this file')} tooltip entries={entries} onSelect={choose} align="end">
        {people.length > SHOWN_AVATARS ? (
          <span className="people-more">+{people.length - SHOWN_AVATARS}</span>
        ) : (
          <Avatar name={me?.name || me?.email || t('You')} src={me?.picture} size={24} />
        )}
      </MenuButton>
    </div>
  )
}
