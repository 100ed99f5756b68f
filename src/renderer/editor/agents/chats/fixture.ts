/*
 * Runs the agents service in a test editor against an api that plays scripts. A message sent
 * through the service arrives in `turn`, which records the request, picks a script and starts it.
 * The script's events go back through the listener that the service registered, and its tool calls
 * go to the service's own `runToolCall`. When the script finishes, a `done` event closes the
 * response.
 */
import type { AnswerMessage } from '../../../../shared/agents/chats.ts'
import type { ConsentRequest } from '../../../../shared/agents/questions.ts'
import type { AgentEvent, AgentTurnRequest, TurnEvent } from '../../../../shared/agents/turns.ts'
import type { EditorController } from '../../controller/controller.ts'
import { createTestEditor } from '../../controller/fixture.ts'
import { AgentsService } from '../service.ts'
import type { ManagerAbilities } from '../studio/abilities.ts'
import type { AgentsApi } from './api.ts'
import { INITIAL } from './state.ts'

const DOCUMENT = {
  nodeChanges: [
    { guid: '0:0', type: 'DOCUMENT' },
    { guid: '0:1', type: 'CANVAS', name: 'Page 1', parentIndex: { guid: '0:0', position: 'a' } },
  ],
}
/**
 * `call` runs a tool and returns its result, and `say` reports an event of the response. The
 * response ends when the returned promise resolves, so a script must await its own work.
 */
export type AgentScript = (
  call: (name: string, args: object) => Promise<unknown>,
  say: (event: AgentEvent) => void,
) => Promise<void>

/**
 * Creates an editor whose agents follow scripts instead of calling a model. `scriptsByPhrase` contains a script for
 * each agent, by a phrase in its prompt.
 */
export async function createScriptedAgents({
  plays: scriptsByPhrase = {},
  abilities,
}: {
  plays?: Record<string, AgentScript>
  abilities?: Partial<ManagerAbilities>
} = {}) {
  const ed = await createTestEditor(DOCUMENT as never)
  const asked: AgentTurnRequest[] = []
  let listener: (event: TurnEvent) => void = () => {}
  let question: (request: ConsentRequest) => void = () => {}
  let script: AgentScript = async () => {}
  // Once set, it applies to all later requests.
  let refusal: string | null = null
  /** Ids of the responses that have ended. They send no more events. */
  const ended = new Set<string>()
  // Only the first end of a response is reported. If `stop` ends it while the script is still
  // running, the script's own end later sends nothing.
  const end = (turnId: string, stopped = false) => {
    if (!ended.has(turnId)) listener({ turnId, event: { type: 'done', stopped } })
    ended.add(turnId)
  }
  const api = {
    async turn(request: AgentTurnRequest) {
      // Recorded before the refusal, so refused requests are listed as well and use up a number:
      // after one refused request, the next response is `t2`.
      asked.push(request)
      if (refusal) throw new Error(refusal)
      const turnId = `t${asked.length}`
      const say = (event: AgentEvent) => {
        if (!ended.has(turnId)) listener({ turnId, event })
      }
      const call = (name: string, args: object) =>
        agents.runToolCall({
          reqId: 1,
          turnId,
          client: 'Claude',
          name,
          args: args as Record<string, unknown>,
        })
      // The first events can arrive before the page knows the id of the response.
      say({ type: 'status', text: 'Starting' })
      // The first phrase found in the prompt wins. Other prompts get the script that was last
      // passed to `ask`.
      const words = Object.keys(scriptsByPhrase).find((each) => request.prompt.includes(each))
      // If the script throws, `end` is skipped and no `done` event is sent.
      const played = (words ? scriptsByPhrase[words]! : script)(call, say).then(() => end(turnId))
      // `ask` waits for `over`, so it waits for its own script but not for those chosen by a
      // phrase.
      if (!words) over = played
      return { turnId }
    },
    stop: async ({ turnId }: { turnId: string }) => end(turnId, true),
    onEvent(listen: typeof listener) {
      listener = listen
      return () => {}
    },
    onConsent(listen: typeof question) {
      question = listen
      return () => {}
    },
    onMcpState: () => () => {},
    onSettings: () => () => {},
    mcp: async () => INITIAL.mcp,
    settings: async () => INITIAL.settings,
    setSettings: async () => INITIAL.settings,
    usage: async () => null,
    answerConsent: () => {},
    detach: async () => {},
    forgetChat: async () => {},
    providers: async () => [
      { id: 'claude-code', kind: 'claude-code', label: 'Claude', available: true, models: ['sonnet'] },
    ],
  }
  // Starts out resolved, so that `ask` has nothing to wait for if a request is refused before any
  // script has run.
  let over = Promise.resolve()
  const agents = new AgentsService(ed as EditorController, api as unknown as AgentsApi, abilities)
  await agents.refreshProviders()
  return {
    ed,
    agents,
    asked,
    // Looks up `question` at the time of the call, because `onConsent` replaces it. Returning the
    // variable itself would fix whichever function it held at that moment.
    question: (request: ConsentRequest) => question(request),
    refuse: (reason: string) => {
      refusal = reason
    },
    async ask(text: string, step: AgentScript) {
      // Must be set before sending, because `turn` reads it when the request arrives.
      script = step
      await agents.send(text)
      await over
      return agents.currentChat()!.messages.at(-1) as AnswerMessage
    },
  }
}
export const createFrameByCall = async (call: Parameters<AgentScript>[0], name: string): Promise<string> => {
  const { content } = (await call('create_nodes', { nodes: [{ type: 'FRAME', name }] })) as {
    content: { text: string }[]
  }
  // The tool's result holds JSON as text in its first content item. The id is that of the first
  // created node, here the frame.
  return JSON.parse(content[0]!.text).created[0].id
}
