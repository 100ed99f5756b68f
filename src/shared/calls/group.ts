/**
 * A group of calls from pages to the main process is one table: who may, what each call takes, what it answers. The
 * page's members, main's check and the types of the functions that answer follow it.
 */
import type { CallKind, CallNames, Role } from '../wire.ts'
import type { Given, Shape } from './args.ts'

/** A type that a table names for its readers; nothing of it is there at run time. */
export interface Typed<T> {
  readonly of?: () => T
}
export const type = <T>(): Typed<T> => ({})

export interface Call {
  readonly takes?: Shape
  /** Without it the caller only learns that it is done, or why it isn't. */
  readonly answers?: Typed<unknown>
  /** Nobody waits for an answer, nor hears of a refusal. */
  readonly note?: true
  /** Where not the whole group's pages may. */
  readonly from?: readonly Role[]
}
/** What main tells pages unasked. Its name begins with "on". */
export interface Event {
  readonly tells: Typed<unknown>
  readonly from?: readonly Role[]
}
export interface Group {
  /** Of the member of `window.quorix` that holds it. */
  readonly name: string
  readonly from: readonly Role[]
  readonly calls: Readonly<Record<string, Call | Event>>
}
export const group = <N extends string, R extends Role, C extends Group['calls']>(
  name: N,
  from: readonly R[],
  calls: C,
) => ({ name, from, calls })

type TypeOf<T> = T extends Typed<infer Of> ? Of : never
/** What a call's page gives and its function gets. */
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

/** The group as a page of the role has it. */
export type CallsOf<G extends Group, R extends Role = G['from'][number]> = {
  [N in keyof G['calls'] as Allowed<G['calls'][N], R> extends never ? never : N]: Member<G['calls'][N]>
}

const kindOf = (call: Call | Event): CallKind => ('tells' in call ? 'event' : call.note ? 'note' : 'call')

/** All that a page has to know of the groups: which members there are for its role. */
export function namesFor(role: Role, groups: readonly Group[]): CallNames {
  const names: CallNames = {}
  for (const { name, from, calls } of groups) {
    const own = Object.entries(calls).filter(([, call]) => (call.from ?? from).includes(role))
    if (own.length > 0) names[name] = Object.fromEntries(own.map(([each, call]) => [each, kindOf(call)]))
  }
  return names
}
