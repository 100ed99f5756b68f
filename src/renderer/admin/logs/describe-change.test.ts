/*
 * Checks the text that describeChange produces for many shapes of event details: changed settings,
 * roles and seats, access through links, and domains mapped to identity providers. All results are
 * compared as one list, so the position of a call must match the position of its expected text.
 */
import { expect, test } from 'vitest'
import type { ActivityEvent } from '../../../shared/cloud/orgs/records.ts'
import { describeChange } from './describe-change.ts'

/**
 * Builds an event with just the two fields that describeChange reads, hence the cast through
 * unknown. The default type has no labels of its own, so the details alone decide the text.
 */
const said = (details: Record<string, unknown>, type = 'x') =>
  describeChange({ action: { type, details } } as unknown as ActivityEvent)

test('describes a change with the labels that the settings use', () => {
  // The first case has 720 hours, which is 720 / 24 = 30 days. Cases that pass a type depend on
  // it: null means "Drafts" for a moved file, but "None" elsewhere. Nested objects give an empty
  // text.
  expect([
    said({ setting: 'linkExpiryMaxHours', from: null, to: 720 }),
    said({ setting: 'teamCreation', from: 'members', to: 'admins' }),
    said({ setting: 'cursorChat', from: true, to: false }),
    said({ from: 'member', to: 'guest' }),
    said({ role: 'member', seat: 'full' }),
    said({ from: 'Berlin', to: 'Hamburg' }, 'license_group_rename'),
    said({ email: 'ben@example.com', role: 'editor' }, 'team_member_add'),
    said({ to: 'hidden', org_access: 'viewer' }, 'team_sharing_audience_control_change'),
    said({ from: null, to: 'Website' }, 'fig_file_move'),
    said({ link_access: 'editor', org_link_access: 'none', proto_link_access: 'none' }),
    said({ link_access: 'none', org_link_access: 'viewer', proto_link_access: 'none' }),
    said({ link_access: 'none', org_link_access: 'none', proto_link_access: 'none' }),
    said({ from: { full: 'admin' }, to: { full: 'automatic' } }),
    said({ setting: 'pluginApproval', from: 'all', to: 'approved' }),
    said({ domain: 'example.com' }, 'org_domain_verify'),
    said({ tenant_id: '417', idp_name: 'Okta' }, 'idp_config_create'),
    said({ domain: 'example.com', from: null, to: '417', to_label: 'Okta' }, 'org_domain_idp_mapping_change'),
    said({ domain: 'example.com', from: '417', to: null }, 'org_domain_idp_mapping_change'),
  ]).toEqual([
    'None → 30 days',
    'Every member → Admins only',
    'On → Off',
    'Member → Guest',
    'Member · Full',
    'Berlin → Hamburg',
    'ben@example.com · can edit',
    'Hidden · Organization can view',
    'Drafts → Website',
    'Anyone with the link · can edit',
    'Organization can view',
    'Anyone with the link · Off',
    '',
    'All plugins → Only admin-approved plugins',
    'example.com',
    'Okta',
    'example.com · None → Okta',
    'example.com · Identity provider → None',
  ])
})
