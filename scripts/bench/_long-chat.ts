// Measures a chat with 300 messages and 3,000 tool calls: the script time for opening it, and for each word that
// arrives in it.
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { FakeAgentPrograms } from '../../e2e/agent-programs.ts'
import { startApplication } from '../../e2e/application.ts'
import { openEditor } from '../../e2e/editor.ts'
import type { AgentChat, ChatMessage } from '../../src/shared/agents/chats.ts'

/**
 * Each answer is paired with one question, so 150 answers give 300 messages, and 150 × 20 steps
 * give 3,000 tool calls.
 */
const ANSWERS = 150
const STEPS = 20
const WORDS = 200

const step = (id: string) => ({ kind: 'tool' as const, id, name: 'update_nodes', state: 'done' as const })
const text = (words: string) => ({ kind: 'text' as const, text: words })
/**
 * Each round returns a question and its answer, and `flat` joins the pairs into one list in
 * conversation order. The space in a tool call's id keeps the two numbers apart: "1 12" and "11 2"
 * would otherwise both be "112".
 */
const messages = Array.from({ length: ANSWERS }, (_, i): ChatMessage[] => [
  { id: `q${i}`, role: 'user', text: `Make number ${i}` },
  {
    id: `a${i}`,
    role: 'assistant',
    state: 'done',
    provider: 'Claude Code',
    providerId: 'claude-code',
    startedAt: 1,
    endedAt: 2,
    parts: [
      text('First.'),
      ...Array.from({ length: STEPS }, (_, j) => step(`${i} ${j}`)),
      text('Then **that**.'),
    ],
  },
]).flat()
const chat: AgentChat = { id: 'long', title: 'Long', updatedAt: 1, providerId: 'claude-code', messages }

/**
 * Starts the application twice: first to create the file, so that its folder exists, and then
 * again to open it with the prepared chat inside.
 */
export async function measureLongChat(): Promise<void> {
  const home = mkdtempSync(join(tmpdir(), 'mirelo-chat-'))
  const programs = new FakeAgentPrograms(join(home, 'standins'))
  programs.install('claude')
  programs.setSignedIn('claude')
  const words = Array.from({ length: WORDS }, (_, i) => [{ say: `word${i} ` }, { wait: 20 }]).flat()
  // The keys must equal the prompts that `ask` sends below, or the prepared answers don't belong
  // to them.
  programs.setScenario({ turns: { Warm: [{ say: 'Warm.' }], Speak: words } })
  // The folder with the fake program comes first in PATH, so it is found before a program of the
  // same name in the system folders.
  const env = { ...programs.env, HOME: home, PATH: `${programs.bin}:/usr/bin:/bin` }
  let app = await startApplication({ userData: join(home, 'data'), env })
  try {
    const { fileKey } = await openEditor(app, 'Talk')
    await app.end()
    // The recursive listing gives paths relative to `userData`, which is why the result is joined
    // to it again below.
    const found = (readdirSync(app.userData, { recursive: true }) as string[]).find((path) =>
      path.endsWith(fileKey),
    )
    const folder = join(app.userData, found!, 'chats')
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'long.json'), JSON.stringify(chat))
    app = await app.restart()
    const { page } = await openEditor(app, 'Talk', fileKey)
    await page.getByRole('button', { name: 'Agents', exact: true }).click()
    const cdp = await app.window.context().newCDPSession(page)
    await cdp.send('Performance.enable')
    const script = async () => {
      // `ScriptDuration` is a running total in seconds. Only the difference between two readings
      // says what an action cost, and the factor 1000 turns it into ms.
      const { metrics } = await cdp.send('Performance.getMetrics')
      return metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1000
    }
    const wait = (ms: number) => new Promise((done) => setTimeout(done, ms))
    const rest = () => wait(1500)
    /**
     * Waits until the page is almost idle. After loading, it still runs code for a while, for example to prepare its
     * panels.
     */
    const settled = async () => {
      // Needs three quiet rounds in a row, each with at most 15 ms of script, so it takes at least
      // 4.5 seconds. Rounds of 40, 5, 20, 3, 8 and 2 ms set `quiet` to 0, 1, 0, 1, 2 and 3.
      for (let quiet = 0, last = await script(); quiet < 3; ) {
        await rest()
        const now = await script()
        quiet = now - last > 15 ? 0 : quiet + 1
        last = now
      }
    }
    await page.locator('.agent-chat-row').waitFor()
    // wait until the file is completely open, so that this isn't measured as a part of opening the chat
    await settled()
    const before = await script()
    await page.locator('.agent-chat-row').dispatchEvent('click')
    await page.locator('.agent-answer').last().waitFor()
    // The last answer can be in the page before all work for it is done, so late script is given
    // time to count too.
    await rest()
    console.log(`agents.open ${((await script()) - before).toFixed(0)} ms`)

    const ask = async (prompt: string) => {
      await page.locator('.agent-composer textarea').fill(prompt)
      await page.locator('.agent-composer textarea').press('Enter')
    }
    // Call this only after some of the answer is visible. Before the Stop button appears it also
    // counts as detached, and the wait would end at once.
    const isOver = () => page.locator('.agent-send[aria-label="Stop"]').waitFor({ state: 'detached' })
    // A short first turn takes the one-time costs of answering, so that they don't count towards
    // the words of the second turn.
    await ask('Warm')
    await page.getByText('Warm.').waitFor()
    await isOver()
    await settled()
    await ask('Speak')
    await page.getByText('word0').waitFor()
    const start = await script()
    // check rarely, because the search for the word also runs in the page
    for (let count = 0; !count; count = await page.getByText(`word${WORDS - 1}`).count()) await wait(6000)
    // The total is spread over all words: 500 ms of script would print as 2.5 ms.
    console.log(`agents.word ${(((await script()) - start) / WORDS).toFixed(1)} ms`)
  } finally {
    // The application has to end before its data folder, which lies inside `home`, is deleted.
    await app.end()
    rmSync(home, { recursive: true, force: true })
  }
}
