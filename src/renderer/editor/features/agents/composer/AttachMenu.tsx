/*
 * Turns skills, connectors and fixed commands into one nested menu and reports the chosen entry as
 * a plain id string. Nothing is changed here: the composer splits the id at its first colon and
 * then inserts a skill name, toggles a connector, adds files or opens a settings page. An id built
 * here therefore has to match a case there. Ticks on connectors come from the agents state, so
 * they change once the toggle has reached that state.
 */
import type { SkillRecord } from '../../../../../shared/ai/skills.ts'
import { Icon, MenuButton, type MenuEntry, useT } from '../../../../design/index.ts'
import { useConnectors } from '../../../../settings/agents/connectors/connectors.ts'
import { useAgents, useAgentsState } from '../agents-context.ts'

interface AttachMenuProps {
  chatId: string | null
  skills: readonly SkillRecord[]
  /**
   * Called with the chosen entry: "files", "skill:" and a name, "connector:" and an id, or the name of a settings page.
   */
  onPick: (id: string) => void
}

/** The menu that adds files, skills and connectors to a message. */
export function AttachMenu({ chatId, skills, onPick }: AttachMenuProps) {
  const t = useT()
  const { api } = useAgents()
  // Before a chat exists, the ticks come from the draft's connectors. An id that matches no chat
  // gives undefined, which leaves all connectors unticked.
  const on = useAgentsState(({ chats, draftConnectors }) =>
    chatId ? chats.find(({ id }) => id === chatId)?.connectors : draftConnectors,
  )
  const connectors = useConnectors().list

  // Connectors that are disabled in the settings are left out, even if the chat has them on.
  // Without `api`, the whole submenu is missing, including its settings entries.
  const entries: MenuEntry[] = [
    { id: 'files', label: t('Add files and photos'), icon: '24.attach' },
    '-',
    {
      id: 'skills',
      label: t('Skills'),
      icon: '24.book',
      items: [
        ...skills.map(({ name, description }) => ({
          id: `skill:${name}`,
          label: `/${name}`,
          hint: shortenHint(description),
        })),
        '-',
        { id: 'add-skill', label: t('Add skill') },
        { id: 'manage-skills', label: t('Manage skills') },
      ],
    },
    ...(api
      ? [
          {
            id: 'connectors',
            label: t('Connectors'),
            icon: '24.link' as const,
            items: [
              ...connectors
                .filter(({ enabled }) => enabled)
                .map(({ id, name }) => ({
                  id: `connector:${id}`,
                  label: name,
                  checked: on?.includes(id) ?? false,
                })),
              '-' as const,
              { id: 'add-connector', label: t('Add connector') },
              { id: 'manage-connectors', label: t('Manage connectors') },
            ],
          },
        ]
      : []),
  ]
  return (
    <MenuButton
      className="agent-plus"
      label={t('Add files, skills and connectors')}
      tooltip
      placement="top"
      entries={entries}
      onSelect={onPick}
    >
      <Icon name="24.plus" />
    </MenuButton>
  )
}

/**
 * The limit includes the ellipsis: 40 characters stay as they are, while 41 become the first 39
 * and "…". A space before the cut is trimmed.
 */
const HINT_CHARS = 40
const shortenHint = (text: string) =>
  text.length > HINT_CHARS ? `${text.slice(0, HINT_CHARS - 1).trimEnd()}…` : text
