import type { IconName } from '../../../../design/index.ts'

export type SectionId = 'agents' | 'manager' | 'team' | 'skills' | 'connectors' | 'access' | 'usage'

/**
 * The sections of the agent settings in the order in which they are listed. Titles are in English and are translated
 * when shown.
 */
export const SECTIONS: Readonly<Record<SectionId, { title: string; icon: IconName }>> = {
  agents: { title: 'Agents', icon: '24.agents' },
  manager: { title: 'Manager', icon: '24.sparkle' },
  team: { title: 'Team', icon: '24.people' },
  skills: { title: 'Skills', icon: '24.book' },
  connectors: { title: 'Connectors', icon: '24.link' },
  access: { title: 'Access', icon: '24.globe' },
  usage: { title: 'Usage', icon: '24.chart' },
}
