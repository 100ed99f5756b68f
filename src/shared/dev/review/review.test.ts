/*
 * Checks the pure functions behind marking designs and listing the marked ones. They take plain
 * records, callbacks and the current time as arguments, so the tests need no mocks and compare
 * results with literal values. The small factories for designs and list items leave out fields or
 * fill in defaults, and several expectations depend on those defaults. The tests share no mutable
 * state and can run in any order.
 */
import { expect, test } from 'vitest'
import type { SectionStatusInfo } from '../../schema/index.ts'
import {
  canHaveDevStatus,
  commonDevStatus,
  createStatusReports,
  type MarkTarget,
  planStatusWrites,
  statusVersionTitle,
} from './mark.ts'
import {
  createStatusMenu,
  filterAndSortDesigns,
  focusBarContents,
  listDesignsWithStatus,
  type ReadyItem,
  readyForDevSectionContents,
  statusOfMenuEntry,
  type Translate,
} from './ready.ts'

/**
 * Fills placeholders such as {name} without translating. A placeholder without a value becomes the
 * text "undefined", so a forgotten value makes the comparison fail.
 */
const t: Translate = (text, values = {}) =>
  text.replace(/\{(\w+)\}/g, (_, name: string) => String(values[name]))

/**
 * Without a status the field is left out entirely, as on a design that was never marked. The entry
 * of another plugin shows whether writes keep foreign data.
 */
const design = (id: string, status?: SectionStatusInfo['status'], name = id): MarkTarget => ({
  id,
  name,
  pluginData: [{ pluginID: 'other', key: 'k', value: 'v' }],
  ...(status && { sectionStatusInfo: { status, lastUpdateUnixTimestamp: 1 } }),
})

test('marks several designs in one step and stores their previous status', () => {
  const done = [design('1:1', 'COMPLETED'), design('1:2', 'COMPLETED')]
  // 5999 ms is rounded down to 5 s. The designs have no edit time, so the clock alone decides the
  // stored time.
  const { label, writes } = planStatusWrites(done, 'BUILD', {}, 5999)
  expect(label).toBe('Mark as ready for dev')
  expect(writes[0]!.fields).toEqual({
    pluginData: [
      { pluginID: 'other', key: 'k', value: 'v' },
      { pluginID: 'quorix.workflow', key: 'status', value: 'ready-to-dev' },
      { pluginID: 'quorix.workflow', key: 'since', value: '5' },
    ],
    sectionStatusInfo: { status: 'BUILD', lastUpdateUnixTimestamp: 5, prevStatus: 'COMPLETED' },
  })
  // The third design has no status, which counts as a value of its own: COMPLETED and null make
  // two, hence "mixed".
  const mixed = [...done, design('1:3')]
  expect(commonDevStatus(mixed)).toBe('mixed')
  // The previous status is shared by all writes, so it is left out here even though the first
  // design was COMPLETED.
  expect(planStatusWrites(mixed, 'BUILD', {}, 0).writes[0]!.fields.sectionStatusInfo).not.toHaveProperty(
    'prevStatus',
  )
  expect(createStatusReports(mixed, 'BUILD', {}).map(({ kind }) => kind)).toEqual(['ready', 'ready', 'ready'])
})

test('removing a status is only reported for designs that had one', () => {
  const targets = [design('1:1', 'BUILD'), design('1:2')]
  const { label, writes } = planStatusWrites(targets, null, {}, 0)
  expect(label).toBe('Remove status')
  // Null removes the stored status. Undefined means that the field is absent, so a design that had
  // no status gets no write for it.
  expect(writes.map(({ fields }) => fields.sectionStatusInfo)).toEqual([null, undefined])
  expect(createStatusReports(targets, null, {})).toEqual([
    { nodeId: '1:1', nodeName: '1:1', status: 'NONE', kind: 'removed' },
  ])
})

test('reports reviewed changes with their description', () => {
  // With `changesDone`, the kind is "changed_done" instead of "completed". Reports don't use the
  // label or the workflow.
  const options = { workflow: 'completed', description: 'Spacing only', changesDone: true, label: 'Erledigt' }
  expect(createStatusReports([design('1:1', 'COMPLETED')], 'COMPLETED', options)).toMatchObject([
    { status: 'COMPLETED', kind: 'changed_done', changeMessage: 'Spacing only' },
  ])
})

test('a version is named after the designs that were marked', () => {
  expect(statusVersionTitle([design('1:1', undefined, 'Home')], 'completed', t)).toBe(
    '“Home” marked Completed',
  )
  // Empty names don't matter here, because a title for several designs contains only their number.
  const three = [design('1:1', undefined, ''), design('1:2', undefined, ''), design('1:3')]
  expect(statusVersionTitle(three, 'ready-to-dev', t)).toBe('3 designs marked Ready for dev')
  expect(statusVersionTitle(three, 'in-review', t)).toBeNull()
})

test('frames on a page and in its sections can be marked', () => {
  expect(canHaveDevStatus({ type: 'FRAME' }, ['CANVAS'])).toBe(true)
  expect(canHaveDevStatus({ type: 'INSTANCE' }, ['SECTION', 'CANVAS'])).toBe(true)
  // The parent is the page, so the place is valid and it is the layer itself that is refused.
  expect(canHaveDevStatus({ type: 'FRAME', resizeToFit: true }, ['CANVAS'])).toBe(false)
  expect(canHaveDevStatus({ type: 'FRAME' }, ['SECTION', 'SECTION', 'CANVAS'])).toBe(false)
  expect(canHaveDevStatus({ type: 'TEXT' }, ['CANVAS'])).toBe(false)
})

/**
 * Odd positions are completed and even ones are ready for dev, which the filter test relies on.
 */
const item = (name: string, order: number, editedAt: number, statusAt = 0): ReadyItem => ({
  id: name,
  name,
  order,
  editedAt,
  statusAt,
  page: '0:1',
  pageName: 'Page',
  workflow: order % 2 ? 'completed' : 'ready-to-dev',
  status: null,
})

test('sorts designs by name or activity, and equal ones by their order in the file', () => {
  // The latest activity is 5, 5 and 9, because the last item's status is newer than its edit. An
  // unknown sort order therefore puts it first and leaves the tie to the file order.
  const items = [item('card 10', 0, 5), item('Card 2', 1, 5), item('Card 10', 2, 0, 9)]
  const names = (filter: string, sort: string) =>
    filterAndSortDesigns(items, filter, sort).map(({ name }) => name)
  // Digits compare as numbers, so 2 comes before 10. Case is ignored, so the two cards numbered 10
  // tie and keep their file order.
  expect(names('all', 'name')).toEqual(['Card 2', 'card 10', 'Card 10'])
  expect(names('all', 'whatever')).toEqual(['Card 10', 'card 10', 'Card 2'])
  expect(names('completed', 'pages')).toEqual(['Card 2'])
  // Sorting must work on a copy and leave the caller's list as it was.
  expect(items[0]!.name).toBe('card 10')
})

test('designs of all pages are listed in the order of the file', () => {
  const marked = (id: string, workflow = 'completed') => ({ id, name: id, status: null, workflow })
  const pages: Record<string, ReturnType<typeof marked>[]> = {
    a: [marked('1'), marked('2', '')],
    b: [marked('3')],
  }
  // Design 2 has an empty workflow and is dropped before numbering, so design 3 gets position 1.
  // Its missing times become 0.
  const items = listDesignsWithStatus({
    pages: () => [
      { guid: 'a', name: 'A' },
      { guid: 'b', name: 'B' },
    ],
    statuses: (page) => pages[page]!,
    times: (ids) => ids.map((id) => (id === '3' ? null : { editedAt: 7, statusAt: 8 })),
  })
  expect(items.map(({ id, order, pageName, editedAt }) => [id, order, pageName, editedAt])).toEqual([
    ['1', 0, 'A', 7],
    ['3', 1, 'B', 0],
  ])
})

test('the section offers to mark the one selected design that has no status', () => {
  const marked = [{ id: '1', name: '', status: null, workflow: 'completed' }]
  const section = (ids: string[], marks = true) =>
    readyForDevSectionContents({
      marked,
      total: 1,
      selected: ids.map((id) => ({ id, markable: true })),
      marks,
    })?.markable
  // In turn: a free design, one that is already marked, two selected at once, and a user who may
  // not set statuses.
  expect([section(['2']), section(['1']), section(['2', '3']), section(['2'], false)]).toEqual([
    '2',
    null,
    null,
    null,
  ])
  expect(readyForDevSectionContents({ marked: [], total: 0, selected: [], marks: false })).toBeNull()
})

test('the menu depends on the mode and the status', () => {
  const ids = (given: Parameters<typeof createStatusMenu>[0]) =>
    createStatusMenu(given).map((entry) => (entry === '-' ? '-' : entry.id))
  const base = { workflow: 'ready-to-dev', status: 'READY_FOR_DEV', maySet: false } as const
  expect(ids({ ...base, devMode: false }).slice(0, 3)).toEqual(['dev', 'link', '-'])
  expect(ids({ ...base, devMode: true }).slice(0, 3)).toEqual(['focus', 'compare', '-'])
  // A null status leaves out the entries for focus view and comparison, so only status rows remain
  // and all must be disabled.
  const rows = createStatusMenu({ ...base, devMode: true, status: null }).filter((entry) => entry !== '-')
  expect(rows.every(({ disabled }) => disabled)).toBe(true)
  expect(rows.filter(({ checked }) => checked).map(({ id }) => statusOfMenuEntry(id))).toEqual([
    'ready-to-dev',
  ])
  // The "No status" row has nothing after its prefix and gives null, while an entry without the
  // prefix gives undefined. Callers can thus tell removing a status from an unrelated command.
  expect([statusOfMenuEntry(rows.at(-1)!.id), statusOfMenuEntry('focus')]).toEqual([null, undefined])
  expect(focusBarContents(base, true)).toEqual({ tag: true, completes: true })
})
