import type { CallKind, CallNames } from '../../shared/page-messages.ts'
import type { MainConnection } from './main-connection.ts'

const MEMBERS: Record<CallKind, (line: MainConnection, channel: string) => unknown> = {
  call: (line, channel) => (given?: unknown) => line.request(channel, given),
  note: (line, channel) => (given?: unknown) => line.notify(channel, given),
  event: (line, channel) => (run: (value: never) => void) => line.onPush(channel, run),
}

/**
 * Creates the functions with which a page calls the main process. `names` lists the calls that this page may make.
 * Their arguments are checked in the main process.
 */
export function createCallFunctions(names: CallNames, connection: MainConnection): Record<string, object> {
  const groups = Object.entries(names).map(([group, calls]) => {
    const members = Object.entries(calls).map(([name, kind]) => [
      name,
      MEMBERS[kind](connection, `${group}:${name}`),
    ])
    return [group, Object.fromEntries(members)]
  })
  return Object.fromEntries(groups)
}
