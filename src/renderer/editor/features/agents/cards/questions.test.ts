/*
 * Checks two rules of questions.ts: text from an agent is made harmless to read before it is
 * shown, and a chat lists its open questions only while work for it goes on.
 */
import { expect, test } from 'vitest'
import type { AgentChat } from '../../../../../shared/agents/chats.ts'
import type { ConsentRequest } from '../../../../../shared/agents/questions.ts'
import { answeredQuestionText, describeQuestion, openQuestionsOf } from './questions.ts'

const from = { reqId: 1, chatId: 'c', turnId: 't' }

test('an agent’s text can’t disguise what the agent asks for', () => {
  // U+202E reverses the text after it, so on screen the ending would read like the address of a
  // bank.
  const access = { capability: 'web', action: 'open a page', target: 'https://a.example\n\u202Emoc.knab' }
  const asked = describeQuestion({
    ...from,
    tool: 'open_page',
    args: { url: `https://a.example/?q=\u202E${'x'.repeat(3000)}` },
    access,
  })
  // The line break and the direction sign become spaces, which are then merged into one.
  expect(asked.target).toBe('https://a.example moc.knab')
  // Details keep the sign visible as a code instead of dropping it.
  expect(asked.details).toContain('\\u202e')
  expect(asked.details.length).toBeGreaterThan(3000)
  const connector = { connectorId: 'x', connector: 'Site', tool: 'find', args: {} }
  // Empty args serialize to "{}", which counts as no details.
  expect(describeQuestion({ ...from, ...connector }).details).toBe('')
  expect(answeredQuestionText({ ...from, ...connector }, 'Codex')).toBe('Codex: use find · Site')
})

test('a chat shows its own questions while its agents are working', () => {
  const of = { chatId: 'c', messageId: 'm', route: { providerId: 'a' } }
  const task = { ...of, id: 'x', kind: 'agent', title: '' } as const
  const chat = (state: 'running' | 'done'): AgentChat => ({
    id: 'c',
    title: '',
    updatedAt: 0,
    providerId: null,
    messages: [],
    tasks: [{ ...task, state }],
  })
  const consents = [from, { ...from, chatId: 'other' }] as ConsentRequest[]
  // The request for chat c is still pending, but no turn runs and the task is done.
  expect(openQuestionsOf(chat('done'), { consents, running: {} })).toEqual([])
  expect(openQuestionsOf(chat('done'), { consents, running: { c: 't' } })).toEqual([from])
  expect(openQuestionsOf(chat('running'), { consents, running: {} })).toEqual([from])
})
