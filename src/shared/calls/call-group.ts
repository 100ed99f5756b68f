/**
 * Types for tables of calls from pages to the main process. A table defines who may make each call, which arguments the
 * call takes and what it returns. The members of `window.quorix`, the validation of arguments and the handlers' types
 * are derived from the table.
 */
import type { CallKind, CallNames, PageRole } from '../page-messages.ts'
import type { ArgumentShape, ArgumentValues } from './arguments.ts'

/** Stores only a TypeScript type in a table of calls. At run time it is an empty object. */
export interface Typed<T> {
  readonly of?: () => T
}
export const typed = <T>(): Typed<T> => ({})

export interface Call {
  readonly args?: ArgumentShape
  /** Type of the result. Without it, the caller only learns whether the call succeeded. */
  readonly result?: Typed<unknown>
  /** Whether the caller doesn't wait for a response and isn't notified of errors. */
  readonly note?: true
  /** Kinds of pages that may make the call. By default, all pages that may use the group. */
  readonly from?: readonly PageRole[]
}
/** An event that the main process sends to pages. Its name begins with "on". */
export interface MainEvent {
  readonly event: Typed<unknown>
  readonly from?: readonly PageRole[]
}
export interface CallGroup {
  /** Name of the member of `window.quorix` that has the group's calls. */
  readonly name: string
  readonly from: readonly PageRole[]
  readonly calls: Readonly<Record<string, Call | MainEvent>>
}
export const defineCallGroup = <N extends string, R extends PageRole, C extends CallGroup['calls']>(
  name: N,
  roles: readonly R[],
  calls: C,
) => ({ name, from: roles, calls })

type TypeOf<T> = T extends Typed<infer Of> ? Of : never
export type ArgumentsOf<C> = C extends { args: infer S extends ArgumentShape }
  ? ArgumentValues<S>
  : Record<string, never>
export type ResultOf<C> = C extends { result: infer T } ? TypeOf<T> : void

type Arguments<C> = C extends { args: ArgumentShape }
  ? Record<string, never> extends ArgumentsOf<C>
    ? [given?: ArgumentsOf<C>]
    : [given: ArgumentsOf<C>]
  : []
type Member<C> = C extends { event: infer T }
  ? (listener: (value: TypeOf<T>) => void) => () => void
  : (...given: Arguments<C>) => C extends { note: true } ? void : Promise<ResultOf<C>>

type Allowed<C, R extends PageRole> = C extends { from: readonly (infer Of)[] }
  ? R extends Of
    ? C
    : never
  : C

/** The calls of a group that a page with the role `R` can make. */
export type CallsOf<G extends CallGroup, R extends PageRole = G['from'][number]> = {
  [N in keyof G['calls'] as Allowed<G['calls'][N], R> extends never ? never : N]: Member<G['calls'][N]>
}

const callKindOf = (call: Call | MainEvent): CallKind =>
  'event' in call ? 'event' : call.note ? 'note' : 'call'

/**
 * Returns the names and kinds of all calls that a page with this role may make. Pages need no other information to make
 * the calls.
 */
export function callNamesFor(role: PageRole, groups: readonly CallGroup[]): CallNames {
  const names: CallNames = {}
  for (const { name, from, calls } of groups) {
    const own = Object.entries(calls).filter(([, call]) => (call.from ?? from).includes(role))
    if (own.length > 0) names[name] = Object.fromEntries(own.map(([each, call]) => [each, callKindOf(call)]))
  }
  return names
}
