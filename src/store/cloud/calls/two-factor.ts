/*
 * Maps each two-factor action to one request through the client, which adds the session's token;
 * codes are sent as strings, and disabling resolves to undefined instead of the response's body.
 */
import type { CloudClient } from '../client.ts'

/** Creates the calls with which users manage their own two-factor login. */
export const createTwoFactorRepository = (client: CloudClient) => ({
  twoFactor: () => client.call('GET /me/two-factor', {}),
  setupTwoFactor: () => client.call('POST /me/two-factor/setup', {}),
  enableTwoFactor: (code: unknown) =>
    client.call('POST /me/two-factor/enable', { body: { code: String(code) } }),
  regenerateRecoveryCodes: (code: unknown) =>
    client.call('POST /me/two-factor/recovery-codes', { body: { code: String(code) } }),
  disableTwoFactor: async (code: unknown) =>
    void (await client.call('DELETE /me/two-factor', { body: { code: String(code) } })),
})
