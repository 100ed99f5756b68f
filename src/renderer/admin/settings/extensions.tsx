/** Dialogs that limit which plugins and widgets members can run, and how many AI credits they can use. */
import { useState } from 'react'
import { AI_CREDITS_MAX } from '../../../shared/cloud/governance.ts'
import type { ExtensionKind } from '../../../shared/cloud/orgs/library-plugin-records.ts'
import type { OrgSettings, SettingsPatch } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { Checkbox, RadioGroup, TextInput } from '../../design/index.ts'
import { type ActionResult, FormDialog } from '../dialogs.tsx'
import { formatCount, parseLocaleNumber } from '../labels.ts'

/**
 * Maps each kind of extension to its setting names, so one dialog and one summary serve both. `as
 * const` keeps the names as literal types, which lets TypeScript check them as keys of
 * `OrgSettings`.
 */
const KEYS = {
  plugin: { approval: 'pluginApproval', requests: 'pluginRequests', title: 'Plugin approval' },
  widget: { approval: 'widgetApproval', requests: 'widgetRequests', title: 'Widget approval' },
} as const

/**
 * Returns one line when everything is allowed, otherwise two: the approval rule and whether
 * members can send requests.
 */
export function approvalSummary(settings: OrgSettings, kind: ExtensionKind): string[] {
  const { approval, requests } = KEYS[kind]
  const plugin = kind === 'plugin'
  // The setting for requests is left out here, because it has no effect while nothing needs
  // approval. It may still be stored as true.
  if (settings[approval] === 'all') return [plugin ? t('All plugins') : t('All widgets')]
  const asked = settings[requests]
  if (plugin)
    return [
      t('Only admin-approved plugins'),
      asked ? t('Members can request plugins') : t("Members can't request plugins"),
    ]
  return [
    t('Only admin-approved widgets'),
    asked ? t('Members can request widgets') : t("Members can't request widgets"),
  ]
}

/**
 * `settings` only gives the starting values. Edits stay in the dialog until `onSave` receives them
 * as a patch.
 */
interface ApprovalDialogProps {
  kind: ExtensionKind
  settings: OrgSettings
  onSave: (patch: SettingsPatch) => ActionResult
  onClose: () => void
}

/**
 * Saves both settings together, even if only one was changed. For widgets the patch looks like `{
 * widgetApproval: 'approved', widgetRequests: true }`.
 */
export function ExtensionApprovalDialog({ kind, settings, onSave, onClose }: ApprovalDialogProps) {
  const keys = KEYS[kind]
  const [approval, setApproval] = useState(settings[keys.approval])
  // Keeps its value while the checkbox is disabled by `all`, and is saved like that. Switching
  // back to `approved` therefore brings the earlier choice back.
  const [requests, setRequests] = useState(settings[keys.requests])
  const plugin = kind === 'plugin'
  const title = t(keys.title)
  return (
    <FormDialog
      title={title}
      confirm={t('Save')}
      onConfirm={() => onSave({ [keys.approval]: approval, [keys.requests]: requests })}
      onClose={onClose}
    >
      <RadioGroup
        label={title}
        value={approval}
        options={[
          { value: 'all', label: plugin ? t('Allow all plugins') : t('Allow all widgets') },
          {
            value: 'approved',
            label: plugin ? t('Only admin-approved plugins.') : t('Only admin-approved widgets.'),
          },
        ]}
        onChange={setApproval}
      />
      <Checkbox
        label={plugin ? t('Allow members to request plugins') : t('Allow members to request widgets')}
        checked={requests}
        disabled={approval === 'all'}
        onChange={setRequests}
      />
      <p className="admin-note">
        {plugin
          ? t(
              'All organization admins get notified when someone sends a request. Approved plugins are listed in Resources › Plugins.',
            )
          : t(
              'All organization admins get notified when someone sends a request. Approved widgets are listed in Resources › Widgets.',
            )}
      </p>
      <p className="admin-note">
        {plugin
          ? t("Private plugins published by members of the organization don't need approval.")
          : t("Private widgets published by members of the organization don't need approval.")}
      </p>
      <p className="admin-note">
        {plugin
          ? t('Neither do plugins in development, on the computer of whoever develops them.')
          : t('Neither do widgets in development, on the computer of whoever develops them.')}
      </p>
    </FormDialog>
  )
}

/**
 * Null means no limit, both in `value` and in what `onSave` receives. It isn't the same as 0,
 * which is a valid limit that leaves members no credits.
 */
interface CreditLimitDialogProps {
  value: number | null
  onSave: (limit: number | null) => ActionResult
  onClose: () => void
}

/**
 * Keeps the choice between limit and no limit apart from the typed number, so switching to "No
 * limit" and back doesn't lose the text.
 */
export function CreditLimitDialog({ value, onSave, onClose }: CreditLimitDialogProps) {
  // Compares with null instead of checking for truthiness, so a stored limit of 0 opens as a
  // limit.
  const [limited, setLimited] = useState(value !== null)
  // Without a stored limit, the field suggests 4250, which is saved only if the admin turns the
  // limit on. `parseLocaleNumber` must be able to read what `formatCount` writes here, or the
  // field would start out invalid.
  const [text, setText] = useState(formatCount(value ?? 4250))
  // Fractions are rounded before the check, and the rounded number is what gets saved: 99.6 is
  // stored as 100.
  const credits = Math.round(parseLocaleNumber(text))
  // NaN fails both comparisons, so text that doesn't parse as a number blocks saving. Without a
  // limit the text doesn't matter, and any leftover input is accepted because null is saved.
  const valid = !limited || (credits >= 0 && credits <= AI_CREDITS_MAX)
  return (
    <FormDialog
      title={t('AI credit limit')}
      confirm={t('Save')}
      ok={valid}
      onConfirm={() => onSave(limited ? credits : null)}
      onClose={onClose}
    >
      <RadioGroup
        label={t('AI credit limit')}
        value={limited ? 'limit' : 'none'}
        options={[
          { value: 'none', label: t('No limit') },
          { value: 'limit', label: t("Limit each member's credits a month") },
        ]}
        onChange={(choice) => setLimited(choice === 'limit')}
      />
      <TextInput
        label={t('Credits a month')}
        variant="outlined"
        disabled={!limited}
        value={text}
        invalid={!valid}
        onChange={setText}
      />
      <p className="admin-note">
        {t(
          "Members whose credits run out can't use AI features until their credits reset on the 1st of the month.",
        )}
      </p>
    </FormDialog>
  )
}
