import type { CliPlan, CliSpec, CliTurn } from './spec.ts'

/** Of one argument, with the zero behind it. */
const LINUX_ARGUMENT = 131_071
/** Of the whole line, quotes included. */
const WINDOWS_LINE = 32_767
/** Of all arguments and the environment; other systems allow more. */
const MAC_ALL = 900_000

/** Whether the system starts no program with these. */
export function tooLong(args: readonly string[], system: NodeJS.Platform = process.platform): boolean {
  if (system === 'win32') return args.reduce((sum, each) => sum + each.length + 3, 0) > WINDOWS_LINE - 1000
  const bytes = args.map((each) => Buffer.byteLength(each))
  return system === 'linux'
    ? bytes.some((each) => each > LINUX_ARGUMENT)
    : bytes.reduce((sum, each) => sum + each, 0) > MAC_ALL
}

/** A chat leaves out its oldest messages until the program can be started. Null when the new one alone is too long. */
export function planThatFits(
  spec: CliSpec,
  turn: CliTurn,
  system: NodeJS.Platform = process.platform,
): CliPlan | null {
  for (let { history } = turn.request; ; history = history.slice(1)) {
    const plan = spec.plan({ ...turn, request: { ...turn.request, history } })
    if (!tooLong(plan.args, system)) return plan
    if (history.length === 0) return null
  }
}
