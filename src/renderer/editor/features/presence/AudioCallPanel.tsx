/*
 * Draws the user's own avatar, then a face for each peer in the call, then the microphone and
 * leave buttons. Presence supplies the peers and audio state, and the buttons act on that same
 * presence object.
 */
import { useAccount } from '../../../account/use-account.ts'
import { Avatar, Button, cx, IconButton, tooltipProps, useT } from '../../../design/index.ts'
import { usePresence, useProfilePictures } from './hooks.ts'

/** Shows who takes part in the file's audio conversation, with buttons for muting the microphone and for leaving. */
export function AudioCallPanel() {
  const t = useT()
  const [{ peers, audio }, presence] = usePresence()
  const { state } = useAccount()
  // Peers who have the file open without taking part in the call, or whose presence is still null,
  // are left out.
  const inCall = peers.filter(({ presence: data }) => data?.audio)
  const pictures = useProfilePictures(inCall.map(({ userId }) => userId))
  const me = state?.user
  // The label names what a click will do, not the current state. A missing microphone is checked
  // first, because the button is then disabled and the label has to explain why.
  const label = audio.noMic
    ? t('Check your microphone permissions to start chatting.')
    : audio.muted
      ? t('Unmute')
      : t('Mute')
  return (
    <section className="people-audio" aria-label={t('Audio conversation')}>
      <Avatar name={me?.name || me?.email || t('You')} src={me?.picture} size={28} />
      {inCall.map(({ id, name, userId, color, presence: data }) => (
        <span
          key={id}
          className={cx('people-face', audio.speaking.includes(id) && 'is-speaking')}
          style={{ borderColor: color }}
          {...tooltipProps(data?.audio?.muted ? t('{name} (muted)', { name }) : name)}
        >
          <Avatar name={name} src={pictures.get(userId)} size={24} />
        </span>
      ))}
      <IconButton
        icon={audio.muted || audio.noMic ? '24.mute' : '24.mic'}
        label={label}
        disabled={audio.noMic}
        aria-pressed={audio.muted}
        onClick={() => presence.audio.setMuted(!audio.muted)}
      />
      <Button variant="destructive-secondary" onClick={() => presence.audio.leave()}>
        {t('Leave')}
      </Button>
    </section>
  )
}
