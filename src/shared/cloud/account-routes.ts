import { Type } from 'typebox'
import { QUOTAS, type QuotaKind, SIGNUP_MODES, SIZES } from './limits.ts'
import {
  Account,
  Count,
  Email,
  Idle,
  Nothing,
  OneOf,
  OrNull,
  Profile,
  Scope,
  Session,
  SessionRow,
  SignupSettings,
  SpendGuard,
  Text,
  TokenDays,
  TokenInfo,
  User,
} from './records.ts'
import type { Route } from './route.ts'

/** Where a sign-in goes back to. It rides along in the address of every page and form until the code is made. */
const Flow = Type.Object({
  /** A port of 127.0.0.1. */
  port: Type.Optional(Type.String({ pattern: '^[1-9]\\d{0,4}$' })),
  /** The application's own link scheme. */
  callback: Type.Optional(OneOf('quorix')),
  /** A page of one of the service's own origins. */
  return: Type.Optional(Text(2000)),
  state: Text(200, 1),
  /** SHA-256 of the verifier, base64url. */
  challenge: Type.String({ pattern: '^[\\w-]{43}$' }),
  tenant: Type.Optional(Text(64)),
  method: Type.Optional(OneOf('google', 'sso')),
  /** Another page than the one to log in. */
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
        /** Printed at the first start: makes the first account, an operator's. */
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
  /** The page of a letter's link, with a form for the new password. */
  'GET /auth/reset': { ...page, query: Type.Object({ code: Text(100, 1) }) },
  'POST /auth/reset': {
    ...page,
    body: { form: Type.Object({ code: Text(100, 1), password: Password }) },
  },
  /** The page of a letter's link, with a form for the password: only who signed up knows it. */
  'GET /auth/confirm': { ...page, query: Type.Object({ code: Text(100, 1) }) },
  'POST /auth/confirm': {
    ...page,
    body: { form: Type.Object({ code: Text(100, 1), password: Text(200, 1) }) },
  },
  /** Whose single sign-on it is, the address tells. */
  'POST /auth/sso': { ...page, query: Flow, body: { form: Type.Object({ email: Email }) } },
  /** What an organisation's identity provider reads about this service. */
  'GET /saml/:tenant': { who: 'anybody', answer: 'bytes' },
  /** Where people begin who come from the provider's own page. A test logs nobody in. */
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
  /** Where the outside provider comes back to. */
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
  /** Which of these accounts were deleted: a computer that nobody was logged in on wasn't told. */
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
    answer: Type.Object({ ...User.properties, session: Idle }),
  },
  /** `confirm` is the account's address: nobody deletes an account by a slip. */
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
        /** Only the fields to change. */
        prefs: Type.Record(Text(64), Type.Unknown()),
      }),
    ),
    answer: Profile,
  },
  'GET /me/sessions': { who: 'account', answer: Type.Object({ sessions: Type.Array(SessionRow) }) },
  'DELETE /me/sessions/:id': { who: 'account', answer: Nothing },
  'POST /me/sessions/active': { who: 'account', answer: Idle },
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
  /** One change at a time. */
  'PATCH /operator/settings': {
    who: 'operator',
    body: Type.Partial(Type.Object({ signupMode: OneOf(...SIGNUP_MODES), allow: Email, disallow: Email })),
    answer: SignupSettings,
  },
  'GET /operator/spend-guard': { who: 'operator', answer: SpendGuard },
  /** Null goes back to the limit that the server finds by itself. */
  'PATCH /operator/spend-guard': {
    who: 'operator',
    body: Type.Object({ metric: OneOf('server_storage_bytes'), limit: OrNull(Count) }),
    answer: SpendGuard,
  },
  /** Counts anew. */
  'POST /operator/spend-guard/check': { who: 'operator', answer: SpendGuard },
  /** By address or name; the cursor is that of the page before. */
  'GET /operator/accounts': {
    who: 'operator',
    query: Type.Object({ text: Type.Optional(Text(200)), cursor: Type.Optional(Text(254)) }),
    answer: Type.Object({ accounts: Type.Array(Account), cursor: OrNull(Type.String()) }),
  },
  /** Null goes back to everybody's limit. */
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
