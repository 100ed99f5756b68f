/*
 * Defines a small group of calls and sends it through real channels with simulated pages. Calls go
 * from a page through the checks of role and arguments to a handler, and events go the other way,
 * to the pages whose role may hear them.
 */
import { expect, test, vi } from 'vitest'
import { anything, bytes, list, oneOf, optional, text } from '../shared/calls/arguments.ts'
import { callNamesFor, defineCallGroup, typed } from '../shared/calls/call-group.ts'
import { registerCallHandlers, sendEventToPages } from './calls.ts'
import { BrowserChannels } from './platform/channels.ts'
import type { Role, View } from './platform/types.ts'

/**
 * Narrows single members to the tab bar, although the group as a whole is also open to the editor.
 */
const strip = ['tabbar'] as const
const calls = defineCallGroup('lamp', ['editor', 'tabbar'], {
  turn: {
    args: {
      to: oneOf('on', 'off'),
      why: optional(text()),
      parts: optional(list(bytes())),
      more: optional(anything()),
    },
    result: typed<object>(),
  },
  dim: { note: true, from: strip },
  onTurned: { from: strip, event: typed<boolean>() },
})

/**
 * A page with just the members that these tests need. It records what is pushed to it in `heard`.
 */
function page(role: Role) {
  const heard: unknown[] = []
  const push = (channel: string, value: unknown) => heard.push([channel, value])
  return { view: { role, destroyed: false, push } as unknown as View, heard }
}

test('accepts a page’s call only from an allowed role and with valid arguments', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const channels = new BrowserChannels()
  const dimmed = vi.fn()
  registerCallHandlers(channels, calls, { turn: (given) => given, dim: dimmed })
  const { view: editor } = page('editor')
  const turn = (given: unknown, view = editor) => channels.call(view, 'lamp:turn', given)

  // The handler returns its arguments, so the result shows what has passed the check.
  // `toStrictEqual` tells a missing property from an undefined one: `why: undefined` must be gone,
  // while `more: null` stays.
  const sound = { to: 'on', parts: [new Uint8Array(1)], more: null }
  expect(await turn({ ...sound, why: undefined })).toStrictEqual(sound)
  for (const [given, reason] of [
    [undefined, 'lamp:turn: to is missing'],
    [{ to: 'out' }, 'lamp:turn: to is none of on, off'],
    [{ to: 'on', why: 3 }, "lamp:turn: why isn't a text"],
    [{ to: 'on', parts: ['a'] }, 'lamp:turn: parts[0] is no bytes'],
    [{ to: 'on', by: 'me' }, 'lamp:turn: by is unknown'],
  ])
    await expect(turn(given)).rejects.toThrow(reason as string)
  // The same valid arguments, so only the role can be the reason for the refusal.
  await expect(turn(sound, page('home').view)).rejects.toThrow('role home')

  // A notification has no answer that could be rejected, so a refused one shows only in the
  // handler not being called.
  channels.handleNotification(editor, 'lamp:dim', undefined)
  expect(dimmed).not.toHaveBeenCalled()
  channels.handleNotification(page('tabbar').view, 'lamp:dim', undefined)
  expect(dimmed).toHaveBeenCalledOnce()
})

test('each role sees only its own calls and receives only its own events', () => {
  expect(callNamesFor('editor', [calls])).toEqual({ lamp: { turn: 'call' } })
  expect(callNamesFor('tabbar', [calls])).toEqual({ lamp: { turn: 'call', dim: 'note', onTurned: 'event' } })
  // A group without any call for the role is left out entirely, instead of appearing empty.
  expect(callNamesFor('home', [calls])).toEqual({})
  const [editor, tabbar] = [page('editor'), page('tabbar')]
  sendEventToPages([editor.view, tabbar.view], calls, 'onTurned', true)
  expect([editor.heard, tabbar.heard]).toEqual([[], [['lamp:onTurned', true]]])
})
