import { expect, test } from 'vitest'
import { connectorSlug, exposedTools } from './names.ts'
import { type ConnectorRecord, cleanTools, newRecord, withPolicies } from './records.ts'
import { shapedResult } from './result.ts'

test.each([
  ['My Nötes!', 'my-notes'],
  ['İŞ Takibi', 'is-takibi'],
  ['日本', 'connector'],
  ['A'.repeat(60), 'a'.repeat(24)],
])('%s is called %s', (name, slug) => expect(connectorSlug(name)).toBe(slug))

const record = (id: string, tools: string[], more: Partial<ConnectorRecord> = {}): ConnectorRecord => ({
  ...{ id, name: 'Tickets', transport: { kind: 'stdio', command: 'x', args: [] }, enabled: true },
  ...{ tools: tools.map((name) => ({ name })), policies: {}, ...more },
})

test('tools of equal names are told apart', () => {
  const long = 'x'.repeat(60)
  const records = [
    record('con_00001111', ['find', `${long}a`, `${long}b`, 'constructor']),
    record('con_00002222', ['find', 'hidden'], { policies: { hidden: 'off' } }),
    record('con_00003333', ['find'], { enabled: false }),
  ]
  const names = [
    ...exposedTools(
      records,
      records.map(({ id }) => id),
    ).keys(),
  ]
  expect(names).toHaveLength(5)
  expect(names).toEqual(
    expect.arrayContaining(['tickets__find', 'tickets-2222__find', 'tickets__constructor']),
  )
  expect(names.every((name) => name.length <= 64)).toBe(true)
  expect(exposedTools(records, ['con_00002222']).has('tickets__find')).toBe(true)
})

test.each([
  [{ name: ' ', transport: { kind: 'http', url: 'https://a.test' } }, 'A connector needs a name.'],
  [{ name: 'a', transport: { kind: 'http', url: 'ftp://host/x' } }, 'A server URL like https://'],
  [{ name: 'a', transport: { kind: 'stdio', command: ' ' } }, 'A command to start the server.'],
  [{ name: 'a', transport: null }, 'A server URL or a command.'],
])('%o is refused: %s', (given, text) => expect(() => newRecord(given)).toThrow(text))

test('what is kept is what can be used', () => {
  const args = Array.from({ length: 51 }, (_, i) => i)
  const kept = newRecord({ name: 'n'.repeat(61), transport: { kind: 'stdio', command: ' run ', args } })
  expect(kept.name).toHaveLength(60)
  expect(kept.transport).toMatchObject({ command: 'run', args: expect.objectContaining({ length: 50 }) })
  expect(cleanTools([{ name: 'bad name' }, { name: 'good', description: '' }, null])).toEqual([
    { name: 'good' },
  ])
  expect(withPolicies(kept, { a: 'off', b: 'maybe' }).policies).toEqual({ a: 'off' })
})

test.each([
  [{ content: [] }, [{ type: 'text', text: '(no result)' }]],
  [{ structuredContent: { a: 1 } }, [{ type: 'text', text: '{"a":1}' }]],
  [{ content: [{ type: 'resource', resource: { uri: 'a:b' } }] }, [{ type: 'text', text: 'a:b' }]],
  [{ content: [{ type: 'audio' }, { type: 'text', text: 'x' }] }, [{ type: 'text', text: 'x' }]],
  [null, [{ type: 'text', text: '(no result)' }]],
])('%o is answered as %o', (result, content) => expect(shapedResult(result)).toEqual({ content }))
