import type { CloudClient } from '../client.ts'

/** The signed-in person's own second factor, of the family "governance". */
export const twoFactorRepository = (client: CloudClient) => ({
  twoFactor: () => client.call('GET /me/two-factor', {}),
  setupTwoFactor: () => client.call('POST /me/two-factor/setup', {}),
  enableTwoFactor: (code: unknown) =>
    client.call('POST /me/two-factor/enable', { body: { code: String(code) } }),
  regenerateRecoveryCodes: (code: unknown) =>
    client.call('POST /me/two-factor/recovery-codes', { body: { code: String(code) } }),
  disableTwoFactor: async (code: unknown) =>
    void (await client.call('DELETE /me/two-factor', { body: { code: String(code) } })),
})
