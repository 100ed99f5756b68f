/** What both command-line agents share: a process that is asked once, and the picture that it leaves somewhere. */
import type { ChildProcess, SpawnOptions } from 'node:child_process'
import { readdir, readFile, realpath, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, sep } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import { AiError, cancelled, classify } from '../../../shared/ai/errors.ts'
import { LineSplitter } from '../cli/lines.ts'
import { answerOf, type ImageAnswer } from './job.ts'

export type Spawn = (program: string, args: readonly string[], options: SpawnOptions) => ChildProcess

export interface ProgramOptions {
  /** The executable. */
  path: string
  spawn: Spawn
  env: NodeJS.ProcessEnv
  /** The run's own folder. */
  cwd: string
  /** The user's. */
  home: string
  /** Told of each process that works in the folder: it can go once they have ended. */
  uses?(ended: Promise<void>): void
}

const IMAGE_FILE = /\.(png|jpe?g|webp)$/i
const STDERR_KEPT = 4000
const KILL_AFTER_MS = 3000
/** File systems that round their times may date a file before the start. */
const SLACK_MS = 1000

export interface Ended {
  code: number | null
  stderr: string
}

/** Runs the program and reads each of its lines that holds an object. Fails at once when the job is cancelled. */
export function runProgram(
  { path, spawn, env, cwd, uses }: ProgramOptions,
  args: readonly string[],
  {
    label,
    signal,
    onLine,
  }: { label: string; signal: AbortSignal; onLine: (line: Record<string, unknown>) => void },
): Promise<Ended> {
  const stopped = () => (signal.reason instanceof AiError ? signal.reason : cancelled())
  if (signal.aborted) return Promise.reject(stopped())
  return new Promise((done, fail) => {
    let child: ChildProcess
    try {
      child = spawn(path, args, { cwd, env, stdio: ['pipe', 'pipe', 'pipe'] })
    } catch (error) {
      return fail(new AiError('no-provider', `${label} couldn't start: ${(error as Error).message}`))
    }
    let stderr = ''
    let kill: NodeJS.Timeout | undefined
    const decoder = new StringDecoder('utf8')
    const lines = new LineSplitter()
    const abort = () => {
      child.kill('SIGINT')
      kill = setTimeout(() => child.kill('SIGKILL'), KILL_AFTER_MS)
      kill.unref()
      fail(stopped())
    }
    signal.addEventListener('abort', abort, { once: true })
    child.stdin?.on('error', () => {})
    child.stdin?.end()
    child.stdout?.on('data', (chunk: Buffer) => lines.push(decoder.write(chunk)).forEach(onLine))
    child.stderr?.on('data', (chunk: Buffer) => {
      stderr = (stderr + chunk.toString()).slice(-STDERR_KEPT)
    })
    uses?.(
      new Promise((free) => {
        const end = () => {
          clearTimeout(kill)
          signal.removeEventListener('abort', abort)
          free()
        }
        child.on('error', (error) => {
          fail(new AiError('no-provider', `${label}: ${error.message}`))
          end()
        })
        child.on('close', (code) => {
          if (!signal.aborted) lines.push(`${decoder.end()}\n`).forEach(onLine)
          done({ code, stderr })
          end()
        })
      }),
    )
  })
}

const changedSince = async (path: string, since: number): Promise<number | null> => {
  const found = await stat(path).catch(() => null)
  return found?.isFile() && found.mtimeMs >= since - SLACK_MS ? found.mtimeMs : null
}

/** Pictures that changed since then, the newest first, as many folders down as said. */
export async function newImages(folder: string, since: number, depth = 0): Promise<string[]> {
  const found: { path: string; at: number }[] = []
  const visit = async (where: string, left: number) => {
    for (const entry of await readdir(where, { withFileTypes: true }).catch(() => [])) {
      const path = join(where, entry.name)
      if (entry.isDirectory() && left > 0) await visit(path, left - 1)
      const at = IMAGE_FILE.test(entry.name) ? await changedSince(path, since) : null
      if (at !== null) found.push({ path, at })
    }
  }
  await visit(folder, depth)
  return found.sort((a, b) => b.at - a.at).map(({ path }) => path)
}

/**
 * The first of the files that is a picture. An agent can be talked into naming any file, so that only those count that
 * lie, with all links followed, where it works or where programs keep what passes.
 */
export async function firstPicture(
  paths: readonly string[],
  { since, within, model }: { since: number; within: readonly string[]; model?: string },
): Promise<ImageAnswer | null> {
  const folders = await Promise.all(
    [...within, tmpdir(), '/tmp'].map((folder) => realpath(folder).catch(() => null)),
  )
  for (const path of paths) {
    const real = await realpath(path).catch(() => null)
    if (!real || !folders.some((folder) => folder && real.startsWith(folder + sep))) continue
    if ((await changedSince(real, since)) === null) continue
    const answer = answerOf(await readFile(real).catch(() => new Uint8Array(0)), model)
    if (answer) return answer
  }
  return null
}

/** Absolute paths of pictures in what an agent said, the last one first. */
export const pathsIn = (text: string): string[] =>
  [...text.matchAll(/\/[^"'`\s]+?\.(?:png|jpe?g|webp)(?![\w.])/gi)].map(([path]) => path).reverse()

/** What a process that left no picture says of it. */
export function exitError(label: string, { code, stderr }: Ended): AiError | null {
  if (code === 0) return null
  const tail = stderr.trim().split('\n').slice(-2).join(' ').trim()
  return classify(`${label} exited (${code})${tail ? `: ${tail}` : ''}`.slice(0, 400))
}

/** A text, or the message of an object. */
export const textOf = (value: unknown): string => {
  if (typeof value === 'string') return value
  const { message } = (value ?? {}) as { message?: unknown }
  return typeof message === 'string' ? message : ''
}

/** The user's words between marks of ours can't end them. */
export const quotable = (prompt: string): string => prompt.replace(/<\/?\s*prompt\s*>/gi, '')
