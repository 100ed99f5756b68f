/** Operations on an organisation's settings, which check every change and log it. */
import { intlLocale, t } from '../../i18n/index.ts'
import {
  GUEST_EXPIRY_MAX_DAYS,
  isValidIdleTimeout,
  isValidLinkHours,
  REQUIRES_GOVERNANCE_PLUS,
} from '../governance.ts'
import { captureDomainAccounts } from './domain-capture.ts'
import { isEqualAsJson, logEvent, type OrgContext, orgEntity, refuse } from './org-context.ts'
import type { OrgSettings, SettingsPatch } from './records.ts'
import { LINK_HOURS_REFUSED } from './workspaces.ts'

export const NEW_SETTINGS: OrgSettings = {
  authMethod: 'any',
  idleSessionTimeoutHours: null,
  domainCapture: false,
  externalContent: 'allowed',
  defaultSeat: 'full',
  seatApproval: { full: 'admin', dev: 'admin', collab: 'automatic' },
  teamCreation: 'members',
  guestMembership: 'approval',
  cursorChat: true,
  audio: true,
  passwordMode: 'free',
  openSessions: 'on',
  twoFactorForGuests: false,
  guestExpiryDays: null,
  fileExporting: 'all',
  discovery: false,
  pluginApproval: 'all',
  pluginRequests: true,
  widgetApproval: 'all',
  widgetRequests: true,
  aiEnabled: true,
  aiCreditLimit: null,
  publicLinks: true,
  passwordRequired: false,
  linkExpiryMaxHours: null,
}

type Key = keyof OrgSettings
const GOVERNED: readonly Key[] = ['twoFactorForGuests', 'guestExpiryDays', 'fileExporting', 'discovery']

const EVENTS: readonly [Key, string][] = [
  ['teamCreation', 'org_team_creation_controls'],
  ['guestMembership', 'org_guest_invite_setting_change'],
  ['defaultSeat', 'org_default_license_type_change'],
  ['cursorChat', 'cursor_chat_setting_change'],
  ['audio', 'audio_setting_change'],
  ['externalContent', 'external_collaboration_controls_setting_change'],
  ['passwordMode', 'autogen_password_controls_setting_change'],
  ['openSessions', 'open_sessions_setting_change'],
  ['twoFactorForGuests', 'mfa_required_setting_change'],
  ['guestExpiryDays', 'org_guest_expiration_setting_change'],
  ['fileExporting', 'file_export_controls_setting_change'],
  ['discovery', 'discovery_setting_change'],
]

/** Settings that are changed together in one dialog. Their changes are logged as one event. */
const TOGETHER: readonly [readonly Key[], (next: OrgSettings) => string][] = [
  [
    ['pluginApproval', 'pluginRequests'],
    (next) => `plugin_approvelist_${next.pluginApproval === 'approved' ? 'enable' : 'disable'}`,
  ],
  [
    ['widgetApproval', 'widgetRequests'],
    (next) => (next.widgetApproval === 'approved' ? 'widgets_enabled' : 'widgets_disable'),
  ],
  [['aiEnabled', 'aiCreditLimit'], () => 'org_ai_setting_change'],
  [['publicLinks', 'passwordRequired', 'linkExpiryMaxHours'], () => 'public_link_setting_change'],
]

function checkSettings({ org }: OrgContext, patch: SettingsPatch): void {
  const { settings, governance, identity } = org
  const next = { ...settings, ...patch }
  const changed = (key: Key) => key in patch && !isEqualAsJson(next[key], settings[key])
  if (!governance.governancePlus && GOVERNED.some(changed)) refuse('forbidden', REQUIRES_GOVERNANCE_PLUS)
  const days = patch.guestExpiryDays
  if (days != null && !(Number.isInteger(days) && days >= 1 && days <= GUEST_EXPIRY_MAX_DAYS))
    refuse(
      'invalid',
      t('Choose between 1 and {days} days', { days: GUEST_EXPIRY_MAX_DAYS.toLocaleString(intlLocale()) }),
    )
  if (next.authMethod === 'saml' && changed('authMethod')) {
    if (!identity.idp) refuse('invalid', 'Set up SAML SSO first')
    if (!identity.idp?.testedAt) refuse('invalid', 'Test SAML SSO first')
  }
  if (!isValidIdleTimeout(patch.idleSessionTimeoutHours ?? null, governance.governancePlus))
    refuse(
      'invalid',
      governance.governancePlus
        ? 'The session timeout must be between 15 minutes and 14 days, in steps of 15 minutes'
        : 'The idle session timeout must be between 12 hours and 14 days',
    )
  if (!isValidLinkHours(patch.linkExpiryMaxHours)) refuse('invalid', LINK_HOURS_REFUSED)
  if (next.domainCapture && changed('domainCapture')) {
    const unverified = { code: 'domain_unverified' }
    if (identity.domains.length === 0) refuse('conflict', 'Add a domain first', unverified)
    if (identity.domains.some(({ verified }) => !verified))
      refuse('conflict', 'Verify every domain first', unverified)
  }
  if (next.externalContent === 'restricted' && !next.domainCapture)
    refuse('conflict', 'Turn on domain capture before restricting external content')
}

function logAndApplyLoginChanges(orgContext: OrgContext, before: OrgSettings, next: OrgSettings): void {
  const tell = (type: string, setting: Key) =>
    logEvent(orgContext, type, orgEntity(orgContext), { setting, from: before[setting], to: next[setting] })
  if (before.authMethod !== next.authMethod) {
    const sides = [before.authMethod, next.authMethod]
    if (sides.includes('google')) tell('google_sso_auth_change', 'authMethod')
    if (sides.includes('saml') || !sides.includes('google')) tell('saml_sso_auth_change', 'authMethod')
  }
  if (before.idleSessionTimeoutHours !== next.idleSessionTimeoutHours)
    tell('idle_timeout_setting_change', 'idleSessionTimeoutHours')
  if (before.domainCapture === next.domainCapture) return
  tell('org_domain_capture_change', 'domainCapture')
  if (next.domainCapture) captureDomainAccounts(orgContext)
}

export const createSettingsOperations = (orgContext: OrgContext) => ({
  settings: (_org: string): OrgSettings => orgContext.org.settings,

  updateSettings(_org: string, patch: SettingsPatch): OrgSettings {
    checkSettings(orgContext, patch)
    const before = orgContext.org.settings
    const next: OrgSettings = {
      ...before,
      ...patch,
      seatApproval: { ...before.seatApproval, ...patch.seatApproval },
    }
    orgContext.org.settings = next
    const changed = (key: Key) => !isEqualAsJson(before[key], next[key])
    for (const [key, type] of EVENTS)
      if (changed(key))
        logEvent(orgContext, type, orgEntity(orgContext), { setting: key, from: before[key], to: next[key] })
    for (const [keys, typeOf] of TOGETHER) {
      const moved = keys.filter(changed)
      const [only] = moved
      if (!only) continue
      const pick = (settings: OrgSettings) => Object.fromEntries(moved.map((key) => [key, settings[key]]))
      const details =
        moved.length === 1
          ? { setting: only, from: before[only], to: next[only] }
          : { settings: moved, from: pick(before), to: pick(next) }
      logEvent(orgContext, typeOf(next), orgEntity(orgContext), details)
    }
    logAndApplyLoginChanges(orgContext, before, next)
    return next
  },
})
