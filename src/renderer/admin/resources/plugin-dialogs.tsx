/*
 * Provides the dialogs with which an admin approves a plugin or widget directly or answers a
 * member's request. In both, the admin's choice of scope passes through toApprovalScope, which
 * puts a workspace admin's own workspace in place of whatever was chosen. The scope picker is
 * therefore offered only to organisation admins, and only if there are workspaces to pick. A
 * request that was already answered opens as plain information without any actions.
 */
import { useState } from 'react'
import type { ExtensionKind, PluginRequest } from '../../../shared/cloud/orgs/library-plugin-records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { formatDate } from '../../../shared/i18n/times.ts'
import { Checkbox, RadioGroup, TextArea, TextInput } from '../../design/index.ts'
import { useAdmin, useStorePart } from '../admin-state.ts'
import { BusyButton, CopyRow, Field, FormDialog, InfoDialog } from '../dialogs.tsx'
import { nameOf } from '../labels.ts'
import { EVERYONE, isPluginId, type ScopeChoice, toApprovalScope } from './plugin-approvals.ts'
import type { OrganisationNames } from './use-names.ts'

interface ScopePickerProps {
  names: OrganisationNames
  value: ScopeChoice
  onChange: (value: ScopeChoice) => void
}

/**
 * Has no state of its own: value comes from the dialog, and each change is handed back as a whole
 * new ScopeChoice.
 */
function ScopePicker({ names, value, onChange }: ScopePickerProps) {
  const { org, ids } = value
  // Adds or removes one id without changing the given array. With ['a', 'b'], toggling a gives
  // ['b'] and toggling c gives ['a', 'b', 'c']. The radio buttons keep ids too, so the ticks
  // return if the admin switches to everyone and back.
  const toggle = (id: string) =>
    onChange({ org, ids: ids.includes(id) ? ids.filter((one) => one !== id) : [...ids, id] })
  return (
    <Field title={t('Approve for')}>
      <RadioGroup
        label={t('Approve for')}
        value={org ? 'org' : 'some'}
        options={[
          { value: 'org', label: t('Everyone at {org}', { org: names.orgName }) },
          { value: 'some', label: t('Specific workspaces') },
        ]}
        onChange={(choice) => onChange({ org: choice === 'org', ids })}
      />
      {!org && (
        <div className="admin-nested">
          {names.workspaces.map(({ id, name }) => (
            <Checkbox key={id} label={name} checked={ids.includes(id)} onChange={() => toggle(id)} />
          ))}
        </div>
      )}
    </Field>
  )
}

interface AddPluginDialogProps {
  kind: ExtensionKind
  workspaceId?: string
  names: OrganisationNames
  onClose: () => void
}

export function AddPluginDialog({ kind, workspaceId, names, onClose }: AddPluginDialogProps) {
  const { orgId, run } = useAdmin()
  const plugins = useStorePart('plugins')
  const [typedId, setId] = useState('')
  const [typedName, setName] = useState('')
  // Starts with everyone, which also holds if the organisation has no workspaces and the picker is
  // hidden.
  const [choice, setChoice] = useState(EVERYONE)
  const plugin = kind === 'plugin'
  // The fields keep what was typed, while the checks and the approval use the trimmed text. A
  // pasted id with spaces around it therefore passes isPluginId, which allows no spaces.
  const pluginId = typedId.trim()
  const name = typedName.trim()
  const place = workspaceId ? names.wsName(workspaceId) : names.orgName
  // False only if an organisation admin chose specific workspaces but ticked none. An approval
  // would then apply nowhere, so the Add button stays disabled.
  const placed = Boolean(workspaceId) || choice.org || choice.ids.length > 0
  // With a workspaceId the scope is that workspace alone, and choice is ignored.
  const approval = { pluginId, kind, name, scope: toApprovalScope(choice, workspaceId) }
  const idLabel = plugin ? t('Plugin ID') : t('Widget ID')
  return (
    <FormDialog
      title={plugin ? t('Add plugin') : t('Add widget')}
      confirm={t('Add')}
      ok={isPluginId(pluginId) && name !== '' && placed}
      onConfirm={() => run(() => plugins.approve(orgId, approval), t('Approved {name}', { name }))}
      onClose={onClose}
    >
      <p className="admin-note">
        {plugin
          ? t(
              'Paste the plugin\'s ID — the "id" in its manifest.json. Members of {place} can use it once it\'s added.',
              { place },
            )
          : t(
              'Paste the widget\'s ID — the "id" in its manifest.json. Members of {place} can use it once it\'s added.',
              { place },
            )}
      </p>
      <Field title={idLabel}>
        <TextInput
          label={idLabel}
          placeholder="1234567890123456789"
          variant="outlined"
          value={typedId}
          onChange={setId}
          autoFocus
        />
      </Field>
      <Field title={t('Name')}>
        <TextInput
          label={t('Name')}
          placeholder={plugin ? t('Plugin name') : t('Widget name')}
          variant="outlined"
          value={typedName}
          onChange={setName}
        />
      </Field>
      {!workspaceId && names.workspaces.length > 0 && (
        <ScopePicker names={names} value={choice} onChange={setChoice} />
      )}
    </FormDialog>
  )
}

interface ReviewDialogProps {
  request: PluginRequest
  names: OrganisationNames
  onClose: () => void
}

/** Lists the network access and permissions that a plugin needs, so that an admin can decide whether to approve it. */
function RequestedAccess({ request }: { request: PluginRequest }) {
  const { manifest } = request
  // A request without a manifest says so, instead of showing "None" for access that isn't known.
  if (!manifest) return <CopyRow label={t('Manifest')} value={t('Not given')} copy={false} />
  // A missing list and an empty one are treated alike and show as "Any address", since nothing
  // limits the plugin.
  const domains = manifest.networkAccess?.allowedDomains ?? []
  // Only a list with 'none' as its single entry means no network access. If other entries are
  // present, the list is shown as it is.
  const closed = domains.length === 1 && domains[0] === 'none'
  return (
    <>
      <CopyRow
        label={t('Network access')}
        copy={false}
        value={
          closed ? (
            t('None')
          ) : (
            <>
              {domains.join(', ') || t('Any address')}
              {manifest.networkAccess?.reasoning && (
                <small className="admin-quiet">{manifest.networkAccess.reasoning}</small>
              )}
            </>
          )
        }
      />
      <CopyRow label={t('Permissions')} value={manifest.permissions?.join(', ') || t('None')} copy={false} />
    </>
  )
}

export function ReviewDialog({ request, names, onClose }: ReviewDialogProps) {
  const { orgId, run, workspace } = useAdmin()
  const plugins = useStorePart('plugins')
  // Undefined if the request names no workspace, or one that isn't in the list of names. The
  // choice then starts with everyone; otherwise the workspace that asked is ticked in advance.
  const asked = names.workspaces.find(({ id }) => id === request.workspaceId)?.id
  const [choice, setChoice] = useState<ScopeChoice>(asked ? { org: false, ids: [asked] } : EVERYONE)
  const [reason, setReason] = useState('')
  const { name } = request
  // Shared by both forms of the dialog, so an answered request shows the same details as an open
  // one.
  const facts = (
    <div>
      <CopyRow
        label={t('Requested by')}
        value={`${nameOf(request.requestedBy)}, ${formatDate(request.createdAt)}`}
        copy={false}
      />
      {request.reason && <CopyRow label={t('Message')} value={request.reason} copy={false} />}
      <CopyRow label={t('Plugin ID')} value={request.pluginId} />
      <RequestedAccess request={request} />
    </div>
  )
  // Comes after the hooks, which must run for answered requests too. The code below can rely on
  // the request being pending.
  if (request.state !== 'pending')
    return (
      <InfoDialog title={name} onClose={onClose}>
        {facts}
        <CopyRow
          label={request.state === 'approved' ? t('Approved') : t('Declined')}
          value={`${request.answeredAt ? formatDate(request.answeredAt) : ''} ${request.declineReason}`}
          copy={false}
        />
      </InfoDialog>
    )
  const scope = toApprovalScope(choice, workspace?.id)
  const approve = () => {
    // For the organisation this is false, and spreading false adds nothing, so the answer is just
    // { approve: true }. For workspace w1 it becomes { approve: true, workspaceIds: ['w1'] }.
    const ids = scope.type === 'workspace' && { workspaceIds: scope.ids }
    const answer = { approve: true, ...ids }
    return run(() => plugins.answer(orgId, request.id, answer), t('Approved {name}', { name }))
  }
  const decline = async () => {
    // A blank reason is left out of the answer altogether, because spreading an empty string adds
    // no properties.
    const answer = { approve: false, ...(reason.trim() && { reason: reason.trim() }) }
    const done = await run(() => plugins.answer(orgId, request.id, answer), t('Declined {name}', { name }))
    // Decline has its own button outside the form's onConfirm, so it closes the dialog itself.
    // Without a result the dialog stays open and keeps the typed reason.
    if (done) onClose()
  }
  return (
    <FormDialog
      title={name}
      confirm={t('Approve')}
      ok={scope.type === 'org' || scope.ids.length > 0}
      onConfirm={approve}
      onClose={onClose}
      more={<BusyButton onClick={decline}>{t('Decline')}</BusyButton>}
    >
      {facts}
      {!workspace && names.workspaces.length > 0 && (
        <ScopePicker names={names} value={choice} onChange={setChoice} />
      )}
      <Field title={t('Reason, if you decline')}>
        <TextArea label={t('Reason, if you decline')} minRows={2} value={reason} onChange={setReason} />
      </Field>
    </FormDialog>
  )
}
