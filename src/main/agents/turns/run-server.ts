import { t } from '../../../shared/i18n/index.ts'
import { chooseModel, type ModelServer } from '../../ai/servers/models.ts'
import { runServerTurn } from '../../ai/servers/turn.ts'
import { filterValidAttachments } from '../files/attachments.ts'
import type { CleanRequest } from './request.ts'
import type { Turn, TurnsHost } from './turn.ts'

const CONNECTION_FAILED = /ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|ETIMEDOUT|fetch failed/

/**
 * Runs a chat turn with a model on a server. Its tool calls follow the same rules as those of other agents, but need no
 * access token.
 */
export async function runTurnWithServer(
  host: TurnsHost,
  turn: Turn,
  server: ModelServer & { apiKey?: string },
  request: CleanRequest,
): Promise<void> {
  const { signal, emit, finish, id, fileKey, connectors, role, managerTools, denied } = turn
  const { label, baseUrl, apiKey } = server
  // `signal` already ends the request. This empty function only keeps the turn from ending before the used tokens are
  // reported.
  turn.interrupt = () => {}
  const stopped = new Promise<never>((_, fail) => {
    signal.addEventListener('abort', () => fail(signal.reason), { once: true })
  })
  stopped.catch(() => {})
  const grant = { fileKey, turnId: id, client: label, connectors, role, managerTools, denied }
  const tools = host.server!.createChatToolClient(grant)
  const attachments = await filterValidAttachments(host.chatFolder(turn.chatId), request.attachments)
  try {
    // if the server no longer has the model that the page requests, another one is chosen
    const model = await Promise.race([chooseModel(server, [request.model]), stopped])
    if (!model) return finish(t('Pick a model of {agent} first.', { agent: label }))
    emit({ type: 'status', text: t('Asking {model} on {label}…', { model, label }), model })
    await runServerTurn({
      baseUrl,
      model,
      signal,
      ...(apiKey && { apiKey }),
      request: { ...request, member: undefined, attachments },
      tools: await tools.list(),
      // a tool can run for minutes, so don't wait for it after a stop
      runTool: (name, args) => Promise.race([tools.call(name, args, signal), stopped]),
      emit: (event) => {
        if (!signal.aborted || event.type === 'usage') emit(event)
      },
    })
    finish()
  } catch (error) {
    const { message } = error as Error
    finish(
      CONNECTION_FAILED.test(message)
        ? t('{agent} can’t be reached at {address}. Is it running?', { agent: label, address: baseUrl })
        : `${label}: ${message}`,
    )
  }
}
