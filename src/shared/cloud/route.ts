import type { Static, TSchema } from 'typebox'
import type { PlanTokenScope } from './governance.ts'
import type { RateKind, TOKEN_SCOPES } from './limits.ts'

/**
 * Who may request a route:
 * - `anybody`: also without a session
 * - `guest`: guests and accounts
 * - `account`: accounts. Guests get the error `login_required`, as for all values below except `viewer`
 * - `viewer`: users who can view the file, including guests if the file's link is public
 * - `developer`: users who can edit the file, or view it and have a seat for developers
 * - `editor`: users who can edit the file
 * - `manager`: users who manage the file, which currently only its owner does
 * - `owner`: the file's owner
 * - `operator`: operators of the service
 *
 * Roles in an organisation aren't checked here. Its routes declare `account`, and their functions call `requireOrg`.
 */
export type RouteAccess =
  'anybody' | 'guest' | 'account' | 'viewer' | 'developer' | 'editor' | 'manager' | 'owner' | 'operator'

export interface Route {
  who: RouteAccess
  query?: TSchema
  /**
   * The request's body: a schema for JSON, `form` with the schema of a web form's fields, or `bytes` with the maximum
   * size of binary data.
   */
  body?: TSchema | { form: TSchema } | { bytes: number }
  /** Schema of the JSON response, or the type of a response that isn't JSON. */
  answer: TSchema | 'bytes' | 'page'
  /** Requires an account, even if guests may view the file. */
  account?: true
  /**
   * Admits people who don't meet the organisation's access rules yet. They need such routes to meet a rule, for example
   * to accept a policy. Admins also need them to correct a rule that locks them out.
   */
  beforeGates?: true
  /** Admits people who haven't entered the password of the file's link. */
  withoutPass?: true
  /** For external programs: requires an account's access token with this scope instead of a session. */
  scope?: (typeof TOKEN_SCOPES)[number]
  /** For an organisation's programs: requires the organisation's access token with this scope. */
  plan?: PlanTokenScope
  /** Admits people who may only play the file's prototype. Routes without this setting refuse them. */
  forPlayers?: true
  /**
   * For a branch, the request applies to its main file, because branches share its people and link settings.
   */
  ofMain?: true
  /** The request waits until the room (the file's live session) has processed everything that it received earlier. */
  inRoom?: true
  /**
   * Accepts a form that another website sends, such as the login response of an identity provider. The form's content
   * must prove where it comes from.
   */
  fromElsewhere?: true
  /**
   * If the service runs as several processes, the request is forwarded to the process that runs the room (the live
   * session) of the file.
   */
  atRoom?: true
  /** Maximum size of the JSON body in bytes, if it is larger than usual. */
  json?: number
  /** Maximum number of values in a large JSON body, instead of `COUNTS.values`. */
  values?: number
  /** The whole binary body is held in memory. The memory is reserved before the body is read. */
  held?: true
  /** Which of the limits in `RATES` applies to this route. Default: `api`. */
  rate?: RateKind
}

/** The parameters in a path such as "/files/:key/versions/:id", as an object of strings. */
export type PathParams<Path extends string> = Path extends `${string}:${infer Name}/${infer Rest}`
  ? Record<Name, string> & PathParams<`/${Rest}`>
  : Path extends `${string}:${infer Name}`
    ? Record<Name, string>
    : unknown

/**
 * The TypeScript type that a schema or form describes. Undefined for binary data, pages and missing schemas.
 */
export type SchemaType<S> = S extends string | undefined | { bytes: number }
  ? undefined
  : S extends { form: infer F extends TSchema }
    ? Static<F>
    : S extends TSchema
      ? Static<S>
      : undefined
