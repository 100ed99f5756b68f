import { t } from '../../../shared/i18n/index.ts'
import { type ModelServer, modelOn } from '../../ai/servers/models.ts'
import { runOpenAiTurn } from '../../ai/servers/turn.ts'
import { turnAttachments } from '../files/attachments.ts'
import type { CleanRequest } from './request.ts'
import type { Turn, TurnsHost } from './turn.ts'

const NOBODY_THERE = /ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|ETIMEDOUT|fetch failed/

/** Lets a model on a server answer. Its calls go by the rules of everybody's, without a token. */
export async function runServer(
  host: TurnsHost,
  turn: Turn,
  server: ModelServer & { apiKey?: string },
  request: CleanRequest,
): Promise<void> {
  const { signal, emit, finish, id, fileKey, connectors, role, managerTools, denied } = turn
  const { label, baseUrl, apiKey } = server
  // the request ends with the signal, and says then what it has used
  turn.interrupt = () => {}
  const stopped = new Promise<never>((_, fail) => {
    signal.addEventListener('abort', () => fail(signal.reason), { once: true })
  })
  stopped.catch(() => {})
  const grant = { fileKey, turnId: id, client: label, connectors, role, managerTools, denied }
  const tools = host.server!.toolsOfChat(grant)
  const attachments = await turnAttachments(host.chatFolder(turn.chatId), request.attachments)
  try {
    // the page may know an older list
    const model = await Promise.race([modelOn(server, [request.model]), stopped])
    if (!model) return finish(t('Pick a model of {agent} first.', { agent: label }))
    emit({ type: 'status', text: t('Asking {model} on {label}…', { model, label }), model })
    await runOpenAiTurn({
      baseUrl,
      model,
      signal,
      ...(apiKey && { apiKey }),
      request: { ...request, member: undefined, attachments },
      tools: await tools.list(),
      // a tool may go on for minutes
      runTool: (name, args) => Promise.race([tools.call(name, args, signal), stopped]),
      emit: (event) => {
        if (!signal.aborted || event.type === 'usage') emit(event)
      },
    })
    finish()
  } catch (error) {
    const { message } = error as Error
    finish(
      NOBODY_THERE.test(message)
        ? t('{agent} can’t be reached at {address}. Is it running?', { agent: label, address: baseUrl })
        : `${label}: ${message}`,
    )
  }
}
