/*
 * Lists an organization's plan access tokens and lets an admin create and revoke them. Two state
 * values in the list component decide which dialog is mounted over the table: a flag for creating,
 * and the chosen token for revoking. Both changes go to the store through `run`, and the code acts
 * on its result only after creating. A new token's secret travels from the store's reply into the
 * dialog's own state, which is lost once that dialog unmounts.
 */
import { useState } from 'react'
import { PLAN_TOKEN_SCOPES, type PlanTokenScope } from '../../../shared/cloud/governance.ts'
import type { PlanTokenInfo } from '../../../shared/cloud/orgs/records.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import { daysAgo, formatDate } from '../../../shared/i18n/times.ts'
import { Button, Checkbox, copyTextWithToast, Select, TextInput } from '../../design/index.ts'
import { useAdmin, useAdminData } from '../admin-state.ts'
import { ConfirmDialog, CopyRow, Field, FormDialog, InfoDialog } from '../dialogs.tsx'
import { compareByNumber, compareByText, RowMenu, Table, type TableColumn } from '../Table.tsx'

/**
 * The Record type makes the compiler demand a text for each scope, so a scope added to
 * PlanTokenScope without one fails the type check. The texts stay untranslated here and pass
 * through t() at render, since a module constant is evaluated just once, at load.
 */
const SCOPE_LABEL: Record<PlanTokenScope, string> = {
  'org:activity_log_read': 'Read the activity log',
  'org:ai_usage_read': 'Read how much AI members use',
  'org:library_analytics_read': 'Read how libraries are used',
  'org:webhooks_write': 'Manage webhooks',
}
/** The lifetimes that an admin can choose for a new token, in days. */
const PLAN_EXPIRATIONS = [7, 30, 90, 180, 365]

export function PlanTokens() {
  const { store, orgId, run, now } = useAdmin()
  const [making, setMaking] = useState(false)
  // Keeps the whole token, not just its id, because the confirmation names it by description and
  // the store call needs the id. Undefined means that no confirmation is open.
  const [revoking, setRevoking] = useState<PlanTokenInfo>()
  // `data` is undefined until the list has loaded. The table's empty text relies on that to tell
  // "Loading…" from a list without tokens.
  const { data } = useAdminData(() => store.admin.planTokens(orgId), [orgId])
  const quiet = (text: string) => <span className="admin-quiet">{text}</span>
  const columns: TableColumn<PlanTokenInfo>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(160px, 1.4fr)',
      compare: compareByText(({ description }) => description),
      render: ({ description }) => description,
    },
    {
      id: 'scopes',
      label: t('Scopes'),
      width: 'minmax(180px, 2fr)',
      // Shows the raw scope identifiers, the same strings that label the checkboxes in the create
      // dialog, and not the sentences of SCOPE_LABEL.
      render: ({ scopes }) => quiet(scopes.join(', ')),
    },
    {
      id: 'created',
      label: t('Created'),
      width: 110,
      compare: compareByNumber(({ createdAt }) => createdAt),
      render: ({ createdAt }) => quiet(formatDate(createdAt)),
    },
    {
      id: 'expires',
      label: t('Expires'),
      width: 110,
      compare: compareByNumber(({ expiresAt }) => expiresAt ?? Number.POSITIVE_INFINITY),
      render: ({ expiresAt }) => {
        // A token without expiry must be handled before the comparison below: JavaScript compares
        // null as 0, so `null <= now()` would be true and the token would read "Expired". For
        // sorting, the same null counts as infinity and ranks after any date.
        if (expiresAt === null) return quiet(t('Never'))
        // The limit is inclusive: a token with expiresAt 1000 already counts as expired when now()
        // returns 1000.
        return expiresAt <= now() ? (
          <span className="admin-error">{t('Expired')}</span>
        ) : (
          quiet(formatDate(expiresAt))
        )
      },
    },
    {
      id: 'used',
      label: t('Last used'),
      width: 110,
      compare: compareByNumber(({ lastUsedAt }) => lastUsedAt),
      render: ({ lastUsedAt }) => quiet(daysAgo(lastUsedAt, now())),
    },
    {
      id: 'menu',
      label: '',
      width: 32,
      align: 'end',
      // Choosing the entry only remembers the token. The store is called later, from the
      // confirmation dialog.
      render: (token) => (
        <RowMenu
          label={t('Actions for {name}', { name: token.description })}
          entries={[{ id: 'revoke', label: t('Revoke token') }]}
          onSelect={() => setRevoking(token)}
        />
      ),
    },
  ]
  return (
    <section className="admin-section">
      <header>
        <h3>{t('Plan access tokens')}</h3>
        <Button onClick={() => setMaking(true)}>{t('Generate new token')}</Button>
      </header>
      <p>
        {t(
          'REST API tokens that belong to the organization, not to a person. They read activity logs, AI usage and library analytics, and manage webhooks. They last up to a year.',
        )}
      </p>
      <Table
        label={t('Plan access tokens')}
        rows={data ?? []}
        columns={columns}
        rowKey={({ id }) => id}
        empty={data ? t('No plan access tokens') : t('Loading…')}
      />
      {making && <GeneratePlanTokenDialog onClose={() => setMaking(false)} />}
      {revoking && (
        <ConfirmDialog
          title={t('Revoke token?')}
          body={t(
            "Anything using “{name}” will no longer be able to reach the organization's data through the API.",
            { name: revoking.description },
          )}
          confirm={t('Revoke token')}
          destructive
          onConfirm={() => run(() => store.admin.revokePlanToken(orgId, revoking.id), t('Token revoked'))}
          onClose={() => setRevoking(undefined)}
        />
      )}
    </section>
  )
}

/**
 * Works in two phases within one mounted component: first the form, then, once `secret` is set,
 * the view that shows the token. Since the parent unmounts it on close, each opening starts again
 * with an empty name, 90 days and no scopes.
 */
function GeneratePlanTokenDialog({ onClose }: { onClose: () => void }) {
  const { store, orgId, run } = useAdmin()
  const [typed, setTyped] = useState('')
  // The initial value has to be one of PLAN_EXPIRATIONS, or the select would have no option that
  // matches it.
  const [days, setDays] = useState(90)
  const [scopes, setScopes] = useState<readonly string[]>([])
  const [secret, setSecret] = useState<string>()
  // The trimmed name is what gets checked, sent and shown: "  CI  " becomes "CI", and a name of
  // spaces becomes empty, which keeps the form from being confirmed.
  const description = typed.trim()
  // This return must stay below all hooks, because React needs the same hooks in the same order on
  // each render, also after the secret arrives.
  if (secret)
    return (
      <InfoDialog
        title={t('Copy your token')}
        secret
        onClose={onClose}
        more={<Button onClick={() => void copyTextWithToast(secret)}>{t('Copy')}</Button>}
      >
        <p>{t('This is the only time your token secret is displayed.')}</p>
        <CopyRow label={description} value={secret} />
        <p className="admin-note">{t('Send it in the X-Vuzir-Token header.')}</p>
      </InfoDialog>
    )
  const make = async () => {
    const input = { description, expiresInDays: days, scopes: [...scopes] }
    const done = await run(() => store.admin.createPlanToken(orgId, input))
    // If `run` gives nothing back, the secret stays unset and the form remains with its entries,
    // so the admin can try again.
    if (done) setSecret(done.value.token)
    // return null to keep the dialog open, because it now shows the new token
    return null
  }
  return (
    <FormDialog
      title={t('Generate new token')}
      confirm={t('Generate token')}
      ok={description !== '' && scopes.length > 0}
      onConfirm={make}
      onClose={onClose}
    >
      <Field title={t('Token name')}>
        <TextInput
          label={t('Token name')}
          placeholder={t('Token name')}
          variant="outlined"
          maxLength={100}
          value={typed}
          onChange={setTyped}
          autoFocus
        />
      </Field>
      <Field title={t('Expiration')}>
        <Select
          label={t('Expiration')}
          variant="outlined"
          value={days}
          options={PLAN_EXPIRATIONS.map((value) => ({
            value,
            label: value === 365 ? t('1 year') : tp(value, '{n} day', '{n} days'),
          }))}
          onChange={setDays}
        />
      </Field>
      <Field title={t('Scopes')}>
        {PLAN_TOKEN_SCOPES.map((scope) => (
          <div key={scope} className="admin-scope">
            <Checkbox
              label={scope}
              checked={scopes.includes(scope)}
              onChange={(on) => setScopes(on ? [...scopes, scope] : scopes.filter((one) => one !== scope))}
            />
            <small>{t(SCOPE_LABEL[scope])}</small>
          </div>
        ))}
      </Field>
    </FormDialog>
  )
}
