/*
 * Turns what an admin gives about an identity provider into an `IdpConnection`, and returns a
 * function that puts it on a `Desk`. A metadata URL, pasted XML and single fields all meet in
 * `connectionFrom`; the first two go on through `readMetadata`, and all three share the checks of
 * `readCertificates` and `pageOf`. Fetching and parsing finish before that function is returned,
 * so bad input rejects the promise and no desk is touched.
 */
import { X509Certificate } from 'node:crypto'
import type { Desk } from '../../src/shared/cloud/orgs/desk.ts'
import type { IdpCertificate, IdpConnection, IdpInput } from '../../src/shared/cloud/orgs/identity-records.ts'
import { OutsideError } from '../engines/outside.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { idpsOf } from './tenants.ts'
import { childrenOf, hasDoctype, readXml } from './xml.ts'

const METADATA = 'urn:oasis:names:tc:SAML:2.0:metadata'
const SIGNATURES = 'http://www.w3.org/2000/09/xmldsig#'
const REDIRECT = 'urn:oasis:names:tc:SAML:2.0:bindings:HTTP-Redirect'

/**
 * `field` names the input that the message belongs to. It stays undefined where the metadata as a
 * whole is at fault.
 */
const invalid = (message: string, field?: string) => new Refusal('invalid', message, { field })

type Add = (desk: Desk) => void
const add =
  (connection: IdpConnection): Add =>
  (desk) => {
    desk.connection = connection
  }

/** What the rules need to know of a provider that an admin sets up. One that gets a name alone isn't asked. */
export const askProvider = async (service: Service, input: Partial<IdpInput>): Promise<Add> =>
  input.provider ? add(await connectionFrom(service, input)) : () => {}

/** What a provider says of itself by now, at the address that it was set up from. */
export async function askProviderAgain(service: Service, org: string, tenantId?: string): Promise<Add> {
  const idps = await idpsOf(service.db, org)
  const idp = tenantId === undefined ? idps[0] : idps.find((each) => each.tenantId === tenantId)
  // A provider that was set up from pasted XML or single fields has null here, so there is nothing
  // to fetch and the desk stays as it is. An unknown tenant ends the same way.
  if (!idp?.metadataUrl) return () => {}
  const connection = await connectionFrom(service, { metadataUrl: idp.metadataUrl })
  // A reload may bring new certificates or a new login page, but must not exchange the provider
  // for another one behind the same URL.
  if (connection.idpEntityId !== idp.idpEntityId)
    throw invalid('Another identity provider is at the metadata URL now')
  return add(connection)
}

/** At the address that an admin typed, in what they pasted, or field by field. */
async function connectionFrom(service: Service, input: Partial<IdpInput>): Promise<IdpConnection> {
  // The order decides if several inputs are filled in: the URL wins over pasted XML, and that wins
  // over single fields. An input of spaces alone counts as empty.
  const metadataUrl = input.metadataUrl?.trim()
  if (metadataUrl) {
    // Only an `OutsideError` becomes a message at the field. Other errors pass through unchanged,
    // so that a bug doesn't look like a mistyped URL.
    const answer = await service.outside.call(metadataUrl).catch((error) => {
      if (error instanceof OutsideError) throw invalid(error.message, 'metadataUrl')
      throw error
    })
    if (answer.status !== 200)
      throw invalid(`The metadata URL answers with an error (${answer.status})`, 'metadataUrl')
    // The URL is kept with the connection, because `askProviderAgain` needs it to reload.
    return { ...readMetadata(service, answer.text), metadataUrl }
  }
  if (input.metadataXml?.trim()) return { ...readMetadata(service, input.metadataXml), metadataUrl: null }

  const idpEntityId = input.idpEntityId?.trim()
  if (!idpEntityId) throw invalid('Enter the IdP Entity ID', 'idpEntityId')
  const certificates = readCertificates(input.certificate ?? '')
  if (certificates.length === 0) throw invalid('Add the signing certificate', 'certificate')
  return { idpEntityId, ssoUrl: pageOf(service, input.ssoUrl), certificates, metadataUrl: null }
}

function readMetadata(service: Service, xml: string): Omit<IdpConnection, 'metadataUrl'> {
  if (hasDoctype(xml)) throw invalid("The metadata can't contain a DOCTYPE")
  const root = readXml(xml)
  if (!root) throw invalid("That isn't an identity provider's metadata")
  // a list of several names the others beside it
  const entities =
    root.localName === 'EntitiesDescriptor' ? childrenOf(root, METADATA, 'EntityDescriptor') : [root]
  // Each pair is one provider role with the entity around it. A list of three entities with one
  // IDPSSODescriptor among them gives one pair and is accepted; none or two are refused, even two
  // within the same entity.
  const [found, ...more] = entities.flatMap((entity) =>
    childrenOf(entity, METADATA, 'IDPSSODescriptor').map((idp) => ({ entity, idp })),
  )
  if (!found || more.length > 0) throw invalid("That isn't the metadata of one identity provider")
  const { entity, idp } = found
  const idpEntityId = entity.getAttribute('entityID')?.trim()
  if (!idpEntityId) throw invalid('The metadata has no entityID')
  const page = childrenOf(idp, METADATA, 'SingleSignOnService').find(
    (each) => each.getAttribute('Binding') === REDIRECT,
  )
  if (!page) throw invalid('The metadata has no SSO service with the HTTP-Redirect binding')
  const certificates = childrenOf(idp, METADATA, 'KeyDescriptor')
    // a key without a use is for everything
    .filter((key) => key.getAttribute('use') !== 'encryption')
    .flatMap((key) => [...Array.from(key.getElementsByTagNameNS(SIGNATURES, 'X509Certificate'))])
    .flatMap((each) => readCertificates(each.textContent ?? ''))
  if (certificates.length === 0) throw invalid('The metadata has no signing certificate')
  return { idpEntityId, ssoUrl: pageOf(service, page.getAttribute('Location')), certificates }
}

/** Where people are sent to log in. */
function pageOf({ settings }: Service, text: string | null | undefined): string {
  const address = text?.trim() ?? ''
  // Text that isn't an absolute URL gets an empty protocol, which fails both comparisons below,
  // just as `javascript:` does.
  const { protocol } = URL.canParse(address) ? new URL(address) : { protocol: '' }
  if (protocol === 'https:' || (settings.local && protocol === 'http:')) return address
  throw invalid('The IdP SSO Target URL must start with https://', 'ssoUrl')
}

/** Certificates in PEM, or the letters of one alone, as metadata has them. */
function readCertificates(text: string): IdpCertificate[] {
  // `[^-]+` can't run past a footer, so two PEM blocks in a row give two matches. Without any
  // header, the whole text is taken as one certificate.
  const blocks = text.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? [text]
  return blocks.flatMap((block) => {
    const letters = block.replace(/-----[^-]+-----|\s/g, '')
    // Empty text gives no certificate instead of an error, so that the callers can say in their
    // own words that one is missing.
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
      throw invalid("The signing certificate can't be read", 'certificate')
    }
  })
}
