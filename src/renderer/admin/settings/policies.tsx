/*
 * Lets an organisation's admins list its internal policies, read one, switch one on or off and
 * create new ones. The list dialog loads the policies through the governance part of the store and
 * gives way to the details of a clicked policy or to the creation form, so one dialog is rendered
 * at a time. Changes go through `run` together with the message for success. Whether a policy is
 * enabled is derived from its two timestamps, and the status badge, the toggle and its message
 * share that one rule.
 */
import { useState } from 'react'
import {
  POLICY_AUDIENCE_LABEL,
  POLICY_CADENCE_LABEL,
  POLICY_TEXT_MAX,
  POLICY_TITLE_MAX,
  type PolicyAudience,
  type PolicyCadence,
} from '../../../shared/cloud/governance.ts'
import type { OrgPolicy } from '../../../shared/cloud/orgs/identity-records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { formatDate } from '../../../shared/i18n/times.ts'
import { Badge, Button, Select, TextArea, TextInput } from '../../design/index.ts'
import { useAdmin, useAdminData, useStorePart } from '../admin-state.ts'
import { Field, FormDialog, InfoDialog } from '../dialogs.tsx'
import { formatCount, nameOf, toOptions } from '../labels.ts'
import { Table, type TableColumn } from '../Table.tsx'

/**
 * Both timestamps count. With enabledAt 5 and disabledAt null the policy is enabled; once
 * disabledAt is 9 it is disabled, although enabledAt still holds 5. With enabledAt null it is
 * disabled whatever disabledAt holds.
 */
export const isEnabled = ({ enabledAt, disabledAt }: OrgPolicy) => enabledAt !== null && disabledAt === null
const describePolicy = ({ audience, cadence }: OrgPolicy) =>
  `${t(POLICY_AUDIENCE_LABEL[audience])} · ${t(POLICY_CADENCE_LABEL[cadence])}`

/**
 * The hooks stand above the early returns because React needs the same hooks in the same order on
 * each render. A new hook has to go above the first return too.
 */
export function PoliciesDialog({ onClose }: { onClose: () => void }) {
  const { orgId, run } = useAdmin()
  const governance = useStorePart('governance')
  const [creating, setCreating] = useState(false)
  // Holds the id and not the policy itself, so the details are looked up in whichever list is
  // loaded at that moment.
  const [open, setOpen] = useState<string>()
  const { data: policies } = useAdminData(() => governance.policies(orgId), [orgId])
  // Undefined while the list is loading, when nothing is open, or when the open id isn't in the
  // list. The table is shown then, so a policy that disappears can't leave a broken details view.
  const policy = policies?.find(({ id }) => id === open)
  // The form takes the place of the list instead of lying on top of it. This component stays
  // mounted meanwhile, so resetting `creating` is enough to come back.
  if (creating) return <NewPolicyDialog onClose={() => setCreating(false)} />
  if (policy) {
    const date = formatDate(policy.createdAt)
    const created = policy.createdBy
      ? t('Created {date} by {name}', { date, name: nameOf(policy.createdBy) })
      : t('Created {date}', { date })
    return (
      <InfoDialog title={policy.title} onClose={() => setOpen(undefined)}>
        <p className="admin-note">{`${describePolicy(policy)} · ${created}`}</p>
        <p className="admin-policy">{policy.text}</p>
      </InfoDialog>
    )
  }
  const columns: TableColumn<OrgPolicy>[] = [
    {
      id: 'title',
      label: t('Policy'),
      width: 'minmax(200px, 2fr)',
      render: (row) => (
        <span className="admin-lines">
          <b>{row.title}</b>
          <small>{describePolicy(row)}</small>
        </span>
      ),
    },
    {
      id: 'agreed',
      label: t('Agreed'),
      width: 80,
      render: ({ acknowledgedCount }) => formatCount(acknowledgedCount),
    },
    {
      id: 'state',
      label: t('Status'),
      width: 100,
      render: (row) =>
        isEnabled(row) ? <Badge tone="success">{t('Enabled')}</Badge> : <Badge>{t('Disabled')}</Badge>,
    },
    {
      id: 'toggle',
      label: '',
      width: 110,
      align: 'end',
      render: (row) => {
        // The state at the time of rendering decides the label, the value sent and the message. An
        // enabled row offers Disable, sends false and reports that the policy was disabled. No
        // local copy is flipped, so the row follows the loaded data.
        const on = isEnabled(row)
        return (
          <Button
            onClick={() =>
              run(
                () => governance.setPolicyEnabled(orgId, row.id, !on),
                on ? t('Policy disabled') : t('Policy enabled'),
              )
            }
          >
            {on ? t('Disable') : t('Enable')}
          </Button>
        )
      },
    },
  ]
  // The list is undefined until it has loaded, so the table gets an empty array in the meantime.
  return (
    <InfoDialog
      title={t('Internal policies')}
      size="large"
      onClose={onClose}
      more={
        <Button icon="24.plus.small" onClick={() => setCreating(true)}>
          {t('New policy')}
        </Button>
      }
    >
      <p className="admin-note">
        {t(
          "The next time someone opens the organization's content, they see each enabled policy that applies to them and must agree to it.",
        )}
      </p>
      <Table
        label={t('Internal policies')}
        rows={policies ?? []}
        columns={columns}
        rowKey={({ id }) => id}
        onRowClick={({ id }) => setOpen(id)}
        empty={t('No policies yet')}
      />
    </InfoDialog>
  )
}

function NewPolicyDialog({ onClose }: { onClose: () => void }) {
  const { orgId, run } = useAdmin()
  const governance = useStorePart('governance')
  const [typed, setTitle] = useState('')
  const [text, setText] = useState('')
  const [audience, setAudience] = useState<PolicyAudience>('everyone')
  const [cadence, setCadence] = useState<PolicyCadence>('yearly')
  // The trimmed title is both checked and sent, while the input keeps showing what was typed. The
  // text is trimmed only for the check and is sent with its outer spaces and line breaks.
  const title = typed.trim()
  // A text of exactly POLICY_TEXT_MAX characters is still accepted. Unlike the title, the text
  // area has no maxLength, so an overlong paste stays visible with an error and blocks the confirm
  // button.
  const long = text.length > POLICY_TEXT_MAX
  return (
    <FormDialog
      title={t('New policy')}
      size="large"
      confirm={t('Create policy')}
      ok={title !== '' && text.trim() !== '' && !long}
      onConfirm={() =>
        run(() => governance.createPolicy(orgId, { title, text, audience, cadence }), t('Policy created'))
      }
      onClose={onClose}
    >
      <Field title={t('Title')}>
        <TextInput
          label={t('Title')}
          variant="outlined"
          maxLength={POLICY_TITLE_MAX}
          value={typed}
          onChange={setTitle}
          autoFocus
        />
      </Field>
      <Field title={t('Policy text')}>
        <TextArea label={t('Policy text')} minRows={6} maxRows={14} value={text} onChange={setText} />
      </Field>
      {long && (
        <p role="alert" className="admin-error">
          {t('The text can be at most {max} characters.', { max: formatCount(POLICY_TEXT_MAX) })}
        </p>
      )}
      <div className="admin-pair">
        <Field title={t('Audience')}>
          <Select
            label={t('Audience')}
            variant="outlined"
            value={audience}
            options={toOptions(POLICY_AUDIENCE_LABEL)}
            onChange={setAudience}
          />
        </Field>
        <Field title={t('Ask to agree')}>
          <Select
            label={t('Ask to agree')}
            variant="outlined"
            value={cadence}
            options={toOptions(POLICY_CADENCE_LABEL)}
            onChange={setCadence}
          />
        </Field>
      </div>
      <p className="admin-note">
        {t(
          "A policy can't be edited once it's created. To change one, disable it and create a new one: everyone agrees again.",
        )}
      </p>
    </FormDialog>
  )
}
