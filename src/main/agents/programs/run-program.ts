import { mkdir } from 'node:fs/promises'
import type { RunResult } from '../../ai/cli/spec.ts'
import { endGroup, spawnInOwnGroup } from './process-groups.ts'
import { createProgramEnvironment } from './spawn.ts'

/**
 * Runs a short command of an agent's program and returns its output. Never throws; if the program can't be started, the
 * exit code is 1.
 */
export async function runProgram(
  path: string,
  args: readonly string[],
  { cwd, ms = 15_000 }: { cwd: string; ms?: number },
): Promise<RunResult> {
  await mkdir(cwd, { recursive: true })
  return new Promise((done) => {
    const output = { stdout: '', stderr: '' }
    const child = spawnInOwnGroup(path, args, {
      cwd,
      env: createProgramEnvironment(),
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    const timer = setTimeout(() => endGroup(child, 'SIGTERM'), ms).unref()
    const end = (code: number | null) => {
      clearTimeout(timer)
      done({ code: code ?? 1, ...output })
    }
    for (const name of ['stdout', 'stderr'] as const)
      child[name]!.setEncoding('utf8').on('data', (text: string) => {
        output[name] += text
      })
    child.on('error', () => end(1))
    child.on('close', end)
  })
}
