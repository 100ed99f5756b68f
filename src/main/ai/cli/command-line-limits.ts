import type { CliPlan, CliSpec, CliTurn } from './spec.ts'

/** Maximum length of a single argument on Linux, in bytes. */
const MAX_LINUX_ARGUMENT = 131_071
/** Maximum length of a whole command line on Windows, in characters. */
const MAX_WINDOWS_LINE = 32_767
/**
 * Maximum length of all arguments on other systems, in bytes. macOS has the lowest limit, which also includes the
 * environment variables.
 */
const MAX_MAC_ARGUMENTS = 900_000

/** Whether the system refuses to start a program with these arguments, because they are too long. */
export function exceedsCommandLineLimit(
  args: readonly string[],
  platform: NodeJS.Platform = process.platform,
): boolean {
  if (platform === 'win32')
    return args.reduce((sum, each) => sum + each.length + 3, 0) > MAX_WINDOWS_LINE - 1000
  const bytes = args.map((each) => Buffer.byteLength(each))
  return platform === 'linux'
    ? bytes.some((each) => each > MAX_LINUX_ARGUMENT)
    : bytes.reduce((sum, each) => sum + each, 0) > MAX_MAC_ARGUMENTS
}

/**
 * Builds a command line that is short enough for the system, by leaving out the oldest messages of the chat. Null if
 * the new message alone is too long.
 */
export function planWithinCommandLineLimit(
  spec: CliSpec,
  turn: CliTurn,
  platform: NodeJS.Platform = process.platform,
): CliPlan | null {
  for (let { history } = turn.request; ; history = history.slice(1)) {
    const plan = spec.plan({ ...turn, request: { ...turn.request, history } })
    if (!exceedsCommandLineLimit(plan.args, platform)) return plan
    if (history.length === 0) return null
  }
}
