import { randomUUID } from 'node:crypto'
import { appendFile, mkdir, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { t } from '../../../shared/i18n/index.ts'
import { planWithinCommandLineLimit } from '../../ai/cli/command-line-limits.ts'
import { deleteTemporaryFiles } from '../../ai/cli/one-shot.ts'
import { runCliProcess } from '../../ai/cli/run-process.ts'
import type { CliSpec } from '../../ai/cli/spec.ts'
import { writeFileAtomically } from '../../fonts/file-access.ts'
import { ATTACHMENTS_DIR, filterValidAttachments } from '../files/attachments.ts'
import { thisDevice } from '../outside-apps/apps.ts'
import { listServerNames } from '../outside-apps/settings-files.ts'
import { cliPath } from '../programs/find-program.ts'
import { endWithDetachedProcesses, spawnInOwnGroup } from '../programs/process-groups.ts'
import { createProgramEnvironment } from '../programs/spawn.ts'
import type { CleanRequest } from './request.ts'
import type { Turn, TurnsHost } from './turn.ts'

/** Runs an agent's program for a chat turn. The turn ends when the program ends. */
export async function runTurnWithProgram(
  host: TurnsHost,
  turn: Turn,
  spec: CliSpec,
  request: CleanRequest,
  createToken: (client: string) => string,
): Promise<void> {
  const { signal, cwd, emit, finish } = turn
  const { label, id } = spec
  const path = await cliPath(spec)
  if (!path) return finish(t("{agent} isn't installed on this computer.", { agent: label }))
  const home = homedir()
  const folder = host.chatFolder(turn.chatId)
  await mkdir(cwd, { recursive: true })
  const [attachments, attachmentsDir, otherServers] = await Promise.all([
    filterValidAttachments(folder, request.attachments),
    realpath(join(folder, ATTACHMENTS_DIR)).catch(() => undefined),
    spec.ownServersOf ? listServerNames(spec.ownServersOf, thisDevice()) : [],
  ])
  // don't start the program or create a token if the user has already stopped the turn
  if (signal.aborted) return
  const plan = planWithinCommandLineLimit(spec, {
    request: { ...request, member: undefined, attachments },
    mcp: { url: host.server!.url!, token: createToken(label) },
    cwd,
    home,
    sessionId: randomUUID(),
    mcpConfigPath: join(cwd, 'mcp.json'),
    otherServers,
    ...(attachmentsDir && { attachmentsDir }),
  })
  if (!plan) return finish(t('This message is too long for {agent}.', { agent: label }))
  const over = (error?: string) => void deleteTemporaryFiles(plan).then(() => finish(error))
  const sawSession = (session: string) => {
    for (const dir of spec.imageDirs?.(session, home) ?? [])
      if (!turn.imageDirs.includes(dir)) turn.imageDirs.push(dir)
  }
  if (request.resume) sawSession(request.resume)
  // only the user can read these files, because they contain the access token
  for (const [name, text] of Object.entries(plan.files ?? {}))
    await writeFileAtomically(resolve(cwd, name), text)
  if (signal.aborted) return over()
  emit({ type: 'status', text: t('Starting {label}…', { label }) })
  const child = runCliProcess({
    spec,
    path,
    plan,
    cwd,
    env: createProgramEnvironment(plan.env),
    spawn: spawnInOwnGroup,
    emit(event) {
      if (event.type === 'session') sawSession(event.resume)
      // after a stop, only the used tokens and the conversation's id still matter
      if (!signal.aborted || event.type === 'usage' || event.type === 'session') emit(event)
    },
    done: over,
    stopped: () => signal.aborted,
    ...createOutputRecorder(`${id}-${turn.id}.ndjson`),
  })
  if (child) turn.interrupt = () => endWithDetachedProcesses(child)
}

/**
 * Saves the program's complete output to a folder, if the environment variable names one. This shows developers what
 * agents really send.
 */
function createOutputRecorder(fileName: string): { raw?(chunk: Buffer): void } {
  const folder = process.env.QUORIX_AGENTS_RECORD
  if (!folder) return {}
  let written: Promise<unknown> = mkdir(folder, { recursive: true })
  return {
    raw(chunk) {
      written = written
        .then(() => appendFile(join(folder, fileName), chunk, { mode: 0o600 }))
        .catch((error) => console.warn('[agents]', error.message))
    },
  }
}
