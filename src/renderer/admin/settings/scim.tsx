/** Dialogs that set up SCIM, with which an identity provider adds, changes and removes members automatically. */
import { useState } from 'react'
import type {
  GeneratedScimToken,
  IdpConfig,
  ScimTokenInfo,
} from '../../../shared/cloud/orgs/identity-records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { daysAgo, formatDate } from '../../../shared/i18n/times.ts'
import { Banner, Button, CodeBlock } from '../../design/index.ts'
import { type ChangeResult, useAdmin, useAdminData, useStorePart } from '../admin-state.ts'
import { BusyButton, ConfirmDialog, CopyRow, Field, InfoDialog } from '../dialogs.tsx'
import { nameOf } from '../labels.ts'
import { idpName } from './saml.tsx'

/**
 * SCIM for the organisation's single provider. The address, token and tenant ID come from the
 * identity overview, and each may be missing until SAML has been set up, which the shared dialog
 * handles.
 */
export function ScimDialog({ onClose }: { onClose: () => void }) {
  const { orgId } = useAdmin()
  const identity = useStorePart('identity')
  const { data } = useAdminData(() => identity.overview(orgId), [orgId])
  if (!data) return null
  const { scim, idp } = data
  return (
    <ProvisioningDialog
      title={t('SCIM provisioning')}
      note={t(
        'Your identity provider adds, updates and removes members, and links its groups to workspaces, billing groups and user groups. SCIM never changes guests.',
      )}
      baseUrl={scim?.baseUrl}
      tenantId={idp?.tenantId}
      token={scim?.token ?? null}
      revoked={t("Your identity provider can't provision members until you generate a new token.")}
      generate={() => identity.generateScimToken(orgId)}
      revoke={() => identity.revokeScimToken(orgId)}
      onClose={onClose}
    />
  )
}

/**
 * SCIM for one of several providers. The data comes from the `idp` prop and not from a request of
 * its own, so the token shown is as recent as the caller's list.
 */
export function IdpScimDialog({ idp, onClose }: { idp: IdpConfig; onClose: () => void }) {
  const { orgId } = useAdmin()
  const governance = useStorePart('governance')
  const { tenantId, scim } = idp
  return (
    <ProvisioningDialog
      title={t('SCIM provisioning · {name}', { name: idpName(idp) })}
      note={t(
        'This identity provider adds, updates and removes the members on its domains. SCIM never changes guests.',
      )}
      baseUrl={scim?.baseUrl}
      tenantId={tenantId}
      token={scim?.token ?? null}
      revoked={t("This identity provider can't provision members until you generate a new token.")}
      generate={() => governance.generateIdpScimToken(orgId, tenantId)}
      revoke={() => governance.revokeIdpScimToken(orgId, tenantId)}
      onClose={onClose}
    />
  )
}

interface ProvisioningProps {
  title: string
  note: string
  baseUrl?: string
  tenantId?: string
  token: ScimTokenInfo | null
  /** Explains what stops working when the token is revoked. */
  revoked: string
  /**
   * Resolves to the new token itself, while the `token` prop carries only details about the
   * current one.
   */
  generate: () => Promise<GeneratedScimToken>
  revoke: () => Promise<void>
  onClose: () => void
}

/**
 * Shared by both dialogs above, which differ in their texts and in the functions they pass. It
 * stays mounted while a confirmation is shown, so a token that was just created is still there if
 * the admin cancels.
 */
function ProvisioningDialog(props: ProvisioningProps) {
  const { title, note, baseUrl, tenantId, token, revoked, generate, revoke, onClose } = props
  const { run } = useAdmin()
  // The token's text lives only in this state. Closing the dialog drops it, and the loaded data
  // can't bring it back.
  const [created, setCreated] = useState<GeneratedScimToken | null>(null)
  const [confirm, setConfirm] = useState<'regenerate' | 'revoke' | null>(null)
  // Used directly for the first token and after a confirmation for a replacement. The result is
  // passed on to the button or dialog that called it, and without a result an earlier token stays
  // on screen.
  const make = async (): Promise<ChangeResult<GeneratedScimToken>> => {
    const done = await run(generate, t('API token generated'))
    if (done) setCreated(done.value)
    return done
  }
  const end = async () => {
    const done = await run(revoke, t('API token revoked'))
    // Takes the revoked token off the screen. Without this, it would still be offered for copying,
    // and `has` would stay true.
    if (done) setCreated(null)
    return done
  }
  if (confirm === 'regenerate')
    return (
      <ConfirmDialog
        title={t('Generate a new API token?')}
        body={t('The current token stops working at once. Paste the new one into your identity provider.')}
        confirm={t('Generate API token')}
        onConfirm={make}
        onClose={() => setConfirm(null)}
      />
    )
  if (confirm === 'revoke')
    return (
      <ConfirmDialog
        title={t('Revoke the API token?')}
        body={revoked}
        confirm={t('Revoke')}
        destructive
        onConfirm={end}
        onClose={() => setConfirm(null)}
      />
    )
  // The created token counts as well, because the `token` prop may still be null until the data
  // has been reloaded. Otherwise the dialog could offer to generate a first token again, without
  // the warning that the current one stops working.
  const has = token !== null || created !== null
  // The buttons need a base URL, and the rows need a tenant ID too; without them the dialog points
  // to SAML. While a new token is shown, the rows about the stored one are left out and `secret`
  // is set.
  return (
    <InfoDialog
      title={title}
      size="large"
      onClose={onClose}
      secret={created !== null}
      more={
        baseUrl &&
        (has ? (
          <>
            <Button onClick={() => setConfirm('regenerate')}>{t('Generate new token')}</Button>
            <Button variant="destructive-secondary" onClick={() => setConfirm('revoke')}>
              {t('Revoke')}
            </Button>
          </>
        ) : (
          <BusyButton onClick={make}>{t('Generate API token')}</BusyButton>
        ))
      }
    >
      <p className="admin-note">{note}</p>
      {baseUrl && tenantId ? (
        <div>
          <CopyRow label={t('SCIM base URL')} value={baseUrl} />
          <CopyRow label={t('Tenant ID')} value={tenantId} />
          {token && !created && <ScimTokenRows token={token} />}
        </div>
      ) : (
        <p className="admin-note">{t('Set up SAML SSO first.')}</p>
      )}
      {created && (
        <Field title={t('API token')}>
          <CodeBlock code={created.token} label={t('Copy {name}', { name: t('API token') })} />
          <Banner tone="warning">{t("Copy this token now. You won't be able to see it again.")}</Banner>
        </Field>
      )}
    </InfoDialog>
  )
}

/**
 * Shows who generated the token and when it was last used. Copying is turned off, as these rows
 * hold descriptions and not values to paste.
 */
function ScimTokenRows({ token }: { token: ScimTokenInfo }) {
  const { now } = useAdmin()
  const date = formatDate(token.createdAt)
  const made = token.createdBy
    ? t('Generated {date} by {name}', { date, name: nameOf(token.createdBy) })
    : t('Generated {date}', { date })
  return (
    <>
      <CopyRow label={t('API token')} value={made} copy={false} />
      <CopyRow label={t('Last used')} value={daysAgo(token.lastUsedAt, now())} copy={false} />
    </>
  )
}
