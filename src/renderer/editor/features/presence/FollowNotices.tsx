/*
 * Turns the presence state and a clock value into notices, each with the buttons that fit its
 * kind. followNotices decides which notices exist; the components here draw them and pass clicks
 * on to the presence object, whose new state then changes the list. Since time passing alone
 * causes no render, a timer refreshes the clock when the wait for followers ends.
 */
import { type CSSProperties, type ReactNode, useEffect, useState } from 'react'
import { Button, IconButton, useT } from '../../../design/index.ts'
import { useCamera, useEditor } from '../../controller/hooks.ts'
import { type FollowNotice, followNotices, WAITING_FOR_FOLLOWERS_MS } from '../../presence/follow-notices.ts'
import { usePresence } from './hooks.ts'

/** A ring that shows how much time is left until the timestamp `until`. `of` is the whole duration in ms. */
function CountdownRing({ until, of }: NonNullable<FollowNotice['countdown']>) {
  // Fixed at mount, because the CSS animation does the counting from there. A new deadline needs a
  // new ring, which the caller gets by using `until` as the key.
  const [left] = useState(() => Math.max(0, until - Date.now()))
  // With 10000 ms in total and 4000 ms left, the ring starts at 0.6 and finishes in 4000 ms.
  const style = { '--from': 1 - left / of, animationDuration: `${left}ms` } as CSSProperties
  return (
    <svg className="people-countdown" width="16" height="16" viewBox="0 0 16 16" aria-hidden>
      <circle cx="8" cy="8" r="6" pathLength="1" style={style} />
    </svg>
  )
}

/**
 * Notices about following other users, with buttons to respond. They also announce spotlights, in which a user asks
 * everyone else to follow them.
 */
export function FollowNotices() {
  const [state] = usePresence()
  const [now, setNow] = useState(Date.now)
  const { spotlightSince } = state
  useEffect(() => {
    setNow(Date.now())
    if (spotlightSince === null) return
    // Runs 50 ms after the waiting time is over, so that the new clock value is clearly past the
    // limit. If the spotlight began 2000 ms ago, the delay is the waiting time minus 1950 ms.
    const timer = setTimeout(
      () => setNow(Date.now()),
      spotlightSince + WAITING_FOR_FOLLOWERS_MS - Date.now() + 50,
    )
    return () => clearTimeout(timer)
  }, [spotlightSince])
  const bells = followNotices(state, now)
  const framed = bells.find(({ kind }) => kind === 'following')
  return (
    <>
      {framed && <div className="people-frame" style={{ borderColor: framed.person?.color }} />}
      {bells.map((bell) => (
        <div
          key={bell.kind}
          className="people-bell"
          role="status"
          data-kind={bell.kind}
          style={{ background: bell.person?.color }}
        >
          {bell.countdown && <CountdownRing key={bell.countdown.until} {...bell.countdown} />}
          <span>{bell.text}</span>
          <NoticeButtons bell={bell} />
        </div>
      ))}
    </>
  )
}

function NoticeButtons({ bell: { kind, person } }: { bell: FollowNotice }): ReactNode {
  const t = useT()
  // The number of followers only changes the label of the presenting button: with none yet it
  // reads "Cancel", but both labels end the spotlight.
  const [{ followers }, presence] = usePresence()
  switch (kind) {
    case 'following':
      return (
        <>
          <ResetZoomButton />
          <Button onClick={() => presence.stopFollowing()}>{t('Stop')}</Button>
        </>
      )
    case 'offer':
      return (
        <>
          <Button variant="ghost" onClick={() => presence.declineSpotlight()}>
            {t('Not now')}
          </Button>
          <Button onClick={() => person && presence.follow(person.id)}>{t('Follow')}</Button>
        </>
      )
    case 'presenting':
      return (
        <Button onClick={() => presence.setSpotlight(false)}>
          {followers > 0 ? t('Stop') : t('Cancel')}
        </Button>
      )
    case 'ask':
      return (
        <>
          <Button onClick={() => presence.setSpotlight(true)}>{t('Spotlight me')}</Button>
          <IconButton
            icon="24.close.small"
            tooltip={false}
            label={t('Dismiss request to spotlight from {name}', { name: person?.name ?? '' })}
            onClick={() => presence.dismissPresentRequest()}
          />
        </>
      )
  }
}

function ResetZoomButton() {
  const t = useT()
  const [, presence] = usePresence()
  // The result is unused: the call makes the button render again when the camera moves, as
  // differsFromFollowedZoom is read during rendering.
  useCamera(useEditor().store)
  return presence.differsFromFollowedZoom() ? (
    <Button variant="ghost" onClick={() => presence.showFollowedView()}>
      {t('Reset zoom')}
    </Button>
  ) : null
}
