/*
 * Checks the way from a provider's model list to menu options, and from a picked option back to
 * the model and effort to store. One sample provider lists its efforts separately; the other has
 * them in its model names.
 */
import { expect, test } from 'vitest'
import { modelForOption, modelOptions, resolveModelOption, shortModelName } from './model-menu.ts'

// Only plain numbers are joined: 4 and 5 become "4.5", which is no longer just digits, so the
// following 1 stays separate.
test.each([
  ['claude-opus-4-1', 'Opus 4.1'],
  ['claude-sonnet-4-5-1-20260101', 'Sonnet 4.5 1'],
  ['gemini-3.1-pro-high', '3.1 Pro High'],
  ['claude-haiku-4@latest', 'Haiku 4'],
  ['Claude Opus 4', 'Opus 4'],
  ['qwen3:8b', 'qwen3:8b'],
])('%s is shown as %s', (name, short) => expect(shortModelName(name)).toBe(short))

const claude = {
  id: 'claude-code',
  kind: 'claude-code',
  label: 'Claude Code',
  models: ['default', 'opus'],
  efforts: ['high', 'low', 'medium', 'max'],
}
const agy = {
  id: 'antigravity',
  kind: 'antigravity',
  label: 'Antigravity',
  models: ['gemini-3-flash-medium', 'gemini-3-flash-low', 'gemini-3-pro-high', 'gemma'],
  modelLabels: { 'gemini-3-pro-high': 'Gemini 3 Pro (High)' },
}

test('sorts efforts and selects the provider’s first one', () => {
  const [first] = modelOptions(claude, { 'claude-code': { default: 'claude-opus-4-1' } })
  expect([first!.label, first!.efforts.map(({ id }) => id)]).toEqual([
    'Opus 4.1',
    ['low', 'medium', 'high', 'max'],
  ])
  // Both models would be shown as "Opus 4.1", so each falls back to a label made from its own
  // name.
  const both = { 'claude-code': { default: 'claude-opus-4-1', opus: 'claude-opus-4-1' } }
  expect(modelOptions(claude, both).map(({ label }) => label)).toEqual(['Default', 'Opus'])
  // Without a stored effort, the first one in the provider's list counts, here "high", although
  // the menu sorts it third.
  expect(resolveModelOption(claude, 'opus').effort?.id).toBe('high')
  expect(resolveModelOption(claude, 'gone').option?.key).toBe('default')
  expect(modelForOption(claude, 'opus', 'low')).toEqual({ model: 'opus', effort: 'low' })
  expect(modelForOption(claude, 'new')).toEqual({ model: 'new' })
})

test('groups models whose names differ only in the effort', () => {
  expect(modelOptions(agy).map(({ key, label, efforts }) => [key, label, efforts.length])).toEqual([
    ['gemini-3-flash', '3 Flash', 2],
    ['gemini-3-pro', '3 Pro', 1],
    ['gemma', 'gemma', 0],
  ])
  expect(resolveModelOption(agy, 'gemini-3-flash-low').effort?.id).toBe('low')
  // Without an effort, the variant that comes first in the provider's list is taken, here medium.
  expect(modelForOption(agy, 'gemini-3-flash')).toEqual({ model: 'gemini-3-flash-medium', effort: 'medium' })
  expect(modelForOption(agy, 'gemini-3-flash', 'low').model).toBe('gemini-3-flash-low')
})

test('shows a provider without models as one option, and a server’s models by their exact names', () => {
  const server = { id: 'ollama', kind: 'openai-compatible', label: 'Ollama', models: [] as string[] }
  // An empty list is treated as one model with an empty name.
  expect(modelOptions(server)).toEqual([{ key: '', label: 'Ollama', efforts: [], inSlug: false }])
  expect(modelOptions({ ...server, models: ['llama3'] })[0]!.label).toBe('llama3')
})
