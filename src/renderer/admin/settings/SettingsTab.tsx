/*
 * Shows the settings of an organization in sections and opens the dialogs that change them.
 * Settings, sign-in data, governance data and workspaces load separately; the tab waits only for
 * the settings, and the rows fall back to defaults for the rest. Switches and selects mostly save
 * at once, while other rows open a dialog. One state value holds the open dialog together with the
 * settings as they were at that moment, so that simple dialogs can save just what the admin
 * changed. Rows that depend on governance are disabled, and say why, while it is off or
 * unavailable.
 */
import { type ReactNode, useState } from 'react'
import {
  DATA_REGION_LABEL,
  FILE_EXPORTING_LABEL,
  IDLE_DEFAULT_HOURS,
  REQUIRES_GOVERNANCE_PLUS,
} from '../../../shared/cloud/governance.ts'
import {
  ASKED_SEATS,
  type OrgSettings,
  SEATS,
  type SettingsPatch,
} from '../../../shared/cloud/orgs/records.ts'
import { findChangedFields } from '../../../shared/form-changes.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import { Select, Switch } from '../../design/index.ts'
import { useAdmin, useAdminData, useGovernance } from '../admin-state.ts'
import {
  AUTH_METHOD_SHORT,
  formatCount,
  formatHours,
  SEAT_APPROVAL_LABEL,
  SETTING_LABEL,
  seatLabel,
  toOptions,
} from '../labels.ts'
import { SeatApprovalSettingsDialog } from '../overview/requests.tsx'
import { DataRegionDialog, KeyManagementDialog } from './data-storage.tsx'
import { DomainsDialog } from './domains.tsx'
import { FileExportSettingsDialog } from './exporting.tsx'
import { approvalSummary, CreditLimitDialog, ExtensionApprovalDialog } from './extensions.tsx'
import { TurnOffGovernancePlusDialog } from './governance-plus-off.tsx'
import { GuestExpiryDialog, GuestTwoFactorDialog } from './guests.tsx'
import { IpAllowlistDialog, NetworkRangesDialog } from './networks.tsx'
import { PlanTokens } from './PlanTokens.tsx'
import { isEnabled, PoliciesDialog } from './policies.tsx'
import { SettingsRow } from './SettingsRow.tsx'
import { SamlDialog } from './saml.tsx'
import { ScimDialog } from './scim.tsx'
import { hasLinkRules, PublicSharingDialog } from './sharing.tsx'
import { AuthenticationMethodDialog, IdleTimeoutDialog } from './sign-in.tsx'

/**
 * Identifies the dialog to open, which is not always a single stored setting: 'plusOff' confirms
 * turning governance off. 'plugin' and 'widget' share one dialog and are passed to it as its
 * `kind`, so these two strings must match what that dialog accepts.
 */
type Setting =
  | 'auth'
  | 'saml'
  | 'scim'
  | 'domains'
  | 'timeout'
  | 'seats'
  | 'guest2fa'
  | 'guestExpiry'
  | 'allowlist'
  | 'networks'
  | 'sharing'
  | 'exporting'
  | 'region'
  | 'keys'
  | 'policies'
  | 'plugin'
  | 'widget'
  | 'credits'
  | 'plusOff'

/**
 * 'defaultSeat' is added by hand because its option texts come from seatLabel and not from
 * SETTING_LABEL.
 */
type ChoiceKey = keyof typeof SETTING_LABEL | 'defaultSeat'
/**
 * Settings that a switch can save directly, as a boolean and without a dialog. Two-factor
 * authentication for guests is absent because turning it on goes through a dialog first.
 */
type SwitchKey = 'cursorChat' | 'audio' | 'discovery' | 'aiEnabled' | 'domainCapture'

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="admin-section">
    <header>
      <h3>{title}</h3>
    </header>
    {children}
  </section>
)

export function SettingsTab() {
  const { store, orgId, run } = useAdmin()
  // Both can be undefined. The loaders below therefore use optional calls, which yield undefined
  // data instead of throwing when a service is absent.
  const { identity, governance } = store
  // Dialog and snapshot share one state value, so at most one dialog is open and the snapshot
  // always belongs to it.
  const [shown, setShown] = useState<{ dialog: Setting; settings: OrgSettings }>()
  // `available` says whether governance can be used here at all, `on` whether it is turned on.
  // Rows need both to be true before they can be edited.
  const { overview, on, available } = useGovernance()
  const { data: settings } = useAdminData(() => store.admin.settings(orgId), [orgId])
  const { data: signIn } = useAdminData(async () => identity?.overview(orgId), [orgId])
  const { data: region } = useAdminData(async () => identity?.dataRegion(orgId), [orgId])
  // `on` is among the dependencies so that turning governance on loads the providers and turning
  // it off clears them. While it is off, the login row describes the single `signIn.idp` instead.
  const { data: idps } = useAdminData(async () => (on ? governance?.idps(orgId) : undefined), [orgId, on])
  // Starts as an empty list, so until the workspaces arrive both override counts are 0 and their
  // lines are left out.
  const { data: workspaces = [] } = useAdminData(() => store.admin.workspaces(orgId), [orgId])
  // Read only by the dialog that requires two-factor authentication for guests, which is told how
  // many of these guests have none yet. Before the list has loaded, that number is 0.
  const { data: people } = useAdminData(() => store.admin.people(orgId, { role: 'guest' }), [orgId])
  const { data: keys } = useAdminData(async () => (on ? governance?.ekm(orgId) : undefined), [orgId, on])
  // All hooks have to stay above this return, since React needs them in the same order on each
  // render. Below it `settings` is known to be set, whereas the other loaded values may still be
  // undefined and need their fallbacks.
  if (!settings) return null

  const open = shown?.dialog
  // Captures the settings of the current render. Later reloads change `settings` but not this
  // snapshot.
  const setOpen = (dialog: Setting) => setShown({ dialog, settings })
  const close = () => setShown(undefined)
  // Sends the patch as it is, without comparing it. That suits switches and selects, whose patch
  // holds just the one field that the admin touched. The result of `run` is returned so that a
  // dialog's onSave can pass it on.
  const save = (patch: SettingsPatch, done = t('Settings saved')) =>
    run(() => store.admin.updateSettings(orgId, patch), done)
  /**
   * The settings as they were when the dialog opened. Only values that the admin has changed since then are saved.
   * Other admins may have changed the remaining ones in the meantime.
   */
  const opened = shown?.settings ?? settings
  // Saves what a dialog submits, reduced to the fields that differ from the snapshot. If guest
  // access was 30 days at opening and 60 is submitted, { guestExpiryDays: 60 } is saved. If 30 is
  // submitted again, nothing is left to save: the store is not called and the result is false.
  const saveChanged = (patch: SettingsPatch) => {
    // The comparison must use `opened`, not `settings`. Suppose a dialog opened at 30 days,
    // another admin has since saved 90 and the tab has reloaded. An untouched 30 would differ from
    // the live 90 and overwrite it; against the snapshot it counts as unchanged.
    const changed = findChangedFields<SettingsPatch>(opened, patch)
    return Object.keys(changed).length > 0 && save(changed)
  }
  // Replaces a row's value by the reason why it can't be edited. Unavailability is checked first,
  // so it wins over the hint to turn governance on. Callers that have already checked `off` pass
  // an empty string, because one of the two reasons is then certain to be returned.
  const governed = (value: string) => {
    if (!available) return t('Unavailable')
    return on ? value : t(REQUIRES_GOVERNANCE_PLUS)
  }
  const off = !available || !on
  // Disables the rows that need the identity service: identity providers, SCIM, domains, domain
  // capture and data region.
  const noIdentity = identity === undefined
  // Builds a row whose select saves as soon as another value is picked; picking the current one
  // again does nothing. The default options are looked up in SETTING_LABEL, which has no entry for
  // 'defaultSeat', so a caller with that key must pass its own options or the select stays empty.
  // The cast is needed because TypeScript widens a computed key to a plain string index.
  const choice = (
    key: ChoiceKey,
    label: string,
    description?: string,
    disabled = false,
    options = key === 'defaultSeat' ? [] : toOptions<string>(SETTING_LABEL[key]),
  ) => (
    <SettingsRow
      label={label}
      description={description}
      disabled={disabled}
      control={
        <Select
          label={label}
          variant="outlined"
          width={200}
          disabled={disabled}
          value={settings[key] as string}
          options={options}
          onChange={(value) => value !== settings[key] && void save({ [key]: value } as SettingsPatch)}
        />
      }
    />
  )
  // Builds a row whose switch saves at once. Only 'discovery' shows a text beside it, because it
  // is the one switch here that depends on governance, and then only while `off` holds. The switch
  // displays the stored setting and keeps no state of its own.
  const toggle = (key: SwitchKey, label: string, description: string, disabled = false) => (
    <SettingsRow
      label={label}
      description={description}
      disabled={disabled}
      value={key === 'discovery' && off ? governed('') : undefined}
      control={
        <Switch
          label={label}
          disabled={disabled}
          checked={settings[key]}
          onChange={(value) => void save({ [key]: value })}
        />
      }
    />
  )
  // Domains that are still unverified are left out: with two domains of which one is verified, the
  // row says 1. Missing sign-in data also counts as 0.
  const verified = signIn?.domains.filter((domain) => domain.verified).length ?? 0
  // Counts the workspaces that have an export rule of their own; those without one follow the
  // organization and are not counted.
  const exportOverrides = workspaces.filter(({ sharing }) => sharing?.fileExporting).length
  const linkOverrides = workspaces.filter(hasLinkRules).length
  // Returns a list, not a string, so that callers can spread it behind the main value. A count of
  // 0 gives [] and adds no line, while 2 gives one line, "2 workspaces differ".
  const custom = (count: number) =>
    count > 0 ? [tp(count, '{n} workspace differs', '{n} workspaces differ')] : []
  // Ranges in another state than 'enforced' are not counted. Until the governance overview has
  // loaded, this and the policy count are 0.
  const enforced = overview?.networkRanges.filter(({ state }) => state === 'enforced').length ?? 0
  const policies = overview?.policies.filter(isEnabled).length ?? 0
  // Meaningful only if an identity provider exists, because without one it would read "Not
  // tested". The row therefore checks `signIn?.idp` first and otherwise shows "Not set up".
  const tested = signIn?.idp?.testedAt ? t('Tested') : t('Not tested')
  const providers = idps?.length ?? 0

  // Two switches are asymmetric on purpose of their dialogs: requiring two-factor for guests opens
  // a dialog while dropping it saves directly, and governance turns on directly but opens a dialog
  // to turn off. Their `checked` comes from loaded data, so closing the dialog without confirming
  // leaves them as they were. The dialogs that take `overview` mount only once it is loaded.
  // Dialogs that edit settings receive `opened`, the snapshot, but the one that turns governance
  // off receives the live `settings`.
  return (
    <div className="admin-scroll">
      <div className="admin-settings">
        <Section title={t('Login')}>
          <SettingsRow
            label={t('Authentication')}
            description={t('How members log in.')}
            value={t(AUTH_METHOD_SHORT[settings.authMethod])}
            onChange={() => setOpen('auth')}
          />
          <SettingsRow
            label={on ? t('Identity providers') : t('SAML SSO')}
            description={t('Members log in with the account that your company already gives them.')}
            value={
              on
                ? tp(providers, '{n} identity provider', '{n} identity providers')
                : signIn?.idp
                  ? tested
                  : t('Not set up')
            }
            disabled={noIdentity}
            onChange={() => setOpen('saml')}
          />
          <SettingsRow
            label={t('SCIM provisioning')}
            description={t('Your identity provider adds, updates and removes members.')}
            value={signIn?.scim?.token ? t('On') : t('Off')}
            disabled={noIdentity}
            onChange={() => setOpen('scim')}
          />
          <SettingsRow
            label={t('Domains')}
            value={tp(verified, '{n} verified domain', '{n} verified domains')}
            disabled={noIdentity}
            onChange={() => setOpen('domains')}
          />
          {toggle(
            'domainCapture',
            t('Domain capture'),
            t('Accounts on your verified domains join the organization as members.'),
            noIdentity,
          )}
          <SettingsRow
            label={t('Session timeout')}
            description={t('How long members can be inactive before they are logged out.')}
            value={formatHours(settings.idleSessionTimeoutHours ?? IDLE_DEFAULT_HOURS)}
            onChange={() => setOpen('timeout')}
          />
        </Section>
        <Section title={t('People')}>
          {choice(
            'defaultSeat',
            t('Default seat'),
            t('For people who are added without one.'),
            false,
            SEATS.map((value) => ({ value, label: seatLabel(value) })),
          )}
          <SettingsRow
            label={t('Seat approval')}
            value={ASKED_SEATS.map(
              (seat) => `${seatLabel(seat)}: ${t(SEAT_APPROVAL_LABEL[settings.seatApproval[seat]])}`,
            )}
            onChange={() => setOpen('seats')}
          />
          {choice('teamCreation', t('Who can create teams'))}
          {choice('guestMembership', t('Guests'))}
          <SettingsRow
            label={t('Two-factor authentication for guests')}
            value={governed(settings.twoFactorForGuests ? t('Required') : t('Not required'))}
            disabled={off}
            control={
              <Switch
                label={t('Two-factor authentication for guests')}
                disabled={off}
                checked={settings.twoFactorForGuests}
                onChange={(next) => (next ? setOpen('guest2fa') : void save({ twoFactorForGuests: false }))}
              />
            }
          />
          <SettingsRow
            label={t('Default duration for guest access')}
            value={governed(
              settings.guestExpiryDays === null
                ? t('No expiration')
                : tp(settings.guestExpiryDays, '{n} day', '{n} days'),
            )}
            disabled={off}
            onChange={() => setOpen('guestExpiry')}
          />
        </Section>
        <Section title={t('Sharing')}>
          <SettingsRow
            label={t('Public sharing')}
            description={t('Links through which people outside open files.')}
            value={[settings.publicLinks ? t('On') : t('Off'), ...custom(linkOverrides)]}
            onChange={() => setOpen('sharing')}
          />
          {choice('passwordMode', t('Link passwords'))}
          {choice(
            'externalContent',
            t('Content outside the organization'),
            t('Restricting it needs domain capture.'),
            !settings.domainCapture,
          )}
          <SettingsRow
            label={t('File exporting')}
            value={
              off
                ? governed('')
                : [t(FILE_EXPORTING_LABEL[settings.fileExporting]), ...custom(exportOverrides)]
            }
            disabled={off}
            onChange={() => setOpen('exporting')}
          />
        </Section>
        <Section title={t('Governance')}>
          <SettingsRow
            label="Zezarizeri+"
            description={t('Stricter rules for networks, guests, exports, policies and keys.')}
            disabled={!available}
            control={
              <Switch
                label="Zezarizeri+"
                disabled={!available}
                checked={on}
                onChange={(next) =>
                  next
                    ? void run(async () => governance?.setGovernancePlus(orgId, true), t('Zezarizeri+ is on'))
                    : setOpen('plusOff')
                }
              />
            }
          />
          <SettingsRow
            label={t('IP allowlist')}
            description={t('Members reach content from these addresses only.')}
            value={governed(overview?.ipAllowlist.enabled ? t('On') : t('Off'))}
            disabled={off}
            onChange={() => setOpen('allowlist')}
          />
          <SettingsRow
            label={t('Network access')}
            description={t('From your networks, people log in to accounts of your organization only.')}
            value={governed(tp(enforced, '{n} enforced range', '{n} enforced ranges'))}
            disabled={off}
            onChange={() => setOpen('networks')}
          />
          <SettingsRow
            label={t('Internal policies')}
            description={t('Texts that people agree to before they open content.')}
            value={governed(tp(policies, '{n} enabled policy', '{n} enabled policies'))}
            disabled={off}
            onChange={() => setOpen('policies')}
          />
          <SettingsRow
            label={t('Key management')}
            value={governed(keys?.enabled ? t('On') : t('Off'))}
            disabled={off}
            onChange={() => setOpen('keys')}
          />
          <SettingsRow
            label={t('Data region')}
            value={region && t(DATA_REGION_LABEL[region.region])}
            disabled={noIdentity}
            onChange={() => setOpen('region')}
          />
        </Section>
        <Section title={t('Features')}>
          <SettingsRow
            label={t('Plugins')}
            value={approvalSummary(settings, 'plugin')}
            onChange={() => setOpen('plugin')}
          />
          <SettingsRow
            label={t('Widgets')}
            value={approvalSummary(settings, 'widget')}
            onChange={() => setOpen('widget')}
          />
          {toggle('aiEnabled', t('AI features'), t('For every member of the organization.'))}
          <SettingsRow
            label={t('AI credit limit')}
            value={
              settings.aiCreditLimit === null
                ? t('No limit')
                : t('{n} credits a month', { n: formatCount(settings.aiCreditLimit) })
            }
            disabled={!settings.aiEnabled}
            onChange={() => setOpen('credits')}
          />
          {toggle(
            'discovery',
            t('AI discovery'),
            t('Keeps what members ask AI features, for legal requests.'),
            off,
          )}
          {toggle('cursorChat', t('Cursor chat'), t('Short messages beside the cursor, in all files.'))}
          {toggle('audio', t('Audio'), t('Voice conversations in files.'))}
        </Section>
        <PlanTokens />
      </div>
      {open === 'auth' && (
        <AuthenticationMethodDialog
          value={opened.authMethod}
          idp={signIn?.idp ?? null}
          google={signIn?.google ?? true}
          onSave={(authMethod) => saveChanged({ authMethod })}
          onClose={close}
        />
      )}
      {open === 'saml' && <SamlDialog several={on} onClose={close} />}
      {open === 'scim' && <ScimDialog onClose={close} />}
      {open === 'domains' && <DomainsDialog onClose={close} />}
      {open === 'timeout' && (
        <IdleTimeoutDialog
          value={opened.idleSessionTimeoutHours}
          governancePlus={on}
          onSave={(idleSessionTimeoutHours) => saveChanged({ idleSessionTimeoutHours })}
          onClose={close}
        />
      )}
      {open === 'seats' && <SeatApprovalSettingsDialog onClose={close} />}
      {open === 'guest2fa' && (
        <GuestTwoFactorDialog
          blocked={people?.items.filter(({ twoFactor }) => !twoFactor).length ?? 0}
          onSave={() => save({ twoFactorForGuests: true })}
          onClose={close}
        />
      )}
      {open === 'guestExpiry' && (
        <GuestExpiryDialog
          value={opened.guestExpiryDays}
          onSave={(guestExpiryDays) => saveChanged({ guestExpiryDays })}
          onClose={close}
        />
      )}
      {open === 'allowlist' && overview && <IpAllowlistDialog overview={overview} onClose={close} />}
      {open === 'networks' && overview && <NetworkRangesDialog overview={overview} onClose={close} />}
      {open === 'policies' && <PoliciesDialog onClose={close} />}
      {open === 'keys' && <KeyManagementDialog onClose={close} />}
      {open === 'region' && <DataRegionDialog onClose={close} />}
      {open === 'sharing' && (
        <PublicSharingDialog settings={opened} workspaces={workspaces} onClose={close} />
      )}
      {open === 'exporting' && (
        <FileExportSettingsDialog settings={opened} workspaces={workspaces} onClose={close} />
      )}
      {(open === 'plugin' || open === 'widget') && (
        <ExtensionApprovalDialog kind={open} settings={opened} onSave={saveChanged} onClose={close} />
      )}
      {open === 'credits' && (
        <CreditLimitDialog
          value={opened.aiCreditLimit}
          onSave={(aiCreditLimit) => saveChanged({ aiCreditLimit })}
          onClose={close}
        />
      )}
      {open === 'plusOff' && overview && (
        <TurnOffGovernancePlusDialog
          overview={overview}
          settings={settings}
          onConfirm={() =>
            run(async () => governance?.setGovernancePlus(orgId, false), t('Zezarizeri+ is off'))
          }
          onClose={close}
        />
      )}
    </div>
  )
}
