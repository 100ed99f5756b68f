import { type ReactNode, useSyncExternalStore } from 'react'
import { Avatar, cx, Icon, MenuButton, tooltipProps, useT } from '../../../design/index.ts'
import { agentPresenceOf } from '../../agents/presence/host.ts'
import type { AgentPeer } from '../../agents/presence/presence.ts'
import { useCurrentPage, useEditor } from '../../controller/hooks.ts'
import { presenceOf } from '../../presence/service.ts'
import '../presence/presence.css'
import './agents.css'

/**
 * How many avatars of agents are shown. If there are more agents, the last avatar is replaced by a menu with the
 * remaining ones.
 */
const MAX_AVATARS = 3
const AVATAR_CLASSES = 'people-face agent-face'

function useAgentPresence() {
  const presence = agentPresenceOf(useEditor())
  return [useSyncExternalStore(presence.subscribe, presence.get), presence] as const
}

const neverSubscribe = () => () => {}
const getNull = () => null
/** Returns whether other users are in the file. Their avatars take most of the space, so fewer agents are shown. */
function useHasOtherUsers(): boolean {
  const presence = presenceOf(useEditor())
  const state = useSyncExternalStore(presence?.subscribe ?? neverSubscribe, presence?.get ?? getNull)
  return state !== null && state.shared && state.peers.length > 0
}

function AgentAvatar({ name, color, children }: Pick<AgentPeer, 'name' | 'color'> & { children: ReactNode }) {
  return (
    <>
      <Avatar name={name} size={24} />
      <span className="agent-badge" style={{ background: color }}>
        {children}
      </span>
    </>
  )
}

/** The avatars of the agents that are working in the file. Clicking one makes the view follow the agent's work. */
export function AgentAvatars() {
  const t = useT()
  const page = useCurrentPage(useEditor().store)
  const [{ agents, following }, presence] = useAgentPresence()
  const most = useHasOtherUsers() ? 1 : MAX_AVATARS
  const [first] = agents
  if (!first) return null
  const labelOf = ({ key, name }: AgentPeer) =>
    following === key ? t('Stop following {name}', { name }) : t('Follow {name}', { name })
  const toggle = (key: string) => (following === key ? presence.stopFollowing() : presence.follow(key))
  // the button with the number of remaining agents takes the space of one avatar
  const shown = agents.length > most ? agents.slice(0, most - 1) : agents
  const others = agents.slice(shown.length)
  return (
    <div className="agent-faces">
      {shown.map((agent) => (
        <button
          key={agent.key}
          type="button"
          className={cx(AVATAR_CLASSES, agent.page !== null && agent.page !== page && 'is-elsewhere')}
          style={{ borderColor: agent.color }}
          aria-label={labelOf(agent)}
          aria-pressed={following === agent.key}
          {...tooltipProps(labelOf(agent))}
          onClick={() => toggle(agent.key)}
        >
          <AgentAvatar {...agent}>
            <Icon name="16.sparkle" />
          </AgentAvatar>
        </button>
      ))}
      {others.length > 0 && (
        <MenuButton
          label={t('Agents in this file')}
          tooltip
          align="end"
          className={shown.length === 0 ? AVATAR_CLASSES : undefined}
          style={{ borderColor: first.color }}
          entries={others.map((agent) => ({ id: agent.key, label: labelOf(agent), avatar: agent }))}
          onSelect={toggle}
        >
          {shown.length === 0 ? (
            <AgentAvatar {...first}>{others.length}</AgentAvatar>
          ) : (
            <span className="agent-more">+{others.length}</span>
          )}
        </MenuButton>
      )}
    </div>
  )
}

/** Shows which agent the view is following, with a button to stop. */
export function FollowedAgentFrame() {
  const t = useT()
  const [{ agents, following }, presence] = useAgentPresence()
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
