/** Runs command-line agents that create images, and finds the image that they have saved. */
import type { ChildProcess, SpawnOptions } from 'node:child_process'
import { readdir, readFile, realpath, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, sep } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import { AiError, classifyProviderError, createCancelledError } from '../../../shared/ai/errors.ts'
import { JsonLineParser } from '../cli/line-splitter.ts'
import { createImageAnswer, type ImageAnswer } from './job.ts'

export type Spawn = (program: string, args: readonly string[], options: SpawnOptions) => ChildProcess

export interface ProgramOptions {
  /** Path of the program. */
  path: string
  spawn: Spawn
  env: NodeJS.ProcessEnv
  /** Working directory, which only this run uses. */
  cwd: string
  /** The user's home folder. */
  home: string
  /**
   * Called for each process that uses the working directory, with a promise that resolves when the process has ended.
   * The folder must not be deleted before that.
   */
  uses?(ended: Promise<void>): void
}

const IMAGE_FILE = /\.(png|jpe?g|webp)$/i
const STDERR_KEPT = 4000
const KILL_AFTER_MS = 3000
/**
 * Tolerance when looking for new files, in ms. Some file systems round times, so a file may seem to be older than the
 * run that has created it.
 */
const SLACK_MS = 1000

export interface Ended {
  code: number | null
  stderr: string
}

/**
 * Runs a program and calls `onLine` with each line of its output that is a JSON object. Rejects at once if the job is
 * cancelled.
 */
export function runProgram(
  { path, spawn, env, cwd, uses }: ProgramOptions,
  args: readonly string[],
  {
    label,
    signal,
    onLine,
  }: { label: string; signal: AbortSignal; onLine: (line: Record<string, unknown>) => void },
): Promise<Ended> {
  const stopped = () => (signal.reason instanceof AiError ? signal.reason : createCancelledError())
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
    const lines = new JsonLineParser()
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

const changeTimeSince = async (path: string, since: number): Promise<number | null> => {
  const found = await stat(path).catch(() => null)
  return found?.isFile() && found.mtimeMs >= since - SLACK_MS ? found.mtimeMs : null
}

/**
 * Returns the images in a folder that have changed since a time, the newest first. `maxDepth` is the number of levels
 * of subfolders to search.
 */
export async function findNewImages(
  folder: string,
  modifiedSinceMs: number,
  maxDepth = 0,
): Promise<string[]> {
  const found: { path: string; at: number }[] = []
  const visit = async (where: string, left: number) => {
    for (const entry of await readdir(where, { withFileTypes: true }).catch(() => [])) {
      const path = join(where, entry.name)
      if (entry.isDirectory() && left > 0) await visit(path, left - 1)
      const at = IMAGE_FILE.test(entry.name) ? await changeTimeSince(path, modifiedSinceMs) : null
      if (at !== null) found.push({ path, at })
    }
  }
  await visit(folder, maxDepth)
  return found.sort((a, b) => b.at - a.at).map(({ path }) => path)
}

/**
 * Returns the first of the files that is a new image. A misled agent can name any file of the user, so a file counts
 * only if it really is in one of the given folders or in a folder for temporary files.
 */
export async function readFirstNewImage(
  paths: readonly string[],
  { since, within, model }: { since: number; within: readonly string[]; model?: string },
): Promise<ImageAnswer | null> {
  const folders = await Promise.all(
    [...within, tmpdir(), '/tmp'].map((folder) => realpath(folder).catch(() => null)),
  )
  for (const path of paths) {
    const real = await realpath(path).catch(() => null)
    if (!real || !folders.some((folder) => folder && real.startsWith(folder + sep))) continue
    if ((await changeTimeSince(real, since)) === null) continue
    const answer = createImageAnswer(await readFile(real).catch(() => new Uint8Array(0)), model)
    if (answer) return answer
  }
  return null
}

/** Returns the absolute paths of images in an agent's text, the last one first. */
export const findAbsoluteImagePaths = (text: string): string[] =>
  [...text.matchAll(/\/[^"'`\s]+?\.(?:png|jpe?g|webp)(?![\w.])/gi)].map(([path]) => path).reverse()

/** Creates the error for a program that has ended without an image. Null if its exit code is 0. */
export function createExitError(label: string, { code, stderr }: Ended): AiError | null {
  if (code === 0) return null
  const tail = stderr.trim().split('\n').slice(-2).join(' ').trim()
  return classifyProviderError(`${label} exited (${code})${tail ? `: ${tail}` : ''}`.slice(0, 400))
}

/** Returns an error's text. `value` is the text itself, or an object with a message. */
export const errorTextOf = (value: unknown): string => {
  if (typeof value === 'string') return value
  const { message } = (value ?? {}) as { message?: unknown }
  return typeof message === 'string' ? message : ''
}

/**
 * Removes prompt tags from the user's text. The prompt encloses this text in such tags, so one inside the text could
 * end it early.
 */
export const withoutPromptTags = (prompt: string): string => prompt.replace(/<\/?\s*prompt\s*>/gi, '')
