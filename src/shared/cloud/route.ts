import type { Static, TSchema } from 'typebox'
import type { PlanTokenScope } from './governance.ts'
import type { RateKind, TOKEN_SCOPES } from './limits.ts'

/**
 * Who may call. `guest` and `viewer` let guest tokens in (`viewer`: of a file with an open link), the others
 * answer them with login_required. `developer` edits the file, or sees it from a seat for developers. `manager` manages
 * the file: today its owner.
 */
export type Who =
  'anybody' | 'guest' | 'account' | 'viewer' | 'developer' | 'editor' | 'manager' | 'owner' | 'operator'

export interface Route {
  who: Who
  query?: TSchema
  /** A shape of JSON, a page's form with the shape of its fields, or bytes of this many at most. */
  body?: TSchema | { form: TSchema } | { bytes: number }
  /** A shape of JSON, or what else comes back. */
  answer: TSchema | 'bytes' | 'page'
  /** Needs an account, though guests may see the file. */
  account?: true
  /** Answers people of an organisation who haven't met its rules yet: it is how they do, or how an admin changes them. */
  beforeGates?: true
  /** Answers those who lack the link's password too. */
  withoutPass?: true
  /** For programs: takes an account's token with this scope instead of a session. */
  scope?: (typeof TOKEN_SCOPES)[number]
  /** For an organisation's programs: takes its own token with this scope. */
  plan?: PlanTokenScope
  /** Answers people who may only play the file's prototype, too: whatever doesn't say so is closed to them. */
  forPlayers?: true
  /** Branches have none of their own: it is about their main file then. */
  ofMain?: true
  /** Runs in the line of the file's room: frames read before it commit first. */
  inRoom?: true
  /** A form that other websites send: it proves itself where it comes from. */
  fromElsewhere?: true
  /** Answered where the file's room is open: by the process that has it, if there are several. */
  atRoom?: true
  /** Takes JSON of up to so many bytes, more than others. */
  json?: number
  /** In JSON that is larger than others', so many values instead of `COUNTS.values`. */
  values?: number
  /** Its bytes wait in memory until all are there. */
  held?: true
  /** Counted by another limit than the API's. */
  rate?: RateKind
}

/** The names in "/files/:key/versions/:id", as an object of texts. */
export type Names<Path extends string> = Path extends `${string}:${infer Name}/${infer Rest}`
  ? Record<Name, string> & Names<`/${Rest}`>
  : Path extends `${string}:${infer Name}`
    ? Record<Name, string>
    : unknown

/** Undefined for bytes, pages and nothing. */
export type ShapeOf<S> = S extends string | undefined | { bytes: number }
  ? undefined
  : S extends { form: infer F extends TSchema }
    ? Static<F>
    : S extends TSchema
      ? Static<S>
      : undefined
