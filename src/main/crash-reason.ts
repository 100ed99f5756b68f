/**
 * Matches the last line that Node.js prints after an uncaught error, such as "Node.js v20.20.2". The error itself is
 * further up.
 */
const NODE_CRASHED = /^Node\.js v\S+$/
/** Matches an error's first line, such as "Error: Cannot find module …" or "TypeError [ERR_X]: …". */
const ERROR = /^\w*Error(?: \[\w+\])?: \S/

/**
 * Returns why a program crashed, from its error output. Most programs print the reason in their last lines, but Node.js
 * prints it above the stack trace.
 */
export function findCrashReason(stderr: string, maxLines = 1): string {
  const lines = stderr.trim().split('\n')
  const error = NODE_CRASHED.test(lines.at(-1)!) && lines.findLast((line) => ERROR.test(line))
  return error || lines.slice(-maxLines).join(' ')
}
