/*
 * Finds out what options a program supports by searching the output of `--help`. The promise of
 * each text is kept by path, so callers that ask at the same time share one run.
 */
import type { ProgramControl } from './one-shot.ts'

const HELP_MS = 8000

const known = new Map<string, Promise<string>>()

/** Whether a program's help text mentions an option. The help text is requested only once per program. */
export async function helpMentions(
  programPath: string,
  flag: string,
  programs: ProgramControl,
): Promise<boolean> {
  const help = known.get(programPath) ?? readHelp(programPath, programs)
  known.set(programPath, help)
  return (await help).includes(flag)
}

/**
 * Never rejects: if the program fails or is ended after `HELP_MS`, the text received so far
 * counts, which may be empty.
 */
const readHelp = (path: string, { spawn, end, env }: ProgramControl): Promise<string> =>
  new Promise((done) => {
    let said = ''
    try {
      const child = spawn(path, ['--help'], { env: env(), stdio: ['ignore', 'pipe', 'pipe'] })
      const timer = setTimeout(() => end(child), HELP_MS)
      for (const stream of [child.stdout, child.stderr])
        stream?.setEncoding('utf8').on('data', (text: string) => {
          said += text
        })
      // A program that can't be started is reported here or by a throw, depending on the cause.
      child.on('error', () => done(said))
      child.on('close', () => {
        clearTimeout(timer)
        done(said)
      })
    } catch {
      done(said)
    }
  })
