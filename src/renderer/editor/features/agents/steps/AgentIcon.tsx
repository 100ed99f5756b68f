import { AgentLogo, hasAgentLogo, Icon } from '../../../../design/index.ts'

interface AgentIconProps {
  providerId?: string | undefined
  manager?: boolean | undefined
  className?: string
}

/** The icon before an agent's name: its logo, or a general icon if it has none. */
export function AgentIcon({ providerId, manager = false, className }: AgentIconProps) {
  if (manager) return <Icon name="16.sparkle" className={className} />
  if (providerId && hasAgentLogo(providerId)) return <AgentLogo id={providerId} className={className} />
  return <Icon name="24.agents" size={16} className={className} />
}
