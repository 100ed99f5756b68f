import type { Static, TSchema } from 'typebox'
import type { PlanTokenScope } from './governance.ts'
import type { RateKind, TOKEN_SCOPES } from './limits.ts'

/**
 * Who may request a route. `guest` and `viewer` admit guests (`viewer` only in files with an open link), all
 * others refuse guests with `login_required`. `developer` requires edit access, or view access and a seat for
 * developers. `manager` manages the file, which currently only its owner does.
 */
export type RouteAccess =
  'anybody' | 'guest' | 'account' | 'viewer' | 'developer' | 'editor' | 'manager' | 'owner' | 'operator'

export interface Route {
  who: RouteAccess
  query?: TSchema
  /**
   * Schema of a JSON body, a web form with the schema of its fields, or binary data with its maximum size in
   * bytes.
   */
  body?: TSchema | { form: TSchema } | { bytes: number }
  /** Schema of the JSON response, or the type of a response that isn't JSON. */
  answer: TSchema | 'bytes' | 'page'
  /** Requires an account, even if guests may view the file. */
  account?: true
  /**
   * Admits people who don't meet the organisation's access rules yet. They need the route to meet a rule, or
   * admins need it to change one.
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
  /** Runs in the queue of the file's room, after all changes that the room received earlier. */
  inRoom?: true
  /**
   * Accepts a form that another website sends, such as an identity provider. The form's content proves where
   * it comes from.
   */
  fromElsewhere?: true
  /** Handled by the process that has the file's room open, if the service runs as several processes. */
  atRoom?: true
  /** Maximum size of the JSON body in bytes, if it is larger than usual. */
  json?: number
  /** Maximum number of values in a large JSON body, instead of `COUNTS.values`. */
  values?: number
  /** The whole body is held in memory before it is processed. */
  held?: true
  /** The request limit that counts for this route, instead of that for the API. */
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
