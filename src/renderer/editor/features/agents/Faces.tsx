/*
 * Draws a face button for each of the first agents at work in the open file and a frame around the
 * view while one of them is followed. Both components read the same presence store through one
 * hook, so a press on a face, which starts or stops following there, also makes the frame appear
 * or vanish. The components keep no state of their own.
 */
import { useSyncExternalStore } from 'react'
import { Avatar, cx, Icon, tooltipProps, useT } from '../../../design/index.ts'
import { agentPresenceOf } from '../../agents/presence/host.ts'
import { useCurrentPage, useEditor } from '../../controller/hooks.ts'
import './agents.css'

/** The others fold into their number. */
const SHOWN = 3

/**
 * Hands out the snapshot for rendering together with the service itself, because following and
 * stopping are calls on the service. `subscribe` and `get` are passed as bare functions, so they
 * have to work without `this`.
 */
function useAgents() {
  const presence = agentPresenceOf(useEditor())
  return [useSyncExternalStore(presence.subscribe, presence.get), presence] as const
}

/** The agents at work in the file. A press on a face follows it. */
export function AgentFaces() {
  const t = useT()
  const page = useCurrentPage(useEditor().store)
  const [{ agents, following }, presence] = useAgents()
  if (agents.length === 0) return null
  // With five agents, three get faces and this holds the other two names: the row ends in "+2",
  // with the names in its tooltip.
  const others = agents.slice(SHOWN).map(({ name }) => name)
  return (
    <div className="agent-faces">
      {agents.slice(0, SHOWN).map(({ key, name, color, page: where }) => {
        const isFollowed = following === key
        const label = isFollowed ? t('Stop following {name}', { name }) : t('Follow {name}', { name })
        return (
          <button
            key={key}
            type="button"
            className={cx('agent-face', where !== null && where !== page && 'is-elsewhere')}
            style={{ borderColor: color }}
            aria-label={label}
            aria-pressed={isFollowed}
            {...tooltipProps(label)}
            onClick={() => (isFollowed ? presence.stopFollowing() : presence.follow(key))}
          >
            <Avatar name={name} size={24} />
            <span className="agent-badge" style={{ background: color }}>
              <Icon name="16.sparkle" />
            </span>
          </button>
        )
      })}
      {others.length > 0 && (
        <span className="agent-more" {...tooltipProps(others.join(', '))}>
          +{others.length}
        </span>
      )}
    </div>
  )
}

/** Says whose work the view goes along with. */
export function FollowedAgent() {
  const t = useT()
  const [{ agents, following }, presence] = useAgents()
  // Finds nothing if no agent is followed or the followed key isn't in the list, and then the
  // frame and the bar both disappear.
  const agent = agents.find(({ key }) => key === following)
  if (!agent) return null
  const { name, color } = agent
  return (
    <>
      <div className="agent-frame" style={{ borderColor: color }} />
      <div className="agent-bell" role="status" style={{ background: color }}>
        <span>{t('Following {name}', { name })}</span>
        <button type="button" onClick={() => presence.stopFollowing()}>
          {t('Stop')}
        </button>
      </div>
    </>
  )
}
