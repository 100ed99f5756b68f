/** Generates the test organisation's libraries, fonts, plugins and access tokens. */

import { defaultLibrarySetting } from '../../../shared/cloud/orgs/libraries.ts'
import type {
  ExtensionKind,
  ExtensionManifest,
  Library,
  LibraryCollection,
  LibrarySetting,
  PluginApproval,
  PluginRequest,
  PrivatePlugin,
} from '../../../shared/cloud/orgs/library-plugin-records.ts'
import { DAY } from '../../../shared/cloud/orgs/org-context.ts'
import type { OrgPerson, PlanTokenInfo } from '../../../shared/cloud/orgs/records.ts'
import type { SharedFontFace } from '../../../shared/fonts/face.ts'

/**
 * Builds the mode ids from `at` and the position of the mode: "Light" and "Dark" of `COLORS`
 * become 1:10 and 1:11. `at` has to differ between collections, or their modes would share ids.
 */
const collection = (
  collectionKey: string,
  name: string,
  at: number,
  ...modes: string[]
): LibraryCollection => ({
  collectionKey,
  name,
  modes: modes.map((mode, index) => ({ id: `${at}:${10 + index}`, name: mode })),
})

const COLORS = collection('c-colors', 'Colors', 1, 'Light', 'Dark')
const SPACING = collection('c-space', 'Spacing', 2, 'Default')
/**
 * Has the same name as `WEB_THEME` but another key and other modes, so code that tells collections
 * apart by name would mix the two up.
 */
const THEME = collection('c-mtheme', 'Theme', 3, 'Light', 'Dark')
const WEB_THEME = collection('c-wtheme', 'Theme', 4, 'Light', 'Dark', 'High contrast')

/**
 * The three counts are components, styles and variables, in the order in which `seedLibraries`
 * unpacks them. The compiler can't notice if they are swapped, because all three are numbers.
 */
type Row = [
  key: string,
  name: string,
  teamId: string,
  scope: Library['scope'],
  counts: [number, number, number],
  collections: LibraryCollection[],
  inserts: number,
  publishedDaysAgo: number,
]
/**
 * The team ids are those of `seedTeams`, and the libraries use the shared collections above by
 * reference.
 */
const LIBRARIES: readonly Row[] = [
  ['lib_core01', 'Core Design System', 't1', 'org', [214, 38, 162], [COLORS, SPACING], 1240, 2],
  ['lib_icons1', 'Icons', 't1', 'org', [612, 0, 0], [], 860, 9],
  ['lib_mobile', 'Mobile Components', 't2', 'team', [88, 12, 40], [THEME], 310, 5],
  ['lib_brand1', 'Marketing Brand', 't4', 'org', [46, 24, 18], [], 95, 21],
  ['lib_webui1', 'Web Platform UI', 't3', 'team', [132, 20, 76], [WEB_THEME], 420, 1],
  ['lib_dataviz', 'Data Viz', 't6', 'org', [54, 16, 30], [], 140, 14],
  ['lib_resrch', 'Research Templates', 't7', 'team', [22, 4, 0], [], 12, 40],
]

/**
 * Returns the published libraries together with the settings that the organisation, a workspace or
 * a team has made for them. Marketing Brand and Research Templates get no settings row, so they
 * cover the case of a library nobody has configured.
 */
export function seedLibraries(now: number, org: { id: string; name: string }) {
  // The version is derived from the weekly inserts to get varied but stable numbers from 4 to 10.
  // With 1240 inserts the remainder is 1, which gives version 5.
  const libraries = LIBRARIES.map(
    ([key, name, teamId, scope, [components, styles, variables], collections, inserts, age]): Library => ({
      key,
      name,
      teamId,
      scope,
      collections,
      status: 'published',
      latestVersion: 4 + (inserts % 7),
      lastPublishedAt: now - age * DAY,
      counts: { components, styles, variables },
      insertsLastWeek: inserts,
    }),
  )
  const librarySettings: Record<string, LibrarySetting> = {}
  // Stores one row per library and scope under a key such as "lib_core01|workspace|ws-design". A
  // second call with the same library and scope replaces the row.
  const set = (
    library: string,
    scope: LibrarySetting['scope'],
    scopeName: string,
    change: Partial<LibrarySetting>,
  ) => {
    // `change` is spread last and only one level deep, so a `defaults` object in it replaces the
    // default one completely.
    const row = { ...defaultLibrarySetting(scope, scopeName), updatedAt: now - 30 * DAY, ...change }
    librarySettings[`${library}|${scope.type}|${scope.id}`] = row
  }
  // Callers spread this before they switch on single editors, because `set` doesn't merge nested
  // objects and the others would otherwise be missing.
  const none = { design: null, vidudo: null, slides: null, buzz: null }
  const whole = { type: 'org', id: org.id } as const
  const design = { type: 'workspace', id: 'ws-design' } as const
  set('lib_core01', whole, org.name, { approved: true, defaults: { ...none, design: true, vidudo: true } })
  // 1:10 is the "Light" mode of `COLORS`, so it must follow if that collection's number or the
  // order of its modes changes. This row leaves `approved` at its default, unlike the row for the
  // whole organisation.
  set('lib_core01', design, 'Product Design', {
    defaultModes: [{ collectionKey: 'c-colors', modeId: '1:10' }],
  })
  set('lib_icons1', whole, org.name, { approved: true })
  set('lib_mobile', design, 'Product Design', { approved: true, defaults: { ...none, design: true } })
  set('lib_dataviz', { type: 'workspace', id: 'ws-eng' }, 'Engineering', { approved: true })
  set('lib_webui1', { type: 'team', id: 't3' }, 'Web Platform', { defaults: { ...none, design: true } })
  return { libraries, librarySettings }
}

/**
 * `uploader` only supplies the name; the id is fixed to u1. Without an uploader, or with one whose
 * name is null, the name is empty.
 */
export function seedFontFaces(now: number, orgId: string, uploader: OrgPerson | undefined): SharedFontFace[] {
  const rows = [
    ['f01', 'Studio Sans', 'Regular', 400, false, null, 60],
    ['f02', 'Studio Sans', 'Medium', 500, false, null, 60],
    ['f03', 'Studio Sans', 'Bold', 700, false, null, 60],
    ['f04', 'Studio Serif', 'Regular', 400, false, null, 120],
    ['f05', 'Studio Serif', 'Italic', 400, true, null, 120],
    ['f06', 'Campaign Display', 'Black', 900, false, 't4', 20],
  ] as const
  return rows.map(([id, family, style, weight, italic, teamId, age]) => {
    // Removes the spaces within the family and the style but keeps the hyphen between them:
    // "Studio Sans" and "Regular" give "StudioSans-Regular".
    const postscriptName = `${family}-${style}`.replaceAll(' ', '')
    // No font file is read here. The hash is the id filled up with zeros to 40 characters, so it
    // is unique as long as the ids are, and the size is made from the weight: 88,000 for weight
    // 400.
    return {
      id,
      family,
      style,
      postscriptName,
      weight,
      italic,
      stretch: 5,
      variable: false,
      sha1: id.padEnd(40, '0'),
      format: 'otf',
      size: 84_000 + 10 * weight,
      fileName: `${postscriptName}.otf`,
      orgId,
      teamId,
      uploadedAt: now - age * DAY,
      uploadedBy: { id: 'u1', name: uploader?.name ?? '' },
    }
  })
}

/**
 * These plugins are constants because approvals and requests refer to the same ones. The ids are
 * strings, since numbers this long would lose digits in JavaScript.
 */
const CONTRAST = { id: '1127390045512087344', name: 'Contrast Check' }
const ICONS = { id: '735098390272716381', name: 'Icon Shelf' }
const TOKENS = { id: '888356646278934516', name: 'Token Bridge' }

/**
 * `more` is spread last, so it can replace the editor type as well as add fields.
 */
const manifest = (
  { id, name }: { id: string; name: string },
  networkAccess: ExtensionManifest['networkAccess'],
  more: Partial<ExtensionManifest> = {},
): ExtensionManifest => ({ id, name, editorType: ['vuzir'], networkAccess, ...more })

export function seedPlugins(now: number, orgId: string, people: readonly OrgPerson[]) {
  // An unknown person still gives a reference with the id, but with an empty address and no name.
  const refOf = (id: string) => {
    const person = people.find((one) => one.id === id)
    return { id, email: person?.email ?? '', name: person?.name ?? null }
  }
  // Without a workspace the approval covers the whole organisation. To set `kind` alone, a caller
  // passes `undefined` for the workspace.
  const approval = (
    { id: pluginId, name }: { id: string; name: string },
    age: number,
    workspace?: string,
    kind: ExtensionKind = 'plugin',
  ): PluginApproval => ({
    orgId,
    pluginId,
    kind,
    name,
    addedBy: 'u1',
    addedAt: now - age * DAY,
    scope: workspace ? { type: 'workspace', id: workspace } : { type: 'org' },
  })
  // An approval has a single scope, so a plugin that two workspaces allow, such as Token Bridge,
  // needs two entries.
  const approvals = [
    approval({ id: '738454987945972471', name: 'Photo Library' }, 120),
    approval(ICONS, 90),
    approval({ id: '731627216655469013', name: 'Content Filler' }, 40, 'ws-design'),
    approval(TOKENS, 30, 'ws-eng'),
    approval(TOKENS, 30, 'ws-design'),
    approval({ id: '1011684203156213456', name: 'Dot Voting' }, 15, undefined, 'widget'),
  ]
  // Creates a pending request by default. `more` turns it into an answered one or adds the
  // manifest and the workspace.
  const request = (
    id: string,
    plugin: { id: string; name: string },
    by: string,
    age: number,
    reason: string,
    more: Partial<PluginRequest> = {},
  ): PluginRequest => ({
    id,
    orgId,
    pluginId: plugin.id,
    kind: 'plugin',
    name: plugin.name,
    manifest: null,
    reason,
    requestedBy: refOf(by),
    workspaceId: null,
    state: 'pending',
    declineReason: '',
    createdAt: now - age * DAY,
    answeredAt: null,
    ...more,
  })
  const rename = { id: '742992088208238171', name: 'Style Renamer' }
  // Contrast Check appears twice: it was declined 18 days ago and requested again by someone else
  // yesterday. Icon Shelf was approved 90 days ago, which matches the age of its entry in
  // `approvals`.
  const pluginRequests = [
    request('pr1', CONTRAST, 'u7', 1, 'We need contrast checks before handoff.', {
      manifest: manifest(
        CONTRAST,
        {
          allowedDomains: ['https://api.contrast-check.test'],
          reasoning: 'Checks contrast and keeps the audit history on our servers.',
        },
        { editorType: ['vuzir', 'dev'], permissions: ['currentuser'] },
      ),
    }),
    request('pr2', rename, 'u12', 3, 'Renaming 200 text styles by hand takes a day.', {
      manifest: manifest(rename, { allowedDomains: ['none'] }),
      workspaceId: 'ws-design',
    }),
    request('pr3', CONTRAST, 'u18', 20, 'Accessibility review.', {
      state: 'declined',
      declineReason: 'Waiting for the security review.',
      answeredAt: now - 18 * DAY,
    }),
    request('pr4', ICONS, 'u9', 95, '', { state: 'approved', answeredAt: now - 90 * DAY }),
  ]
  // The last parameter holds the ages in days of the first and the latest version. They are equal
  // for a plugin that is still at version 1. `id` is the plugin's own id and differs from the one
  // inside the manifest.
  const own = (
    id: string,
    name: string,
    description: string,
    manifested: ExtensionManifest,
    version: number,
    by: string,
    [created, updated]: [number, number],
  ): PrivatePlugin => ({
    id,
    orgId,
    kind: 'plugin',
    name,
    description,
    manifest: manifested,
    version,
    canManage: true,
    publishedBy: { id: by, name: refOf(by).name },
    createdAt: now - created * DAY,
    updatedAt: now - updated * DAY,
  })
  const sync = { id: 'studio-tokens-sync', name: 'Studio Tokens Sync' }
  const privatePlugins = [
    own(
      '1427781234567890123',
      sync.name,
      'Pushes the design tokens to the Studio repo.',
      manifest(sync, {
        allowedDomains: ['https://api.github.com'],
        reasoning: 'Opens pull requests on the tokens repository.',
      }),
      4,
      'u13',
      [60, 2],
    ),
    own(
      '1427781234567890456',
      'Copy Checker',
      "Flags text that isn't in the copy deck.",
      manifest({ id: 'copy-checker', name: 'Copy Checker' }, undefined, { capabilities: ['textreview'] }),
      1,
      'u4',
      [10, 10],
    ),
  ]
  // The token was created 40 days ago and expires in 325, so it is valid for 365 days in total.
  const planTokens: PlanTokenInfo[] = [
    {
      id: 't_seed1',
      description: 'Activity export',
      scopes: ['org:activity_log_read'],
      kind: 'plan',
      orgId,
      createdAt: now - 40 * DAY,
      expiresAt: now + 325 * DAY,
      lastUsedAt: now - DAY,
    },
  ]
  return { approvals, pluginRequests, privatePlugins, planTokens }
}
