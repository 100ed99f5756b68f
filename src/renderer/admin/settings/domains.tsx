/*
 * Lets an admin add, verify and remove the organisation's email domains. The dialog loads the list
 * and keeps the state of all cards: which domain is being verified, which is about to be removed,
 * and what the last failed check of each domain found. The cards only report clicks to it, but
 * each loads for itself the accounts outside the organisation. A successful check calls `changed`,
 * while a failed one stores the records it found, so the card can show them next to the expected
 * record.
 */
import { useState } from 'react'
import type { OrgDomain } from '../../../shared/cloud/orgs/identity-records.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import { formatDate } from '../../../shared/i18n/times.ts'
import { Badge, Button, showToast } from '../../design/index.ts'
import { showError, useAdmin, useAdminData, useStorePart } from '../admin-state.ts'
import { AddForm, ConfirmDialog, CopyRow, InfoDialog } from '../dialogs.tsx'

/**
 * If a domain couldn't be verified, returns the DNS records that were found instead of the expected one. Returns null
 * for all other errors.
 */
function getFoundDnsRecords(error: unknown): string[] | null {
  // The error may carry the code itself or inside `detail`, so both places are checked. `reason`
  // can be any thrown object, hence the cast.
  const { code, detail } = error as { code?: string; detail?: { code?: string; found?: unknown } }
  if (code !== 'domain_unverified' && detail?.code !== 'domain_unverified') return null
  // An empty array still means that verification failed, only that no records are known. It must
  // stay different from null, because the caller shows null as a general error.
  return Array.isArray(detail?.found) ? detail.found.map(String) : []
}

export function DomainsDialog({ onClose }: { onClose: () => void }) {
  const { orgId, run, changed } = useAdmin()
  const identity = useStorePart('identity')
  // Records found by failed checks, by domain name. No entry means no failed check to show, and an
  // empty list means that nothing was found.
  const [failed, setFailed] = useState<Record<string, string[]>>({})
  const [busy, setBusy] = useState<string>()
  const [removing, setRemoving] = useState<string>()
  const { data } = useAdminData(() => identity.overview(orgId), [orgId])
  // Must come after all hooks, because React needs the same hooks in the same order on each
  // render.
  if (!data) return null

  // Doesn't use `run`, because a failed verification belongs on the domain's card and not in a
  // general error message.
  const verify = async (domain: string) => {
    setBusy(domain)
    try {
      await identity.verifyDomain(orgId, domain)
      // Copies everything except this domain, so that an earlier failure disappears from its card
      // while those of other domains stay.
      setFailed(({ [domain]: _, ...rest }) => rest)
      changed()
      showToast({ message: t('{domain} verified', { domain }) })
    } catch (reason) {
      const found = getFoundDnsRecords(reason)
      // A truthiness check is enough here: an empty array is truthy, so only null goes on to
      // `showError`.
      if (found) setFailed((last) => ({ ...last, [domain]: found }))
      else showError(reason)
    } finally {
      setBusy(undefined)
    }
  }
  // Replaces the list while the admin confirms. `failed` lives in this component, so its messages
  // are still there when the list returns.
  if (removing)
    return (
      <ConfirmDialog
        title={t('Remove {name}?', { name: removing })}
        body={t('Members with an address on this domain become guests.')}
        confirm={t('Remove')}
        destructive
        onConfirm={() =>
          run(() => identity.removeDomain(orgId, removing), t('Removed {name}', { name: removing }))
        }
        onClose={() => setRemoving(undefined)}
      />
    )
  return (
    <InfoDialog title={t('Domains')} size="large" onClose={onClose}>
      <p className="admin-note">
        {t(
          'Verify the domains of your email addresses. Publish each TXT record where the domain is managed.',
        )}
      </p>
      <AddForm
        label={t('Domain')}
        placeholder="example.com"
        add={t('Add domain')}
        onAdd={(typed) => run(() => identity.addDomain(orgId, typed))}
      />
      {data.domains.map((domain) => (
        <DomainCard
          key={domain.domain}
          domain={domain}
          found={failed[domain.domain]}
          busy={busy === domain.domain}
          onVerify={() => verify(domain.domain)}
          onRemove={() => setRemoving(domain.domain)}
        />
      ))}
    </InfoDialog>
  )
}

interface DomainCardProps {
  domain: OrgDomain
  found?: readonly string[]
  busy: boolean
  onVerify: () => void
  onRemove: () => void
}

function DomainCard({ domain, found, busy, onVerify, onRemove }: DomainCardProps) {
  const { orgId } = useAdmin()
  const identity = useStorePart('identity')
  const name = domain.domain
  // Loaded separately for each card. Until it arrives, `outside` is undefined and the note about
  // outside accounts is left out, just as for an empty list.
  const { data: outside } = useAdminData(() => identity.domainAccounts(orgId, name), [orgId, name])
  return (
    <section className="admin-card">
      <header>
        <b>{name}</b>
        {domain.verified ? (
          <Badge tone="success">
            {t('Verified {date}', { date: formatDate(domain.verifiedAt ?? domain.createdAt) })}
          </Badge>
        ) : (
          <Badge tone="warning">{t('Not verified')}</Badge>
        )}
        <span />
        {!domain.verified && (
          <Button variant="primary" loading={busy} onClick={onVerify}>
            {t('Verify')}
          </Button>
        )}
        <Button onClick={onRemove}>{t('Remove')}</Button>
      </header>
      {!domain.verified && <CopyRow label={t('TXT record')} value={domain.txtRecord} />}
      {found && (
        <p role="alert" className="admin-error">
          {found.length === 0
            ? t('The record wasn’t found. New records can take a while to be seen everywhere.')
            : t('The record wasn’t found, but these were: {found}', { found: found.join(', ') })}
        </p>
      )}
      {Boolean(outside?.length) && (
        <p className="admin-note">
          {tp(
            outside?.length ?? 0,
            '{n} account on this domain is outside your organization. Domain capture brings it in.',
            '{n} accounts on this domain are outside your organization. Domain capture brings them in.',
          )}
        </p>
      )}
    </section>
  )
}
