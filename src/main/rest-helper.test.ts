/*
 * Runs `HiddenRestEditors` with fake views, tabs and a clock that is moved by hand, so minutes
 * pass without waiting. The set `open` holds the views that were created and not yet closed, to
 * compare with the helper's own list.
 */
import { expect, test } from 'vitest'
import type { View } from './platform/types.ts'
import { HiddenRestEditors } from './rest-helper.ts'

test('opens one hidden editor for an owner’s file and closes it when it isn’t needed any more', async () => {
  const open = new Set<View>()
  const tabs = new Set<string>()
  let [now, isOn] = [0, true]
  const helper = new HiddenRestEditors({
    open() {
      const view = { on: () => () => {} } as unknown as View
      open.add(view)
      return view
    },
    close: (view) => void open.delete(view),
    isOpenInTab: (fileKey) => tabs.has(fileKey),
    enabled: async () => isOn,
    log() {},
    now: () => now,
  })
  const wanted = (fileKey: string, role = 'owner') =>
    helper.onEvent({ fileKey, state: { role }, restWanted: true })
  tabs.add('shown')
  await Promise.all([wanted('plan'), wanted('plan'), wanted('shown'), wanted('theirs', 'editor')])
  // The simultaneous requests for `plan` share one view. `shown` is already in a tab and `theirs`
  // has another role, so neither gets one.
  expect([helper.open(), open.size]).toEqual([['plan'], 1])

  now += 4 * 60_000
  await helper.onEvent({ fileKey: 'plan', restJob: {} })
  now += 4 * 60_000
  helper.closeUnused()
  // Eight minutes have passed since opening, but only four since the last job, which kept the
  // editor in use.
  expect(helper.open()).toEqual(['plan'])
  tabs.add('plan')
  helper.closeUnused()
  expect([helper.open(), open.size]).toEqual([[], 0])

  // opening the file in a tab closes its hidden editor at once
  await wanted('notes')
  expect(open.size).toBe(1)
  helper.close('notes')
  expect(open.size).toBe(0)

  isOn = false
  now += 60_000
  await wanted('other')
  expect(open.size).toBe(0)
  helper.dispose()
})
