/**
 * Dialogs that set up the identity providers through which members log in. Organisations with the Governance Plus plan
 * can have more than one provider.
 */
import { useState } from 'react'
import { IDP_PROVIDER_LABEL, type IdpProvider } from '../../../shared/cloud/governance.ts'
import type {
  IdpConfig,
  IdpInput,
  IdpSigning,
  OrgDomain,
} from '../../../shared/cloud/orgs/identity-records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { formatDate } from '../../../shared/i18n/times.ts'
import {
  Badge,
  Button,
  Checkbox,
  EmptyState,
  SegmentedControl,
  Select,
  showToast,
  TextArea,
  TextInput,
} from '../../design/index.ts'
import { showError, useAdmin, useAdminData, useStorePart } from '../admin-state.ts'
import { ConfirmDialog, CopyRow, Field, FormDialog, InfoDialog } from '../dialogs.tsx'
import { toOptions } from '../labels.ts'
import { IdpScimDialog } from './scim.tsx'

/**
 * Uses || and not ??, so a blank name falls back to the provider's label just as a missing one
 * does.
 */
export const idpName = ({ name, provider }: IdpConfig): string => name || t(IDP_PROVIDER_LABEL[provider])

/**
 * Returns the functions that load and change identity providers. Organisations that may have several providers manage
 * them through the governance functions. All others have a single provider, and use the identity functions.
 */
function useIdpActions(allowsMultipleIdps: boolean) {
  // Both sets of functions get the same shape here, so the dialogs needn't know which one they
  // use. The choice depends on store.governance as well as on the flag: without it, the identity
  // functions are used even if several providers are allowed.
  const { store, orgId } = useAdmin()
  const identity = useStorePart('identity')
  const governance = allowsMultipleIdps ? store.governance : undefined
  return {
    list: async (): Promise<IdpConfig[]> => {
      // The governance functions return the list as it is. The branch below wraps the single
      // provider in an array, or returns an empty one, so callers can treat both cases as a list.
      if (governance) return governance.idps(orgId)
      const { idp } = await identity.overview(orgId)
      return idp ? [idp] : []
    },
    // A null tenantId asks the governance function for a new provider, and an id updates that one.
    // The identity function isn't given the id, since there is only one provider it could mean.
    save: (tenantId: string | null, input: IdpInput) =>
      governance ? governance.saveIdp(orgId, tenantId, input) : identity.saveIdp(orgId, input),
    refresh: (tenantId: string) =>
      governance ? governance.refreshIdp(orgId, tenantId) : identity.refreshIdpMetadata(orgId),
    remove: (tenantId: string) =>
      governance ? governance.removeIdp(orgId, tenantId) : identity.deleteIdp(orgId),
  }
}

/**
 * Shows the providers as cards and switches to the edit, SCIM or removal dialog according to its
 * state. The first of these states that is set wins, and clearing it leads back to the cards.
 */
export function SamlDialog({ several, onClose }: { several: boolean; onClose: () => void }) {
  const { orgId, run, changed, onTestSso } = useAdmin()
  const identity = useStorePart('identity')
  const providers = useIdpActions(several)
  // An object around the id keeps two cases apart: undefined means that the edit dialog is closed,
  // and a null tenantId means that it is open for a new provider.
  const [editing, setEditing] = useState<{ tenantId: string | null }>()
  const [scim, setScim] = useState<string>()
  // Keeps the whole provider, unlike the edit and SCIM states, which keep an id. The name in the
  // dialog and in the message therefore stays available after a reload has dropped the provider
  // from the list.
  const [removing, setRemoving] = useState<IdpConfig>()
  const [testing, setTesting] = useState<string>()
  const { data: idps } = useAdminData(providers.list, [orgId, several])
  const { data: overview } = useAdminData(() => identity.overview(orgId), [orgId])
  // Nothing is rendered until both requests have delivered. The edit dialog copies its props into
  // state when it mounts, so it must not open before the providers and domains are there.
  if (!idps || !overview) return null

  const test = async ({ tenantId }: IdpConfig) => {
    if (!onTestSso) return
    setTesting(tenantId)
    try {
      await onTestSso(tenantId)
      // Loads the list again because `idps` in this closure dates from before the test. The
      // message depends on testedAt of the same tenant in the new list, and a provider that is no
      // longer there counts as not finished.
      const tested = (await providers.list()).find((idp) => idp.tenantId === tenantId)?.testedAt
      changed()
      if (tested) showToast({ message: t('SAML SSO works') })
      else showToast({ kind: 'error', message: t("The test sign-in didn't finish") })
    } catch (reason) {
      showError(reason)
    } finally {
      // Runs after success and failure alike, so the button can't stay in its loading state when
      // the sign-in or the reload throws.
      setTesting(undefined)
    }
  }
  // For a new provider the id is null, no entry matches, and the edit dialog gets an undefined
  // idp, which puts it into its adding state. Without several providers the domain list is empty,
  // which hides the checkboxes and leaves nothing to assign on saving.
  if (editing)
    return (
      <IdpEditDialog
        idp={idps.find(({ tenantId }) => tenantId === editing.tenantId)}
        domains={several ? overview.domains.filter(({ verified }) => verified) : []}
        several={several}
        onClose={() => setEditing(undefined)}
      />
    )
  // Looked up on each render, so the SCIM dialog gets the token details of the latest list. If the
  // provider has gone, the cards are shown again.
  const forScim = idps.find(({ tenantId }) => tenantId === scim)
  if (forScim) return <IdpScimDialog idp={forScim} onClose={() => setScim(undefined)} />
  if (removing)
    return (
      <ConfirmDialog
        title={t('Remove {name}?', { name: idpName(removing) })}
        body={t('Nobody can log in through it any more, and it stops managing members.')}
        confirm={t('Remove')}
        destructive
        onConfirm={() =>
          run(() => providers.remove(removing.tenantId), t('Removed {name}', { name: idpName(removing) }))
        }
        onClose={() => setRemoving(undefined)}
      />
    )
  const add = () => setEditing({ tenantId: null })
  // An organisation with a single provider can add one only while it has none. The header button
  // also needs a non-empty list, because the empty state brings its own button.
  const canAdd = several || idps.length === 0
  return (
    <InfoDialog
      title={several ? t('Identity providers') : t('SAML SSO')}
      size="large"
      onClose={onClose}
      more={canAdd && idps.length > 0 && <Button onClick={add}>{t('Add identity provider')}</Button>}
    >
      {idps.length === 0 && (
        <EmptyState
          title={t('No identity provider yet')}
          body={t('Members log in with the account that your company already gives them.')}
          action={{ label: t('Add identity provider'), onClick: add }}
        />
      )}
      {idps.map((idp) => (
        <section key={idp.tenantId} className="admin-card">
          <header>
            <b>{idpName(idp)}</b>
            {idp.testedAt ? (
              <Badge tone="success">{t('Tested {date}', { date: formatDate(idp.testedAt) })}</Badge>
            ) : (
              <Badge tone="warning">{t('Not tested')}</Badge>
            )}
            <span />
            {onTestSso && (
              <Button loading={testing === idp.tenantId} onClick={() => test(idp)}>
                {t('Test')}
              </Button>
            )}
          </header>
          <CopyRow label={t('Entity ID')} value={idp.spEntityId} />
          <CopyRow label={t('ACS URL')} value={idp.spAcsUrl} />
          <CopyRow label={t('Start URL')} value={idp.startUrl} />
          <CopyRow
            label={t('Certificate')}
            value={t('Valid until {date}', { date: formatDate(idp.certificates[0]?.notAfter ?? 0) })}
            copy={false}
          />
          {several && (
            <CopyRow label={t('Domains')} value={idp.domains?.join(', ') || t('None')} copy={false} />
          )}
          <footer>
            <Button onClick={() => setEditing({ tenantId: idp.tenantId })}>{t('Edit')}</Button>
            {idp.metadataUrl && (
              <Button onClick={() => run(() => providers.refresh(idp.tenantId), t('Metadata refreshed'))}>
                {t('Refresh metadata')}
              </Button>
            )}
            {several && <Button onClick={() => setScim(idp.tenantId)}>{t('SCIM provisioning')}</Button>}
            <span />
            <Button variant="destructive-secondary" onClick={() => setRemoving(idp)}>
              {t('Remove')}
            </Button>
          </footer>
        </section>
      ))}
    </InfoDialog>
  )
}

/**
 * 'keep' leaves the stored connection alone, and the other three are ways to enter a new one. It
 * is offered only once there is a saved provider.
 */
type ConnectionMode = 'keep' | 'url' | 'xml' | 'manual'

interface IdpEditDialogProps {
  idp?: IdpConfig
  /** The organisation's verified domains. Members of a domain can be assigned to this identity provider. */
  domains: readonly OrgDomain[]
  several: boolean
  onClose: () => void
}

const SIGNING: Record<IdpSigning, string> = {
  assertion: 'The assertion',
  assertion_or_response: 'The assertion or the whole response',
}

/**
 * Adds a provider or edits an existing one. The fields are copied from `idp` on mounting, so a
 * reload in the background doesn't overwrite what has been typed.
 */
function IdpEditDialog({ idp, domains, several, onClose }: IdpEditDialogProps) {
  const { store, orgId, run } = useAdmin()
  const providers = useIdpActions(several)
  // once the provider has been saved, saving again must update it instead of adding another one. This happens if
  // assigning its domains has failed
  const [saved, setSaved] = useState(idp)
  const [provider, setProvider] = useState<IdpProvider>(idp?.provider ?? 'okta')
  const [name, setName] = useState(idp?.name ?? '')
  const [mode, setMode] = useState<ConnectionMode>(idp ? 'keep' : 'url')
  // One object for the inputs of the three ways to connect, so switching between them loses
  // nothing. They start blank even for an existing provider, whose connection is replaced as a
  // whole or kept.
  const [text, setText] = useState({
    metadataUrl: '',
    metadataXml: '',
    idpEntityId: '',
    ssoUrl: '',
    certificate: '',
  })
  const [signing, setSigning] = useState<IdpSigning>(idp?.signing ?? 'assertion')
  // The domains that the provider has according to its last saved state. `chosen` starts from them
  // but then changes on its own, and saving sends the difference between the two.
  const before = saved?.domains ?? []
  const [chosen, setChosen] = useState<readonly string[]>(before)

  // Returns the fields of the selected way only, so text left behind in another one is never sent.
  // In 'keep' mode it would fall through to the manual fields, but `ok` and `save` don't use the
  // result then.
  const connection = (): Partial<IdpInput> => {
    if (mode === 'url') return { metadataUrl: text.metadataUrl.trim() }
    if (mode === 'xml') return { metadataXml: text.metadataXml }
    const { idpEntityId, ssoUrl, certificate } = text
    return { idpEntityId: idpEntityId.trim(), ssoUrl: ssoUrl.trim(), certificate: certificate.trim() }
  }
  const save = () =>
    run(
      async () => {
        // A local copy is needed because setSaved takes effect with the next render, while the
        // domain assignments below need the new tenantId at once.
        let next = saved
        const trimmed = name.trim()
        // A new connection sends the provider, the signing rule and the connection together. In
        // 'keep' mode at most the name is sent, and that only if it differs; a missing name equals
        // a blank one, so leaving the field blank causes no request.
        if (mode !== 'keep' || !next) {
          const input = { provider, signing, ...(several && { name: trimmed }), ...connection() }
          next = await providers.save(saved?.tenantId ?? null, input)
        } else if (several && trimmed !== (next.name ?? ''))
          next = await store.governance?.saveIdp(orgId, next.tenantId, { name: trimmed })
        if (!next) return
        // Has to come before the domains are assigned. If an assignment throws, the dialog already
        // knows the tenantId, and 'keep' stops the next attempt from sending the connection again.
        setSaved(next)
        setMode('keep')
        for (const { domain } of domains) {
          // Sends only differences, one after the other. If `before` holds A and B and `chosen`
          // holds B and C, then A is mapped to null, C to this provider, and B causes no request.
          // Domains outside the `domains` prop are left as they are.
          const wanted = chosen.includes(domain)
          if (wanted !== before.includes(domain))
            await store.governance?.mapDomain(orgId, domain, wanted ? next.tenantId : null)
        }
      },
      saved ? t('Identity provider saved') : t('Identity provider added'),
    )
  // Helper functions and not components: a component defined in here would be a new type on each
  // render, so React would remount the input and it would lose focus while typing.
  const field = (key: keyof typeof text, label: string, placeholder = '') => (
    <Field title={label}>
      <TextInput
        label={label}
        placeholder={placeholder}
        variant="outlined"
        value={text[key]}
        onChange={(value) => setText({ ...text, [key]: value })}
      />
    </Field>
  )
  const area = (key: keyof typeof text, label: string) => (
    <Field title={label}>
      <TextArea
        label={label}
        minRows={4}
        value={text[key]}
        onChange={(value) => setText({ ...text, [key]: value })}
      />
    </Field>
  )
  // Each field of the selected way must contain more than spaces. By hand, an entity ID and an SSO
  // URL without a certificate give false, while the URL way needs just its one field.
  const filled = Object.values(connection()).every((value) => value?.trim() !== '')
  return (
    <FormDialog
      title={saved ? t('Edit identity provider') : t('Add identity provider')}
      confirm={t('Save')}
      ok={mode === 'keep' || filled}
      onConfirm={save}
      onClose={onClose}
    >
      <div className="admin-pair">
        <Field title={t('Provider')}>
          <Select
            label={t('Provider')}
            variant="outlined"
            disabled={mode === 'keep'}
            value={provider}
            options={toOptions(IDP_PROVIDER_LABEL)}
            onChange={setProvider}
          />
        </Field>
        {several && (
          <Field title={t('Name')}>
            <TextInput label={t('Name')} variant="outlined" maxLength={100} value={name} onChange={setName} />
          </Field>
        )}
      </div>
      <Field title={t('Connection')}>
        <SegmentedControl
          label={t('Connection')}
          value={mode}
          options={[
            ...(saved ? [{ value: 'keep' as const, label: t('Keep') }] : []),
            { value: 'url', label: t('Metadata URL') },
            { value: 'xml', label: t('Metadata XML') },
            { value: 'manual', label: t('By hand') },
          ]}
          onChange={setMode}
        />
      </Field>
      {mode === 'keep' && saved && (
        <CopyRow label={t('IdP Entity ID')} value={saved.idpEntityId} copy={false} />
      )}
      {mode === 'url' && field('metadataUrl', t('Metadata URL'), 'https://')}
      {mode === 'xml' && area('metadataXml', t('Metadata XML'))}
      {mode === 'manual' && (
        <>
          {field('idpEntityId', t('IdP Entity ID'))}
          {field('ssoUrl', t('IdP SSO Target URL'), 'https://')}
          {area('certificate', t('Signing certificate'))}
        </>
      )}
      {mode !== 'keep' && (
        <Field title={t('What must be signed')}>
          <Select
            label={t('What must be signed')}
            variant="outlined"
            value={signing}
            options={toOptions(SIGNING)}
            onChange={setSigning}
          />
        </Field>
      )}
      {mode !== 'keep' && saved && (
        <p className="admin-note">{t('A new connection has to be tested again.')}</p>
      )}
      {domains.length > 0 && (
        <Field title={t('Domains that log in through it')}>
          {domains.map(({ domain }) => (
            <Checkbox
              key={domain}
              label={domain}
              checked={chosen.includes(domain)}
              onChange={(on) => setChosen(on ? [...chosen, domain] : chosen.filter((one) => one !== domain))}
            />
          ))}
        </Field>
      )}
    </FormDialog>
  )
}
