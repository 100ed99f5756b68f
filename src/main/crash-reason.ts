/** Node.js ends with its own version, below where the error came from. */
const NODE_CRASHED = /^Node\.js v\S+$/
/** "Error: Cannot find module …", "TypeError [ERR_X]: …" */
const ERROR = /^\w*Error(?: \[\w+\])?: \S/

/** Why a program ended, out of what it wrote: most say it in their last lines. */
export function crashReason(stderr: string, lastLines = 1): string {
  const lines = stderr.trim().split('\n')
  const error = NODE_CRASHED.test(lines.at(-1)!) && lines.findLast((line) => ERROR.test(line))
  return error || lines.slice(-lastLines).join(' ')
}
