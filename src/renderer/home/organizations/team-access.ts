/*
 * Maps a team's two stored fields, orgAccess and visibility, to a single choice and back. The two
 * directions agree for each of the four choices, but a hidden team whose orgAccess isn't "none"
 * loses that access when its choice is written back.
 */
import type { OrgTeam, Seat } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'

export type TeamAccess = 'org-editor' | 'org-viewer' | 'invited' | 'invited-hidden'

export function teamAccessPatch(choice: string): Pick<OrgTeam, 'orgAccess' | 'visibility'> {
  switch (choice) {
    case 'org-editor':
      return { orgAccess: 'editor', visibility: 'visible' }
    case 'org-viewer':
      return { orgAccess: 'viewer', visibility: 'visible' }
    case 'invited-hidden':
      return { orgAccess: 'none', visibility: 'hidden' }
    // Covers "invited" and also any unknown string, which therefore gives nobody access through
    // the organisation.
    default:
      return { orgAccess: 'none', visibility: 'visible' }
  }
}

export function teamAccessOf({
  orgAccess,
  visibility,
}: Pick<OrgTeam, 'orgAccess' | 'visibility'>): TeamAccess {
  // Visibility is checked first, so a hidden team with orgAccess "editor" still counts as
  // "invited-hidden".
  if (visibility === 'hidden') return 'invited-hidden'
  return orgAccess === 'none' ? 'invited' : `org-${orgAccess}`
}

export const teamAccessOptions = (orgName: string): { value: TeamAccess; label: string }[] => [
  { value: 'org-editor', label: t('Everyone at {org} can edit', { org: orgName }) },
  { value: 'org-viewer', label: t('Everyone at {org} can view', { org: orgName }) },
  { value: 'invited', label: t('Only invited people') },
  { value: 'invited-hidden', label: t('Only invited people, hidden from others') },
]

/** Whether a user with this kind of seat may create and edit design files. True until the seat is known. */
export const canEditDesigns = (seat: Seat | undefined): boolean => seat === undefined || seat === 'full'
