/*
 * Feeds the real chat components with fixed data, so that their states can be seen without a
 * running agent. A fake `ChatAgents` object goes into `AgentsContext`, where the components find
 * it, and small builder functions fill in the fields that the samples share. The named records
 * then list one variation per entry, and `AgentSamples` turns each entry into a cell whose caption
 * comes from the entry's name. Adding a variation therefore usually means adding an entry, not
 * markup.
 */
import type {
  AgentChat,
  AnswerMessage,
  CardAnswer,
  QuestionCard,
  StudioTask,
} from '../../../shared/agents/chats.ts'
import { DEFAULT_MANAGER_SETTINGS } from '../../../shared/agents/manager-settings.ts'
import type { ConsentRequest } from '../../../shared/agents/questions.ts'
import { INITIAL } from '../../editor/agents/chats/state.ts'
import { AgentsContext, type ChatAgents } from '../../editor/features/agents/agents-context.ts'
import { AnswerSummary } from '../../editor/features/agents/cards/AnswerSummary.tsx'
import { ManagerCard } from '../../editor/features/agents/cards/ManagerCard.tsx'
import {
  AnsweredLine,
  PermissionCard as Question,
} from '../../editor/features/agents/cards/PermissionCard.tsx'
import { TaskCard } from '../../editor/features/agents/cards/TaskCard.tsx'
import { AgentMessage, UserMessage } from '../../editor/features/agents/chat/Messages.tsx'
import '../../editor/features/agents/chat/chat.css'
import '../../editor/features/agents/panel/panel.css'
import { SampleCell } from '../context.tsx'

/** Sample data for the components of an agent chat: messages, question cards, tasks and requests for permission. */

const PROVIDERS = [
  { id: 'claude-code', label: 'Claude Code' },
  { id: 'codex', label: 'Codex' },
].map((one) => ({ ...one, kind: one.id, available: true, models: [] }))
/**
 * The initial chat state plus two providers. Their ids match the provider ids used by the sample
 * answers and tasks.
 */
const state = { ...INITIAL, providers: PROVIDERS }
const nothing = () => {}

/**
 * Implements the interface without doing any work: actions are empty, and requests resolve to a
 * fixed result such as false, 0 or null.
 */
const agents: ChatAgents = {
  api: null,
  // Returns the same object on each call, which fits a `subscribe` that never announces a change.
  get: () => state,
  subscribe: () => nothing,
  send: async () => false,
  stop: nothing,
  answerConsent: nothing,
  openSetting: nothing,
  undoTurn: () => 0,
  applyTurn: () => 0,
  attachmentPreview: async () => null,
  managerSettings: () => DEFAULT_MANAGER_SETTINGS,
  studio: {
    canManage: true,
    // Openness is encoded in the id of the card. "choice" (`open-1`) and "choice, not answered"
    // (`c5`) both lack an answer, and only this prefix tells them apart.
    isCardOpen: (id) => id.startsWith('open'),
    answerCard: nothing,
    sendSuggestion: nothing,
    stopTask: nothing,
    restartTask: async () => 'This task can’t run again.',
    thumbnail: async () => null,
    frameSize: () => null,
  },
}

/**
 * The ids are referred to below: answers pick 'a' or 'b', and one card disables 'b'.
 */
const options = [
  { id: 'a', label: 'Warm and friendly', detail: 'Round shapes, a photo of the team' },
  { id: 'b', label: 'Calm' },
]
/**
 * `as const` keeps the literal type of `kind`, which would otherwise widen to string and no longer
 * fit `QuestionCard` once spread into the cards.
 */
const choice = { kind: 'choice' as const, question: 'Which tone fits the campaign?', options }
const problems = [
  { id: 'p1', kind: 'contrast', detail: '“Sale” is hard to read' },
  { id: 'p2', kind: 'soft-text', detail: 'The price is blurred' },
]
/**
 * One item with problems and one without, to show both outcomes in a single card. The "review,
 * mending" card names the problem 'p1' in its answer, so that id has to exist here.
 */
const report = {
  briefId: 'b',
  items: [
    { nodeId: '1:1', name: 'Story', ok: false, problems },
    { nodeId: '1:2', name: 'Post', ok: true, problems: [] },
  ],
}
const withAnswer = (answer: CardAnswer) => ({ answer })
/**
 * The keys become captions: `Agents/card/choice, kept` is shown as "card · choice, kept". A slash
 * in a key would be split into another caption part.
 */
const CARDS: Record<string, QuestionCard> = {
  choice: { id: 'open-1', ...choice },
  'choice, kept': { id: 'open-2', ...choice, remember: true, disabled: ['b'] },
  'choice, answered': { id: 'c3', ...choice, ...withAnswer({ optionId: 'a' }) },
  'choice, own words': { id: 'c4', ...choice, ...withAnswer({ text: 'Playful, with a cat' }) },
  'choice, not answered': { id: 'c5', ...choice },
  'follow-ups': { id: 'c6', ...choice, suggestions: true },
  'follow-ups, picked': { id: 'c7', ...choice, suggestions: true, ...withAnswer({ optionId: 'b' }) },
  review: { id: 'open-3', kind: 'review', report },
  'review, mending': { id: 'c8', kind: 'review', report, ...withAnswer({ fix: ['p1'] }) },
  'review, left': { id: 'c9', kind: 'review', report, ...withAnswer({ cancelled: true }) },
  'form, saved': { id: 'c10', kind: 'brand-form', ...withAnswer({ brandId: 'b' }) },
  'form, not answered': { id: 'c11', kind: 'product-form', brandId: 'b' },
}

/**
 * Taken once when the module loads, so all samples share the same times and re-rendering doesn't
 * shift them.
 */
const NOW = Date.now()
/**
 * A span of 64,000 ms, which is 1 minute and 4 seconds.
 */
const BEGUN = { startedAt: NOW - 64_000, endedAt: NOW }
/**
 * `more` is spread last, so it replaces the defaults: the 'running' sample turns the kind 'agent'
 * into 'image' and brings its own title.
 */
const sampleTask = (id: string, now: StudioTask['state'], more: Partial<StudioTask> = {}): StudioTask => ({
  id,
  state: now,
  kind: 'agent',
  title: 'Draw the story for Instagram',
  chatId: 'c',
  messageId: 'm',
  prompt: 'Draw it.',
  route: { providerId: 'codex', model: 'gpt-5' },
  member: 'Designer',
  ...BEGUN,
  ...more,
})
/**
 * Here the ids double as React keys and captions, so they must differ.
 */
const TASKS = [
  sampleTask('done', 'done', { summary: 'The story stands beside the post.' }),
  sampleTask('running', 'running', { kind: 'image', title: 'Make the picture' }),
  sampleTask('queued', 'queued', { title: 'Look at the results', kind: 'review' }),
  sampleTask('failed', 'failed', { error: 'Codex is signed out.' }),
  sampleTask('stopped', 'stopped'),
]

const sampleAnswer = (more: Partial<AnswerMessage>): AnswerMessage => ({
  id: 'm',
  role: 'assistant',
  state: 'done',
  provider: 'Codex',
  providerId: 'codex',
  turnId: 't',
  ...BEGUN,
  parts: [],
  ...more,
})
/**
 * Wraps a single answer in a chat. Without `tasks`, the chat has an empty task list.
 */
const sampleChat = (message: Partial<AnswerMessage>, tasks: StudioTask[] = []): AgentChat => ({
  id: 'c',
  title: 'Posts',
  updatedAt: 1,
  providerId: 'codex',
  tasks,
  messages: [sampleAnswer(message)],
})
/**
 * A finished tool call shared by several samples. The failed answer copies it and overrides its
 * state.
 */
const step = { kind: 'tool' as const, id: 's', name: 'create_nodes', state: 'done' as const }
/**
 * Pairs of a chat and whether it is running. `as const` preserves the pair, so that unpacking it
 * gives a chat and a boolean instead of a mixture of both.
 */
const DOCKS = {
  'one agent': [sampleChat({ state: 'running', parts: [step] }), true],
  finished: [sampleChat({ parts: [step] }), false],
  tasks: [sampleChat({ state: 'running', manager: true }, TASKS), true],
} as const

/**
 * Each entry lists only what differs from `sampleAnswer`, which otherwise supplies a finished
 * answer without parts. In "partly edited", 1 of the 3 changes has been overwritten since.
 */
const ANSWERS: Record<string, Partial<AnswerMessage>> = {
  changes: {
    parts: [step, { kind: 'text', text: 'Three **cards**.' }],
    changes: { count: 3, state: 'applied' },
  },
  'partly edited': {
    changes: { count: 3, state: 'applied', overwritten: 1 },
    usage: { input: 9000, output: 400 },
  },
  undone: { changes: { count: 3, state: 'undone' } },
  stale: { changes: { count: 0, state: 'stale', overwritten: 2 } },
  failed: {
    state: 'error',
    error: 'Codex is signed out.',
    parts: [{ ...step, state: 'error', summary: 'No.' }],
  },
  stopped: { state: 'stopped', parts: [{ kind: 'text', text: 'I’ll begin with' }] },
  picture: {
    state: 'running',
    parts: [{ kind: 'image', id: 'i', state: 'generating', aspect: 2, asked: true }],
  },
}

const asked = { reqId: 1, chatId: 'c', turnId: 't' }
/**
 * One request for each form of permission, told apart by the fields present: `connector` with its
 * arguments, `confirm` with a preview, or `access` to a window.
 */
const QUESTIONS: Record<string, ConsentRequest> = {
  connector: {
    ...asked,
    connectorId: 'x',
    connector: 'Tracker',
    tool: 'create_issue',
    args: { title: 'Posts' },
  },
  confirmation: {
    ...asked,
    tool: 'add_comment',
    confirm: { action: 'post a comment that notifies people', target: 'Ada', preview: 'Have a look, Ada!' },
  },
  window: {
    ...asked,
    tool: 'see_app',
    args: {},
    access: { capability: 'apps', action: 'see a window', target: '', windows: [] },
  },
}

/**
 * The provider has to enclose all cells, since it gives the components the fake agents. The
 * entries of `DOCKS` are unpacked into the chat and its running flag, which `AnswerSummary` takes
 * as separate props.
 */
export const AgentSamples = () => (
  <AgentsContext value={agents}>
    <div className="gallery-agents">
      <SampleCell id="Agents/question" width={240}>
        <UserMessage message={{ id: 'q', role: 'user', text: 'Make posts for the summer sale' }} />
      </SampleCell>
      {Object.entries(ANSWERS).map(([name, message]) => (
        <SampleCell key={name} id={`Agents/answer/${name}`} width={240}>
          <AgentMessage answer={sampleAnswer(message)} />
        </SampleCell>
      ))}
      {Object.entries(QUESTIONS).map(([name, request]) => (
        <SampleCell key={name} id={`Agents/question/${name}`} width={240}>
          <Question
            request={request}
            who={{ name: 'Codex', providerId: 'codex' }}
            answer={nothing}
            deaf={false}
          />
        </SampleCell>
      ))}
      <SampleCell id="Agents/answered" width={240}>
        <AnsweredLine reqId={1} chatId="c" messageId="m" allowed text="Codex: use find · Tracker" />
      </SampleCell>
      {Object.entries(CARDS).map(([name, card]) => (
        <SampleCell key={name} id={`Agents/card/${name}`} width={240}>
          <ManagerCard card={card} />
        </SampleCell>
      ))}
      {TASKS.map((one) => (
        <SampleCell key={one.id} id={`Agents/task/${one.id}`} width={240}>
          <TaskCard task={one} />
        </SampleCell>
      ))}
      {Object.entries(DOCKS).map(([name, [about, running]]) => (
        <SampleCell key={name} id={`Agents/dock/${name}`} width={240}>
          <AnswerSummary chat={about} running={running} onReveal={nothing} />
        </SampleCell>
      ))}
    </div>
  </AgentsContext>
)
