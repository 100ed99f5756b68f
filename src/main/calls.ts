/**
 * Receives the calls that pages make to the main process, and sends events to pages. Arguments and roles are checked
 * against the table that defines a group of calls.
 */
import { argumentsSchema, findArgumentProblem } from '../shared/calls/arguments.ts'
import type { ArgumentsOf, Call, CallGroup, MainEvent, ResultOf } from '../shared/calls/call-group.ts'
import type { Channels, View } from './platform/types.ts'

/** Returns a text of 1 to `maxLength` characters, or null for anything else. Longer texts are refused, not cut off. */
export const textUpTo = (value: unknown, maxLength: number): string | null =>
  typeof value === 'string' && value.length >= 1 && value.length <= maxLength ? value : null

export function throwRefusal(channel: string, reason: string): never {
  throw new Error(`${channel}: ${reason}`)
}

type AnsweredCalls<G extends CallGroup> = {
  [N in keyof G['calls'] as G['calls'][N] extends MainEvent ? never : N]: G['calls'][N]
}
/** The functions that handle a group's calls, by the name of the call. */
export type CallHandlers<G extends CallGroup> = {
  [N in keyof AnsweredCalls<G>]: (
    given: ArgumentsOf<AnsweredCalls<G>[N]>,
    view: View,
  ) => ResultOf<AnsweredCalls<G>[N]> | Promise<ResultOf<AnsweredCalls<G>[N]>>
}

/**
 * Registers a handler for each call of a group. Handlers run only for pages whose role may make the call, and receive
 * checked arguments.
 */
export function registerCallHandlers<G extends CallGroup>(
  channels: Channels,
  group: G,
  handlers: CallHandlers<G>,
): void {
  for (const [name, call] of Object.entries(group.calls)) {
    if ('event' in call) continue
    const channel = `${group.name}:${name}`
    const answer = handlers[name as keyof typeof handlers] as (given: unknown, view: View) => unknown
    const check = createArgumentParser(channel, call)
    const run = (view: View, value: unknown) => answer(check(value), view)
    if (call.note) channels.listen(channel, call.from ?? group.from, run)
    else channels.handle(channel, call.from ?? group.from, run)
  }
}

function createArgumentParser(channel: string, { args = {} }: Call) {
  const taken = argumentsSchema(args)
  return (value: unknown): Record<string, unknown> => {
    const given = typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
    const wrong = findArgumentProblem(taken, given)
    if (wrong) throw new Error(`${channel}: ${wrong}`)
    // omit undefined values: when handlers spread the arguments over defaults, undefined would replace a default
    return Object.fromEntries(Object.entries(given).filter(([, each]) => each !== undefined))
  }
}

type EventName<G extends CallGroup> = {
  [N in keyof G['calls']]: G['calls'][N] extends MainEvent ? N : never
}[keyof G['calls']]
type EventValue<E> = E extends { event: { of?: () => infer T } } ? T : never

/** Sends an event to all open pages whose role may receive it. */
export function sendEventToPages<G extends CallGroup, N extends EventName<G> & string>(
  views: readonly View[],
  group: G,
  event: N,
  value: EventValue<G['calls'][N]>,
): void {
  const from = group.calls[event]!.from ?? group.from
  for (const view of views)
    if (from.includes(view.role) && !view.destroyed) view.push(`${group.name}:${event}`, value)
}
