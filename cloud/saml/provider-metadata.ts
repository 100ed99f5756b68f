import { X509Certificate } from 'node:crypto'
import type { IdpCertificate, IdpConnection, IdpInput } from '../../src/shared/cloud/orgs/identity-records.ts'
import type { OrgContext } from '../../src/shared/cloud/orgs/org-context.ts'
import { OutgoingRequestError } from '../engines/outgoing-requests.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { readIdentityProviders } from './tenants.ts'
import { childrenOf, hasDoctype, parseExternalXml } from './xml.ts'

const METADATA = 'urn:oasis:names:tc:SAML:2.0:metadata'
const SIGNATURES = 'http://www.w3.org/2000/09/xmldsig#'
const REDIRECT = 'urn:oasis:names:tc:SAML:2.0:bindings:HTTP-Redirect'

const invalidInputError = (message: string, field?: string) => new Refusal('invalid', message, { field })

type ContextExtension = (orgContext: OrgContext) => void
const withConnection =
  (connection: IdpConnection): ContextExtension =>
  (orgContext) => {
    orgContext.connection = connection
  }

/**
 * Reads the connection data of an identity provider that an admin sets up. Returns a function that adds the data to an
 * `OrgContext`, for the operation that stores it. If the admin only renames the provider, there is nothing to read.
 */
export const loadConnectionExtension = async (
  service: Service,
  input: Partial<IdpInput>,
): Promise<ContextExtension> =>
  input.provider ? withConnection(await readConnection(service, input)) : () => {}

/**
 * Loads the metadata of an organisation's identity provider again from its URL, for example because it has a new
 * certificate. Without `tenantId`, this is the organisation's first provider.
 */
export async function reloadConnectionExtension(
  service: Service,
  orgId: string,
  tenantId?: string,
): Promise<ContextExtension> {
  const idps = await readIdentityProviders(service.db, orgId)
  const idp = tenantId === undefined ? idps[0] : idps.find((each) => each.tenantId === tenantId)
  if (!idp?.metadataUrl) return () => {}
  const connection = await readConnection(service, { metadataUrl: idp.metadataUrl })
  if (connection.idpEntityId !== idp.idpEntityId)
    throw invalidInputError('Another identity provider is at the metadata URL now')
  return withConnection(connection)
}

/**
 * Reads an identity provider's connection data from its metadata URL, from pasted metadata or from single fields,
 * whichever the admin has filled in.
 */
async function readConnection(service: Service, input: Partial<IdpInput>): Promise<IdpConnection> {
  const metadataUrl = input.metadataUrl?.trim()
  if (metadataUrl) {
    const answer = await service.outside.call(metadataUrl).catch((error) => {
      if (error instanceof OutgoingRequestError) throw invalidInputError(error.message, 'metadataUrl')
      throw error
    })
    if (answer.status !== 200)
      throw invalidInputError(`The metadata URL answers with an error (${answer.status})`, 'metadataUrl')
    return { ...parseMetadata(service, answer.text), metadataUrl }
  }
  if (input.metadataXml?.trim()) return { ...parseMetadata(service, input.metadataXml), metadataUrl: null }

  const idpEntityId = input.idpEntityId?.trim()
  if (!idpEntityId) throw invalidInputError('Enter the IdP Entity ID', 'idpEntityId')
  const certificates = parseCertificates(input.certificate ?? '')
  if (certificates.length === 0) throw invalidInputError('Add the signing certificate', 'certificate')
  return { idpEntityId, ssoUrl: validateLoginUrl(service, input.ssoUrl), certificates, metadataUrl: null }
}

function parseMetadata(service: Service, xml: string): Omit<IdpConnection, 'metadataUrl'> {
  if (hasDoctype(xml)) throw invalidInputError("The metadata can't contain a DOCTYPE")
  const root = parseExternalXml(xml)
  if (!root) throw invalidInputError("That isn't an identity provider's metadata")
  // The metadata may list several services. Accept them if exactly one is an identity provider.
  const entities =
    root.localName === 'EntitiesDescriptor' ? childrenOf(root, METADATA, 'EntityDescriptor') : [root]
  const [found, ...more] = entities.flatMap((entity) =>
    childrenOf(entity, METADATA, 'IDPSSODescriptor').map((idp) => ({ entity, idp })),
  )
  if (!found || more.length > 0) throw invalidInputError("That isn't the metadata of one identity provider")
  const { entity, idp } = found
  const idpEntityId = entity.getAttribute('entityID')?.trim()
  if (!idpEntityId) throw invalidInputError('The metadata has no entityID')
  const page = childrenOf(idp, METADATA, 'SingleSignOnService').find(
    (each) => each.getAttribute('Binding') === REDIRECT,
  )
  if (!page) throw invalidInputError('The metadata has no SSO service with the HTTP-Redirect binding')
  const certificates = childrenOf(idp, METADATA, 'KeyDescriptor')
    // A key without the attribute `use` is for both signing and encryption.
    .filter((key) => key.getAttribute('use') !== 'encryption')
    .flatMap((key) => [...Array.from(key.getElementsByTagNameNS(SIGNATURES, 'X509Certificate'))])
    .flatMap((each) => parseCertificates(each.textContent ?? ''))
  if (certificates.length === 0) throw invalidInputError('The metadata has no signing certificate')
  return { idpEntityId, ssoUrl: validateLoginUrl(service, page.getAttribute('Location')), certificates }
}

/** Returns the URL of an identity provider's login page. HTTP is only accepted if local servers are allowed. */
function validateLoginUrl({ settings }: Service, text: string | null | undefined): string {
  const address = text?.trim() ?? ''
  const { protocol } = URL.canParse(address) ? new URL(address) : { protocol: '' }
  if (protocol === 'https:' || (settings.local && protocol === 'http:')) return address
  throw invalidInputError('The IdP SSO Target URL must start with https://', 'ssoUrl')
}

/**
 * Parses certificates in PEM format. Also accepts a single certificate without the PEM header, as metadata contains it.
 */
function parseCertificates(text: string): IdpCertificate[] {
  const blocks = text.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? [text]
  return blocks.flatMap((block) => {
    const letters = block.replace(/-----[^-]+-----|\s/g, '')
    if (!letters) return []
    try {
      const certificate = new X509Certificate(Buffer.from(letters, 'base64'))
      return {
        sha256: certificate.fingerprint256,
        subject: certificate.subject.split('\n').join(', '),
        notAfter: Date.parse(certificate.validTo),
        pem: certificate.toString(),
      }
    } catch {
      throw invalidInputError("The signing certificate can't be read", 'certificate')
    }
  })
}
