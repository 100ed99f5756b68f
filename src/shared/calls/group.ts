/**
 * Types for tables of calls from pages to the main process. A table says who may make each call, what it takes and what
 * it returns. The members of `window.quorix`, the check of the arguments and the handlers' types are derived from it.
 */
import type { CallKind, CallNames, Role } from '../wire.ts'
import type { Given, Shape } from './args.ts'

/** Carries a type in a table of calls. It has no content at run time. */
export interface Typed<T> {
  readonly of?: () => T
}
export const type = <T>(): Typed<T> => ({})

export interface Call {
  readonly takes?: Shape
  /** Type of the result. Without it, the caller only learns whether the call succeeded. */
  readonly answers?: Typed<unknown>
  /** Whether the caller doesn't wait for a response and isn't notified of errors. */
  readonly note?: true
  /** Kinds of pages that may make the call, if not all of the group's. */
  readonly from?: readonly Role[]
}
/** An event that the main process sends to pages. Its name begins with "on". */
export interface Event {
  readonly tells: Typed<unknown>
  readonly from?: readonly Role[]
}
export interface Group {
  /** Name of the member of `window.quorix` that has the group's calls. */
  readonly name: string
  readonly from: readonly Role[]
  readonly calls: Readonly<Record<string, Call | Event>>
}
export const group = <N extends string, R extends Role, C extends Group['calls']>(
  name: N,
  roles: readonly R[],
  calls: C,
) => ({ name, from: roles, calls })

type TypeOf<T> = T extends Typed<infer Of> ? Of : never
/** Type of a call's arguments. */
export type TakenBy<C> = C extends { takes: infer S extends Shape } ? Given<S> : Record<string, never>
export type AnswerOf<C> = C extends { answers: infer T } ? TypeOf<T> : void

type Arguments<C> = C extends { takes: Shape }
  ? Record<string, never> extends TakenBy<C>
    ? [given?: TakenBy<C>]
    : [given: TakenBy<C>]
  : []
type Member<C> = C extends { tells: infer T }
  ? (listener: (value: TypeOf<T>) => void) => () => void
  : (...given: Arguments<C>) => C extends { note: true } ? void : Promise<AnswerOf<C>>

type Allowed<C, R extends Role> = C extends { from: readonly (infer Of)[] } ? (R extends Of ? C : never) : C

/** The calls of a group that a page with the role `R` can make. */
export type CallsOf<G extends Group, R extends Role = G['from'][number]> = {
  [N in keyof G['calls'] as Allowed<G['calls'][N], R> extends never ? never : N]: Member<G['calls'][N]>
}

const callKindOf = (call: Call | Event): CallKind => ('tells' in call ? 'event' : call.note ? 'note' : 'call')

/** Returns the names of all calls that a page with this role may make. Pages need to know nothing else about them. */
export function namesFor(role: Role, groups: readonly Group[]): CallNames {
  const names: CallNames = {}
  for (const { name, from, calls } of groups) {
    const own = Object.entries(calls).filter(([, call]) => (call.from ?? from).includes(role))
    if (own.length > 0) names[name] = Object.fromEntries(own.map(([each, call]) => [each, callKindOf(call)]))
  }
  return names
}
