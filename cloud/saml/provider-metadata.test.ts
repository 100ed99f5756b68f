/*
 * Checks how metadata and single fields become a connection, without a network or a database. The
 * small builders make XML from parts, so that each case leaves out or spoils one part of otherwise
 * complete metadata. `read` passes the input through `loadConnectionExtension` and returns what
 * the resulting function has put on an empty context.
 */
import { expect, it } from 'vitest'
import type { IdpInput } from '../../src/shared/cloud/orgs/identity-records.ts'
import type { OrgContext } from '../../src/shared/cloud/orgs/org-context.ts'
import type { Service } from '../service.ts'
import { EXAMPLE_IDP } from '../testing/example-provider.ts'
import { loadConnectionExtension } from './provider-metadata.ts'

/**
 * The signature elements have their own prefix `d`, and line breaks surround the certificate, so
 * the lookup by namespace and the removal of whitespace are tested too.
 */
const key = (use = 'signing', certificate: string = EXAMPLE_IDP.certificate) =>
  `<KeyDescriptor use="${use}"><d:KeyInfo><d:X509Data><d:X509Certificate>
  ${certificate}
  </d:X509Certificate></d:X509Data></d:KeyInfo></KeyDescriptor>`
/**
 * `&amp;` in the XML has to come out as a plain `&` in the login URL.
 */
const page = (binding = 'Redirect', at = 'https://idp.test/sso?a=1&amp;b=2') =>
  `<SingleSignOnService Location="${at}" Binding="urn:oasis:names:tc:SAML:2.0:bindings:HTTP-${binding}"/>`
const metadata = (inside: string, name = 'entityID="https://idp.test/"') =>
  `<?xml version="1.0"?><EntityDescriptor xmlns="urn:oasis:names:tc:SAML:2.0:metadata"
    xmlns:d="http://www.w3.org/2000/09/xmldsig#" ${name}><IDPSSODescriptor>${inside}</IDPSSODescriptor></EntityDescriptor>`

async function read(input: Partial<IdpInput>) {
  const orgContext = {} as OrgContext
  // The service has nothing but `settings`, which is enough as long as no case gives a metadata
  // URL. With `local` false, plain http is refused.
  const add = await loadConnectionExtension({ settings: { local: false } } as Service, {
    provider: 'other',
    ...input,
  })
  add(orgContext)
  return orgContext.connection
}

it('reads a provider’s login page and signing certificates from its metadata or from single fields', async () => {
  // The encryption key holds text that is no certificate, and the POST page comes first. The test
  // would fail if either were read instead of skipped.
  const metadataXml = metadata(
    key('encryption', 'unread') + page('POST', 'https://idp.test/post') + page() + key(),
  )
  const connection = {
    idpEntityId: 'https://idp.test/',
    ssoUrl: 'https://idp.test/sso?a=1&b=2',
    metadataUrl: null,
  }
  expect(await read({ metadataXml })).toMatchObject({
    ...connection,
    certificates: [{ subject: 'CN=idp.example.com' }],
  })
  const { idpEntityId, ssoUrl, certificate } = EXAMPLE_IDP
  const pem = `-----BEGIN CERTIFICATE-----\n${certificate}\n-----END CERTIFICATE-----\n`
  // The same certificate twice gives two entries: blocks are counted, and duplicates stay.
  const typed = await read({ idpEntityId, ssoUrl, certificate: pem + pem })
  expect(typed?.certificates).toHaveLength(2)
})

// Each message is part of the expected error, which ties a case to its own check and not just to
// some refusal.
it.each<[name: string, input: Partial<IdpInput>, message: string]>([
  ['entities', { metadataXml: `<!DOCTYPE a>${metadata(page() + key())}` }, "can't contain a DOCTYPE"],
  ['no XML', { metadataXml: 'https://idp.test/' }, "isn't an identity provider's metadata"],
  ['no name', { metadataXml: metadata(page() + key(), '') }, 'no entityID'],
  ['forms only', { metadataXml: metadata(page('POST') + key()) }, 'no SSO service with the HTTP-Redirect'],
  [
    'a script',
    { metadataXml: metadata(page('Redirect', 'javascript:a()') + key()) },
    'must start with https://',
  ],
  ['no key', { metadataXml: metadata(page() + key('encryption')) }, 'no signing certificate'],
  ['a broken key', { metadataXml: metadata(page() + key('signing', 'AAAA')) }, "certificate can't be read"],
  ['plain http', { ...EXAMPLE_IDP, ssoUrl: 'http://idp.test/' }, 'must start with https://'],
])('refuses a provider with %s', async (_, input, message) => {
  await expect(read(input)).rejects.toThrow(message)
})
