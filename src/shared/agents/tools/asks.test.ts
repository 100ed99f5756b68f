/*
 * Checks which calls make a tool ask the user and what the question shows, and then that the flags
 * of all tools agree with each other. The first test goes through single calls, including badly
 * typed ones; the other goes through the whole list, so a new tool is covered without a new case.
 */
import { expect, test } from 'vitest'
import { TOOL_BY_NAME, TOOLS } from './index.ts'

/**
 * Two more than the ten keys that a question lists.
 */
const keys = Array.from({ length: 12 }, (_, at) => `k${at}`)

test.each<[string, Record<string, unknown>, object | null]>([
  ['file_action', { action: 'rename', fileKey: 'a' }, null],
  [
    'file_action',
    { action: 'trash', fileKeys: keys },
    { target: '12 file(s): k0, k1, k2, k3, k4, k5, k6, k7, k8, k9' },
  ],
  [
    'file_action',
    { action: 'trash', fileKeys: ['a', 4], fileKey: 'b', folderIds: ['f'] },
    { target: '2 file(s): a, b · 1 folder(s): f' },
  ],
  ['file_action', { action: 'trash' }, { target: '(nothing given)' }],
  ['restore_version', { id: 'v1', duplicate: true }, null],
  ['restore_version', { id: 'v1', duplicate: 'true' }, { target: 'version v1' }],
  ['publish_library', {}, { target: '(no description)' }],
  ['share_file', {}, null],
  [
    'share_file',
    { invite: { email: 'a@b.c' }, linkAccess: null },
    { target: 'invite a@b.c as viewer · anyone with the link: ' },
  ],
  ['delete_comment', { commentId: 'c' }, { target: 'c' }],
  ['add_comment', { message: 'Hi', mentions: [3] }, null],
  [
    'reply_comment',
    { message: 'm'.repeat(11_000), mentions: ['a', 'b'] },
    { target: 'a, b', preview: 'm'.repeat(10_000) },
  ],
  ['run_plugin', { id: 'p' }, { target: 'p' }],
  ['run_plugin', { id: 'p', command: 'c' }, { target: 'p › c' }],
  ['constructor', {}, null],
])('%s with %j asks %j', (name, args, question) => {
  // An unknown tool and a tool without `asks` both end as null here. “constructor” would find
  // something in a plain object's prototype.
  const asked = TOOL_BY_NAME.get(name)?.asks?.(args) ?? null
  if (question) expect(asked).toMatchObject(question)
  else expect(asked).toBeNull()
})

test('tools that need no permission change nothing and create no files', () => {
  const unasked = TOOLS.filter(({ onlyReads }) => onlyReads)
  expect(
    unasked.filter(({ write, destroys, asks, takesLong }) => write || destroys || asks || takesLong),
  ).toEqual([])
  const deleting = TOOLS.filter(
    ({ name, inputSchema: { properties } }) =>
      /^(delete|remove|restore)_/.test(name) || 'remove' in properties || 'delete' in properties,
  ).map(({ name }) => name)
  // Its name doesn't match the pattern, so this proves that the search through properties works.
  expect(deleting).toContain('set_campaign')
  // The name is compared too, so that a failure tells which tool it was.
  for (const name of [...deleting, 'file_action', 'edit_variable_collection', 'run_command', 'run_plugin'])
    expect([name, TOOL_BY_NAME.get(name)?.destroys]).toEqual([name, true])
})
