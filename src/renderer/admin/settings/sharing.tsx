/** Dialogs that set the rules for public links to files. A workspace can override the organisation's rules. */
import { useState } from 'react'
import { isValidLinkHours } from '../../../shared/cloud/governance.ts'
import type { OrgSettings, OrgWorkspace, WorkspaceSharing } from '../../../shared/cloud/orgs/records.ts'
import { findChangedFields } from '../../../shared/form-changes.ts'
import { t } from '../../../shared/i18n/index.ts'
import { Button, Select, Switch } from '../../design/index.ts'
import { useAdmin } from '../admin-state.ts'
import { Field, FormDialog } from '../dialogs.tsx'
import { formatHours } from '../labels.ts'
import { changeSharingRules } from '../places/workspace.ts'
import { DurationField, toDuration, toHours, type Unit } from './duration.tsx'
import { SettingsRow } from './SettingsRow.tsx'

/**
 * The three rules that a workspace can override. OrgSettings fits this type, so the organisation's
 * dialog can pass its settings straight to the workspace dialog.
 */
type LinkRules = Pick<OrgSettings, 'publicLinks' | 'passwordRequired' | 'linkExpiryMaxHours'>
const UNITS: readonly Unit[] = ['hours', 'days']
/**
 * 7 × 24 hours. The duration field starts with it when no limit is set that it could show.
 */
const WEEK_HOURS = 168

/**
 * Lists just the rules that are overridden. For the expiry, undefined means that the organisation
 * decides, and null means that links needn't expire. Public links set to false and an expiry of
 * null give "Public links off · Links don't have to expire", while no overrides at all give
 * "Organization settings".
 */
export function describeSharing(sharing: WorkspaceSharing | null | undefined): string {
  const { publicLinks, passwordRequired, linkExpiryMaxHours: hours } = sharing ?? {}
  const parts = [
    publicLinks !== undefined && (publicLinks ? t('Public links on') : t('Public links off')),
    passwordRequired !== undefined &&
      (passwordRequired ? t('Passwords required') : t('Passwords not required')),
    hours !== undefined &&
      (hours === null
        ? t("Links don't have to expire")
        : t('Links expire within {time}', { time: formatHours(hours) })),
  ]
  return parts.filter(Boolean).join(' · ') || t('Organization settings')
}

/** Whether a workspace overrides the organisation's rules for public links. */
export const hasLinkRules = ({ sharing }: OrgWorkspace): boolean =>
  Object.keys(sharing ?? {}).some((key) => key !== 'fileExporting')

/**
 * Null means that the input is unusable: not a number, or outside the permitted range. In the
 * settings null means no expiry, so callers have to check for validity before they save the
 * result.
 */
const validExpiryHours = (duration: ReturnType<typeof toDuration>): number | null => {
  const hours = toHours(duration)
  return Number.isNaN(hours) || !isValidLinkHours(hours) ? null : hours
}
const ExpiryError = () => (
  <p role="alert" className="admin-error">
    {t('Choose between 1 hour and 31 days.')}
  </p>
)

interface PublicSharingDialogProps {
  /** The settings when the dialog was opened. */
  settings: OrgSettings
  workspaces: readonly OrgWorkspace[]
  onClose: () => void
}

/**
 * Edits the organisation's rules and leads to those of single workspaces. Its own fields stay in
 * state while another dialog takes its place, so unsaved switches survive the detour.
 */
export function PublicSharingDialog({ settings, workspaces, onClose }: PublicSharingDialogProps) {
  const { store, orgId, run } = useAdmin()
  const [publicLinks, setPublic] = useState(settings.publicLinks)
  const [passwordRequired, setPassword] = useState(settings.passwordRequired)
  const [expires, setExpires] = useState(settings.linkExpiryMaxHours !== null)
  // Kept apart from the `expires` switch, so turning the switch off and on again brings back the
  // duration that was entered.
  const [duration, setDuration] = useState(() => toDuration(settings.linkExpiryMaxHours ?? WEEK_HOURS, UNITS))
  const [adding, setAdding] = useState(false)
  const [custom, setCustom] = useState<string>()
  // Checked before `adding`, so a workspace that was just picked opens its rules even if `adding`
  // is still true at that moment.
  const workspace = workspaces.find(({ id }) => id === custom)
  if (workspace)
    return (
      <WorkspaceSharingDialog workspace={workspace} org={settings} onClose={() => setCustom(undefined)} />
    )
  // Workspaces without link rules, which are the ones that can be added. The others are already
  // listed in the dialog with their overrides.
  const plain = workspaces.filter((one) => !hasLinkRules(one))
  if (adding)
    return (
      <PickWorkspaceDialog
        workspaces={plain}
        onPick={({ id }) => setCustom(id)}
        onClose={() => setAdding(false)}
      />
    )
  // Null has two causes here, and `valid` tells them apart. With the switch off, null is the value
  // to save. With it on, null means a bad duration and blocks saving.
  const hours = expires ? validExpiryHours(duration) : null
  const valid = !expires || hours !== null
  // Holds only what differs from the settings at opening. If the limit was 168 hours and the
  // switch is turned off, the patch sets linkExpiryMaxHours to null and leaves out rules that
  // weren't touched.
  const patch = findChangedFields<LinkRules>(settings, {
    publicLinks,
    passwordRequired,
    linkExpiryMaxHours: hours,
  })
  // With an empty patch this gives false without calling `run`, so there is neither a request nor
  // a message.
  const save = () =>
    Object.keys(patch).length > 0 &&
    run(() => store.admin.updateSettings(orgId, patch), t('Public sharing saved'))
  return (
    <FormDialog title={t('Public sharing')} confirm={t('Save')} ok={valid} onConfirm={save} onClose={onClose}>
      <SettingsRow
        label={t('Public link sharing')}
        description={t('Files can be opened by anybody who has their link.')}
        control={<Switch label={t('Public link sharing')} checked={publicLinks} onChange={setPublic} />}
      />
      <SettingsRow
        label={t('Require passwords')}
        control={<Switch label={t('Require passwords')} checked={passwordRequired} onChange={setPassword} />}
      />
      <SettingsRow
        label={t('Require design file links to expire')}
        control={
          <Switch label={t('Require design file links to expire')} checked={expires} onChange={setExpires} />
        }
      />
      {expires && (
        <DurationField
          label={t('Maximum')}
          value={duration}
          units={UNITS}
          invalid={!valid}
          onChange={setDuration}
        />
      )}
      {!valid && <ExpiryError />}
      {workspaces.length > 0 && (
        <section className="admin-section">
          <header>
            <h3>{t('Custom settings for workspaces')}</h3>
            {plain.length > 0 && <Button onClick={() => setAdding(true)}>{t('Add workspace')}</Button>}
          </header>
          {workspaces.filter(hasLinkRules).map(({ id, name, sharing }) => (
            <SettingsRow
              key={id}
              label={name}
              description={describeSharing(sharing)}
              onChange={() => setCustom(id)}
            />
          ))}
        </section>
      )}
    </FormDialog>
  )
}

interface AddWorkspaceDialogProps {
  workspaces: readonly OrgWorkspace[]
  onPick: (workspace: OrgWorkspace) => void
  onClose: () => void
}

/**
 * Starts with the first workspace selected. If the selected id matches none, for example because
 * the list is empty, `ok` is false and nothing can be picked.
 */
function PickWorkspaceDialog({ workspaces, onPick, onClose }: AddWorkspaceDialogProps) {
  const [id, setId] = useState(workspaces[0]?.id ?? '')
  const workspace = workspaces.find((one) => one.id === id)
  return (
    <FormDialog
      title={t('Add workspace')}
      size="small"
      confirm={t('Next')}
      ok={workspace !== undefined}
      onConfirm={() => workspace && onPick(workspace)}
      onClose={onClose}
    >
      <Field title={t('Workspace')}>
        <Select
          label={t('Workspace')}
          variant="outlined"
          value={id}
          options={workspaces.map((one) => ({ value: one.id, label: one.name }))}
          onChange={setId}
        />
      </Field>
    </FormDialog>
  )
}

/**
 * A select needs a value for each choice, so the optional boolean of an override becomes three
 * strings: undefined is 'org', true is 'on' and false is 'off'.
 */
type OrgOnOff = 'org' | 'on' | 'off'
const toOrgOnOff = (value: boolean | undefined): OrgOnOff =>
  value === undefined ? 'org' : value ? 'on' : 'off'

interface WorkspaceSharingDialogProps {
  workspace: OrgWorkspace
  org: LinkRules
  onClose: () => void
}

/**
 * Edits the overrides of one workspace. Each rule can follow the organisation or have its own
 * value, and `org` only supplies the labels and the starting duration.
 */
export function WorkspaceSharingDialog({ workspace, org, onClose }: WorkspaceSharingDialogProps) {
  const admin = useAdmin()
  // State without a setter keeps the overrides as they were on opening. A reload therefore can't
  // move the base that the changes are compared with.
  const [own] = useState(workspace.sharing ?? {})
  const ownHours = own.linkExpiryMaxHours
  const [links, setLinks] = useState(toOrgOnOff(own.publicLinks))
  const [passwords, setPasswords] = useState(toOrgOnOff(own.passwordRequired))
  // Three kinds of stored value become three choices: undefined gives 'org', null gives 'off', and
  // a number such as 48 gives 'on'.
  const [expiry, setExpiry] = useState(toOrgOnOff(ownHours === undefined ? undefined : ownHours !== null))
  // Takes the first limit that exists. An own limit of 48 wins over the organisation's 72; without
  // an own one the field starts at 72, and at a week if neither is set.
  const [duration, setDuration] = useState(() =>
    toDuration(ownHours ?? org.linkExpiryMaxHours ?? WEEK_HOURS, UNITS),
  )
  const hours = validExpiryHours(duration)
  // The duration matters only for 'on'. In the other cases its field is hidden, so a bad value in
  // it mustn't block saving.
  const valid = expiry !== 'on' || hours !== null
  // Undefined hands a rule back to the organisation, which differs from false and from null. For
  // the expiry, 'org' gives undefined, 'off' gives null and 'on' gives the hours, which `valid`
  // has made sure aren't null before the dialog can be confirmed.
  const changed = findChangedFields<WorkspaceSharing>(own, {
    publicLinks: links === 'org' ? undefined : links === 'on',
    passwordRequired: passwords === 'org' ? undefined : passwords === 'on',
    linkExpiryMaxHours: expiry === 'org' ? undefined : expiry === 'on' ? hours : null,
  })
  const save = () =>
    admin.run(() => changeSharingRules(admin, workspace, changed), t('Custom settings saved'))
  // Builds one select. `above` is the organisation's current value and appears in the first
  // option, so the admin sees what following the organisation would mean.
  const choice = (
    label: string,
    value: OrgOnOff,
    onChange: (value: OrgOnOff) => void,
    above: boolean,
    [on, off]: [string, string],
  ) => (
    <Field title={label}>
      <Select
        label={label}
        variant="outlined"
        value={value}
        options={[
          { value: 'org', label: above ? t('Organization setting (On)') : t('Organization setting (Off)') },
          { value: 'on', label: on },
          { value: 'off', label: off },
        ]}
        onChange={onChange}
      />
    </Field>
  )
  const required: [string, string] = [t('Required'), t('Not required')]
  // The organisation stores a limit and not a switch, so any number of hours counts as On and null
  // as Off.
  const hasExpiry = org.linkExpiryMaxHours !== null
  return (
    <FormDialog
      title={t('Custom settings for {name}', { name: workspace.name })}
      confirm={t('Save')}
      ok={valid}
      onConfirm={save}
      onClose={onClose}
    >
      {choice(t('Public link sharing'), links, setLinks, org.publicLinks, [t('On'), t('Off')])}
      {choice(t('Require passwords'), passwords, setPasswords, org.passwordRequired, required)}
      {choice(t('Require design file links to expire'), expiry, setExpiry, hasExpiry, required)}
      {expiry === 'on' && (
        <DurationField
          label={t('Maximum')}
          value={duration}
          units={UNITS}
          invalid={!valid}
          onChange={setDuration}
        />
      )}
      {!valid && <ExpiryError />}
    </FormDialog>
  )
}
