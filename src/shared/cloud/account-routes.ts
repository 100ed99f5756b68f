import { Type } from 'typebox'
import { QUOTAS, type QuotaKind, SIGNUP_MODES, SIZES } from './limits.ts'
import {
  Account,
  Count,
  Email,
  Nothing,
  OneOf,
  OrNull,
  Profile,
  Scope,
  Session,
  SessionActivity,
  SessionRow,
  SignupSettings,
  SpendGuard,
  Text,
  TokenDays,
  TokenInfo,
  User,
} from './records.ts'
import type { Route } from './route.ts'

/**
 * Determines where the browser goes after a login. Every login page and form passes these parameters on, until the
 * service creates the one-time code that the application exchanges for a session.
 */
const Flow = Type.Object({
  /** Port on 127.0.0.1 on which the application waits for the one-time code. */
  port: Type.Optional(Type.String({ pattern: '^[1-9]\\d{0,4}$' })),
  /** Returns to the application by opening a link with the application's own URL scheme. */
  callback: Type.Optional(OneOf('quorix')),
  /** URL of a page to return to, on one of the service's own origins. */
  return: Type.Optional(Text(2000)),
  state: Text(200, 1),
  /**
   * SHA-256 hash of the application's secret verifier, in base64url. `POST /auth/token` checks the verifier.
   */
  challenge: Type.String({ pattern: '^[\\w-]{43}$' }),
  tenant: Type.Optional(Text(64)),
  method: Type.Optional(OneOf('google', 'sso')),
  /** Page to show instead of the login page. */
  show: Type.Optional(OneOf('sign-up', 'forgot')),
})

const Password = Text(200, 8)
const TwoFactorCode = Text(40, 6)
const page = { who: 'anybody', answer: 'page', rate: 'page' } as const

export const accountRoutes = {
  'GET /auth/login': { ...page, query: Flow },
  'POST /auth/password': {
    ...page,
    rate: 'password',
    query: Flow,
    body: { form: Type.Object({ email: Email, password: Text(200, 1) }) },
  },
  'POST /auth/sign-up': {
    ...page,
    query: Flow,
    body: {
      form: Type.Object({
        email: Email,
        password: Password,
        name: Text(100, 1),
        /** Set-up code that the service prints at its first start. It makes the new account an operator. */
        setup: Type.Optional(Text(100)),
      }),
    },
  },
  'POST /auth/second': {
    ...page,
    query: Flow,
    body: { form: Type.Object({ pending: Text(100, 1), code: TwoFactorCode }) },
  },
  'POST /auth/forgot': { ...page, query: Flow, body: { form: Type.Object({ email: Email }) } },
  /** Page for choosing a new password, opened by the link in an email. */
  'GET /auth/reset': { ...page, query: Type.Object({ code: Text(100, 1) }) },
  'POST /auth/reset': {
    ...page,
    body: { form: Type.Object({ code: Text(100, 1), password: Password }) },
  },
  /**
   * Page that confirms an email address, opened by the link in an email. It asks for the password, which only
   * the person who signed up knows.
   */
  'GET /auth/confirm': { ...page, query: Type.Object({ code: Text(100, 1) }) },
  'POST /auth/confirm': {
    ...page,
    body: { form: Type.Object({ code: Text(100, 1), password: Text(200, 1) }) },
  },
  /** Starts single sign-on. The domain of the email address determines the organisation. */
  'POST /auth/sso': { ...page, query: Flow, body: { form: Type.Object({ email: Email }) } },
  /** Metadata of this service, for an organisation's SAML identity provider. */
  'GET /saml/:tenant': { who: 'anybody', answer: 'bytes' },
  /**
   * Starts single sign-on for users who come from their identity provider's page. With `test=1` the login is only
   * tested, and the user isn't logged in.
   */
  'GET /saml/:tenant/start': {
    ...page,
    query: Type.Object({ test: Type.Optional(Type.Literal('1')) }),
  },
  'POST /saml/:tenant/consume': {
    who: 'anybody',
    answer: 'page',
    fromElsewhere: true,
    body: { form: Type.Object({ SAMLResponse: Text(200_000, 1) }) },
  },
  /** Page to which an external login provider returns the user. */
  'GET /auth/oidc': { ...page, query: Type.Record(Type.String(), Type.String()) },

  'POST /auth/token': {
    who: 'anybody',
    rate: 'token',
    body: Type.Object({ code: Text(100, 1), verifier: Text(200, 1) }),
    answer: Session,
  },
  'POST /auth/guest': {
    who: 'anybody',
    rate: 'token',
    answer: Type.Object({ token: Type.String(), user: User }),
  },
  /**
   * Returns which of the given accounts were deleted. Devices ask for this because they aren't notified of a deletion
   * while they are logged out.
   */
  'POST /accounts/deleted': {
    who: 'anybody',
    body: Type.Object({ ids: Type.Array(Text(64), { maxItems: 100 }) }),
    answer: Type.Object({ ids: Type.Array(Type.String()) }),
  },
  'POST /devices': {
    who: 'account',
    body: Type.Object({ installationId: Type.String({ minLength: 16, maxLength: 100 }) }),
    answer: Type.Object({ ordinal: Count }),
  },

  'GET /me': {
    who: 'guest',
    answer: Type.Object({ ...User.properties, session: SessionActivity }),
  },
  /** Deletes the account. `confirm` must be its email address, to prevent accidental deletion. */
  'DELETE /me': { who: 'account', body: Type.Object({ confirm: Text(254) }), answer: Nothing },
  'GET /me/profile': { who: 'account', answer: Profile },
  'PATCH /me/profile': {
    who: 'account',
    body: Type.Partial(
      Type.Object({
        name: Text(100, 1),
        picture: Type.String({
          pattern: '^$|^data:image/(png|jpeg|webp);base64,[A-Za-z0-9+/=]+$',
          maxLength: Math.ceil(SIZES.picture * 1.34) + 40,
        }),
        role: Text(100),
        viewHistory: Type.Boolean(),
        /** Preferences to change. Preferences that aren't listed keep their values. */
        prefs: Type.Record(Text(64), Type.Unknown()),
      }),
    ),
    answer: Profile,
  },
  'GET /me/sessions': { who: 'account', answer: Type.Object({ sessions: Type.Array(SessionRow) }) },
  'DELETE /me/sessions/:id': { who: 'account', answer: Nothing },
  'POST /me/sessions/active': { who: 'account', answer: SessionActivity },
  'DELETE /me/sessions/current': {
    who: 'guest',
    query: Type.Object({ reason: Type.Optional(Text(40)) }),
    answer: Nothing,
  },
  'GET /me/tokens': { who: 'account', answer: Type.Object({ tokens: Type.Array(TokenInfo) }) },
  'POST /me/tokens': {
    who: 'account',
    body: Type.Object({
      description: Text(200, 1),
      scopes: Type.Array(Scope, { minItems: 1 }),
      expiresInDays: TokenDays,
    }),
    answer: Type.Object({ token: Type.String(), info: TokenInfo }),
  },
  'DELETE /me/tokens/:id': { who: 'account', answer: Nothing },

  'GET /me/two-factor': {
    who: 'account',
    answer: Type.Object({ enabled: Type.Boolean(), recoveryCodesLeft: Count }),
  },
  'POST /me/two-factor/setup': {
    who: 'account',
    answer: Type.Object({ otpauthUrl: Type.String(), secret: Type.String() }),
  },
  'POST /me/two-factor/enable': {
    who: 'account',
    body: Type.Object({ code: TwoFactorCode }),
    answer: Type.Object({ recoveryCodes: Type.Array(Type.String()) }),
  },
  'POST /me/two-factor/recovery-codes': {
    who: 'account',
    body: Type.Object({ code: TwoFactorCode }),
    answer: Type.Object({ recoveryCodes: Type.Array(Type.String()) }),
  },
  'DELETE /me/two-factor': {
    who: 'account',
    body: Type.Object({ code: TwoFactorCode }),
    answer: Nothing,
  },

  'GET /me/usage': {
    who: 'account',
    answer: Type.Object({
      operator: Type.Boolean(),
      usage: Type.Object({ storageBytes: Count, sharedFiles: Count, previews: Count }),
      limits: Type.Object({ storage_bytes: Count, shared_files: Count, previews: Count }),
    }),
  },
  'GET /operator/settings': { who: 'operator', answer: SignupSettings },
  /** Changes who may sign up. `allow` adds an email address to the allowlist, `disallow` removes one. */
  'PATCH /operator/settings': {
    who: 'operator',
    body: Type.Partial(Type.Object({ signupMode: OneOf(...SIGNUP_MODES), allow: Email, disallow: Email })),
    answer: SignupSettings,
  },
  'GET /operator/spend-guard': { who: 'operator', answer: SpendGuard },
  /** Sets the limit for all data that the server stores. With null, the server determines the limit itself. */
  'PATCH /operator/spend-guard': {
    who: 'operator',
    body: Type.Object({ metric: OneOf('server_storage_bytes'), limit: OrNull(Count) }),
    answer: SpendGuard,
  },
  /** Measures the server's usage again. */
  'POST /operator/spend-guard/check': { who: 'operator', answer: SpendGuard },
  /** Searches accounts by email address or name. `cursor` is the cursor of the previous page. */
  'GET /operator/accounts': {
    who: 'operator',
    query: Type.Object({ text: Type.Optional(Text(200)), cursor: Type.Optional(Text(254)) }),
    answer: Type.Object({ accounts: Type.Array(Account), cursor: OrNull(Type.String()) }),
  },
  /** Sets a limit for one account. With null, the default limit applies again. */
  'POST /operator/accounts/:id/quota': {
    who: 'operator',
    body: Type.Object({ kind: Type.Enum(Object.keys(QUOTAS) as QuotaKind[]), limit: OrNull(Count) }),
    answer: Type.Object({ account: Account }),
  },
  'POST /operator/accounts/:id/suspend': {
    who: 'operator',
    body: Type.Object({ reason: Type.Optional(OrNull(Text(500))) }),
    answer: Type.Object({ account: Account }),
  },
  'POST /operator/accounts/:id/unsuspend': {
    who: 'operator',
    answer: Type.Object({ account: Account }),
  },
} satisfies Record<string, Route>
