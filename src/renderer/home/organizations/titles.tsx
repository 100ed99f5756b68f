/** The titles of a team's page and a folder's page. */
import { type ReactNode, useRef, useState } from 'react'
import type { OrgTeam } from '../../../shared/cloud/orgs/records.ts'
import type { OrgProject } from '../../../shared/store/index.ts'
import {
  Breadcrumb,
  FolderGlyph,
  Icon,
  InlineEdit,
  MenuButton,
  type MenuEntry,
  useT,
} from '../../design/index.ts'
import { saveChange, useOrg } from './context.ts'
import { TeamIcon } from './TeamIcon.tsx'
import { useOrgData } from './use-org-data.ts'

const MAX_NAME_LENGTH = 100

interface EditableTitleProps {
  value: string
  /** Missing if the user may not rename the team or folder. */
  onRename?: (name: string) => void
}

/** A name that a double click turns into a text field. The new name is saved only if the user presses Enter. */
function EditableTitle({ value, onRename }: EditableTitleProps) {
  const t = useT()
  // This can stay true after the right to rename is lost, so the field is shown only while
  // onRename exists, too.
  const [editing, setEditing] = useState(false)
  // Holds the committed text until the field reports why it was left. It is a ref because changing
  // it needs no new render.
  const typed = useRef<string | null>(null)
  return (
    <InlineEdit
      className="org-title-name"
      label={t('Rename')}
      value={value}
      maxLength={MAX_NAME_LENGTH}
      editing={editing && onRename !== undefined}
      editOnDoubleClick={onRename !== undefined}
      onEditingChange={setEditing}
      onCommit={(text) => {
        typed.current = text
      }}
      onExit={(reason) => {
        // A commit alone saves nothing. The text must have been committed before this exit, and
        // the reason must be Enter.
        if (reason === 'enter' && typed.current !== null) onRename?.(typed.current)
        // Forget the text after every exit, or a later Enter without a commit would save the old
        // one.
        typed.current = null
      }}
    />
  )
}

interface TeamTitleProps {
  team: OrgTeam
  canRename: boolean
  entries: readonly MenuEntry[]
  onSelect: (id: string) => void
}

export function TeamTitle({ team, canRename, entries, onSelect }: TeamTitleProps) {
  const t = useT()
  const { teams } = useOrg().browser.backend.org
  // Sends only the name, so the update doesn't carry the team's other fields. Nothing waits for
  // the result here.
  const rename = (name: string) => void saveChange(() => teams.update(team.id, { name }))
  return (
    <div className="home-title org-team-title">
      <TeamIcon name={team.name} iconUrl={team.icon} size={24} />
      <h1 title={team.description || undefined}>
        <EditableTitle value={team.name} onRename={canRename ? rename : undefined} />
      </h1>
      <MenuButton label={t('Team menu')} entries={entries} onSelect={onSelect} className="org-more">
        <Icon name="24.more" />
      </MenuButton>
    </div>
  )
}

/**
 * Limits the requests for one path, which run one after another, and ends the loop if folders
 * should contain each other in a circle.
 */
const MAX_LEVELS = 12

/** Shows the path from the team to the folder. */
export function FolderTitle({
  project,
  team,
  canRename,
}: {
  project: OrgProject
  /**
   * If this is null, the path starts with the topmost loaded folder.
   */
  team: OrgTeam | null
  canRename: boolean
}) {
  const { browser } = useOrg()
  const { projects } = browser.backend.org
  // The key contains the parent's id, so moving the folder loads a new path. Until a first path
  // has arrived, or if loading it fails, the list is empty and only the team and the folder itself
  // are shown.
  const { data: above = [] } = useOrgData(
    browser.backend,
    `above:${project.id}:${project.parentId}`,
    async () => {
      const path: OrgProject[] = []
      // Climbs from the nearest parent to the top, because each parent's own parent is known only
      // once it has been loaded. For a folder in B, which is in A, the path grows from [B] to [A,
      // B]. Beyond the limit, the topmost folders are missing.
      for (let at = project.parentId; at !== null && path.length < MAX_LEVELS; ) {
        const parent: OrgProject = await projects.get(at)
        path.unshift(parent)
        at = parent.parentId
      }
      return path
    },
    ({ type }) => type !== 'projects.changed',
  )
  const rename = (name: string) => void saveChange(() => projects.update(project.id, { name }))
  const own: ReactNode = <EditableTitle value={project.name} onRename={canRename ? rename : undefined} />
  const icon = <FolderGlyph />
  // The team's item has the fixed id "team", by which onNavigate tells it from the others, whose
  // ids are those of folders.
  return (
    <div role="heading" aria-level={1} className="home-title">
      <Breadcrumb
        items={[
          ...(team
            ? [{ id: 'team', label: team.name, icon: <TeamIcon name={team.name} iconUrl={team.icon} /> }]
            : []),
          ...[...above, project].map(({ id, name }) => ({ id, label: name, icon })),
        ]}
        current={own}
        onNavigate={(id) =>
          browser.goToLocation(
            id === 'team' ? { kind: 'team', teamId: project.teamId } : { kind: 'project', projectId: id },
          )
        }
      />
    </div>
  )
}
