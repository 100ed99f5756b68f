/** Dialogs that change one or more people of an organisation, such as their seats or workspaces. */
import type { PeoplePatch } from '../../../shared/cloud/orgs/people.ts'
import type { OrgBillingGroup, OrgPerson, OrgWorkspace, Seat } from '../../../shared/cloud/orgs/records.ts'
import { SEATS } from '../../../shared/cloud/orgs/records.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import { useAdmin, useAdminData, useStorePart } from '../admin-state.ts'
import { ChoiceDialog, ConfirmDialog } from '../dialogs.tsx'
import { nameOf, seatLabelWithHint } from '../labels.ts'
import { placeOptions } from './AddPeopleDialog.tsx'
import { GuestExpirationDialog } from './GuestExpirationDialog.tsx'

/**
 * PeopleTab casts the ids of its menu entries to this type without a check, so these strings must
 * stay equal to the ids there.
 */
export type PeopleDialogKind = 'seat' | 'workspace' | 'billing' | 'group' | 'expiry' | 'remove'

interface PeopleDialogProps {
  kind: PeopleDialogKind
  people: readonly OrgPerson[]
  workspaces: readonly OrgWorkspace[]
  billing: readonly OrgBillingGroup[]
  onClose: () => void
}

/** Returns the value that all selected people have, or null if their values differ. */
const commonValue = <Value,>(values: readonly Value[]): Value | null =>
  values.every((value) => value === values[0]) ? (values[0] ?? null) : null

/**
 * Picks the dialog for the kind. The seat, workspace and billing dialogs differ only in their
 * choices and in the one field they patch; all three save through change, which updates everyone
 * in a single request.
 */
export function PeopleActionDialog({ kind, people, workspaces, billing, onClose }: PeopleDialogProps) {
  const { store, orgId, run } = useAdmin()
  const ids = people.map(({ id }) => id)
  const [first] = people
  // One person is called by name, several by their number, such as "3 people".
  const who = first && people.length === 1 ? nameOf(first) : tp(people.length, '{n} person', '{n} people')
  // The patch is spread after userIds and could replace them, which is why its type leaves that
  // field out. Only the fields given in the patch are sent along with the ids.
  const change = (patch: Omit<PeoplePatch, 'userIds'>, done: string) =>
    run(() => store.admin.updatePeople(orgId, { userIds: ids, ...patch }), done)
  // Each kind has a case and there is no default, so a new kind needs its own case here.
  switch (kind) {
    // For people whose seats are "full" and "view", commonValue gives null; if all have "view", it
    // gives "view".
    case 'seat':
      return (
        <ChoiceDialog<Seat>
          title={t('Change seat for {who}', { who })}
          label={t('Seat type')}
          choices={SEATS.map((value) => ({ value, label: seatLabelWithHint(value) }))}
          value={commonValue(people.map(({ seat }) => seat))}
          onSave={(seat) => change({ seat }, t('Seat changed'))}
          onClose={onClose}
        />
      )
    // The fallback for people without a workspace keeps them apart from the null that commonValue
    // returns for differing values. Without it, "nobody has a workspace" and "the workspaces
    // differ" would look the same.
    case 'workspace':
      return (
        <ChoiceDialog
          title={t('Change workspace for {who}', { who })}
          label={t('Workspace')}
          choices={placeOptions(workspaces)}
          value={commonValue(people.map(({ workspaceId }) => workspaceId ?? ''))}
          onSave={(id) => change({ workspaceId: id || null }, t('Workspace changed'))}
          onClose={onClose}
        />
      )
    // Works like the workspace case, including the fallback for people without a billing group.
    case 'billing':
      return (
        <ChoiceDialog
          title={t('Change billing group for {who}', { who })}
          label={t('Billing group')}
          choices={placeOptions(billing)}
          value={commonValue(people.map(({ billingGroupId }) => billingGroupId ?? ''))}
          onSave={(id) => change({ billingGroupId: id || null }, t('Billing group changed'))}
          onClose={onClose}
        />
      )
    // A component of its own, so its hooks load the groups only when this dialog is chosen.
    case 'group':
      return <AddToGroupDialog ids={ids} onClose={onClose} />
    // Roles aren't checked here. The menu in PeopleTab offers this kind only if all the people are
    // guests.
    case 'expiry':
      return <GuestExpirationDialog guests={people} onClose={onClose} />
    case 'remove':
      return (
        <ConfirmDialog
          title={t('Remove {who}?', { who })}
          body={t(
            'They lose access to the organization right away, and its files close on all of their computers. Work that hasn’t reached it yet stays with them as drafts of their own. Drafts that members leave behind wait in Unassigned drafts.',
          )}
          confirm={t('Remove')}
          destructive
          onConfirm={() => run(() => store.admin.removePeople(orgId, ids), t('Removed {who}', { who }))}
          onClose={onClose}
        />
      )
  }
}

/**
 * Lets the admin choose one group for all the given people. No group is preselected, and groups
 * that already contain some of them are offered too.
 */
function AddToGroupDialog({ ids, onClose }: { ids: readonly string[]; onClose: () => void }) {
  const { orgId, run } = useAdmin()
  const orgs = useStorePart('orgs')
  const { data: groups } = useAdminData(() => orgs.groups(orgId), [orgId])
  // Shows nothing until the groups have arrived. Hooks must stay above this return, because React
  // needs the same hooks on every render.
  if (!groups) return null
  return (
    <ChoiceDialog
      title={tp(ids.length, 'Add {n} person to a user group', 'Add {n} people to a user group')}
      label={t('User group')}
      choices={groups.map(({ id, name, memberCount }) => ({
        value: id,
        label: name,
        description: tp(memberCount, '{n} member', '{n} members'),
      }))}
      value={null}
      confirm={t('Add to group')}
      onSave={(id) => {
        // The dialog hands back only the id, so the name for the message is looked up in the list
        // from which the choices were built.
        const name = groups.find((group) => group.id === id)?.name ?? ''
        // Sends just the additions, not a full member list. The spread turns the readonly ids into
        // a new, mutable array.
        return run(() => orgs.setGroupMembers(id, { add: [...ids] }), t('Added to {name}', { name }))
      }}
      onClose={onClose}
    />
  )
}
