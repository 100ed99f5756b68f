import type { AgentCalls } from '../src/shared/agents/calls.ts'
import type { AgentEvent, TurnEvent } from '../src/shared/agents/turns.ts'
import { type Application, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'

export type Bridge = { agents: AgentCalls }
interface Heard {
  events: TurnEvent[]
  questions: { reqId: number; turnId: string; confirm?: { target: string } }[]
}
type Listening = { heard: Heard }

/**
 * Opens a file in an editor that can send messages to agents, like a chat. The page records all events and questions
 * that it receives from agents.
 */
export async function openEditorWithAgentRecording(
  app: Application,
  fileName: string,
): Promise<EditorControls> {
  const hands = await openEditor(app, fileName)
  await recordAgentEvents(hands)
  return hands
}
export const recordAgentEvents = ({ page }: EditorControls) =>
  page.evaluate(() => {
    const heard: Heard = { events: [], questions: [] }
    ;(window as unknown as Listening).heard = heard
    const { agents } = window.quorix as unknown as Bridge
    agents.onEvent((event) => heard.events.push(event))
    agents.onConsent((question) => heard.questions.push(question as never))
  })
export const sendChatPrompt = ({ page }: EditorControls, prompt: string, turnOptions: object = {}) =>
  page.evaluate(
    async ([words, rest]) => {
      const { agents } = window.quorix as unknown as Bridge
      const known = { chatId: 'c1', providerId: 'claude-code', prompt: words }
      const { turnId } = await agents.turn({ ...known, ...rest })
      // `early` says whether events of this turn arrived before the turn's id was returned. A chat couldn't assign such
      // events to a turn.
      const { events } = (window as unknown as Listening).heard
      return { turnId, early: events.some((event) => event.turnId === turnId) }
    },
    [prompt, turnOptions] as const,
  )
export const readRecordedEvents = ({ page }: EditorControls) =>
  page.evaluate(() => (window as unknown as Listening).heard)
export const eventsOf = async (editor: EditorControls, turnId: string): Promise<AgentEvent[]> =>
  (await readRecordedEvents(editor)).events.filter((each) => each.turnId === turnId).map(({ event }) => event)
const isOver = (events: AgentEvent[]) => events.at(-1)?.type === 'done'
export async function waitForAnswer(editor: EditorControls, turnId: string): Promise<AgentEvent[]> {
  await waitUntil('the end of the answer', async () => isOver(await eventsOf(editor, turnId)))
  return eventsOf(editor, turnId)
}
export const answerTextOf = (events: AgentEvent[]) =>
  events.map((event) => (event.type === 'text' ? event.delta : '')).join('')
export const errorOf = (events: AgentEvent[]) =>
  events.flatMap((event) => (event.type === 'error' ? [event.message] : [])).join('\n')
export const callIn =
  ({ page }: EditorControls) =>
  (name: keyof AgentCalls, given?: object): Promise<unknown> =>
    page.evaluate(
      ([member, value]) =>
        (window.quorix as unknown as { agents: Record<string, (of?: object) => unknown> }).agents[member]!(
          value,
        ),
      [name as string, given] as const,
    )

export const stopTurn = ({ page }: EditorControls, turnId: string) =>
  page.evaluate((id) => (window.quorix as unknown as Bridge).agents.stop({ turnId: id }), turnId)
