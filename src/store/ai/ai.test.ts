/*
 * Runs the AI service on real files in a temporary folder. Each test gets its own folder and a
 * mutable `state` with the clock, the signed-in user and the answer of the cloud service. Calling
 * `open` again on the same folder acts like a restart, because the new service has nothing in
 * memory and must read everything from disk. Delayed reports don't fire here, so the tests call
 * `flush` themselves.
 */
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { SendResult } from '../analytics/queue.ts'
import { createAiFileStorage } from './files.ts'
import type { ReportRow } from './reports.ts'
import { createAiService } from './service.ts'

const folders: string[] = []
// `splice(0)` empties the list while it returns the folders. Otherwise the next test would try to
// remove them again, and `rm` without `force` fails on a missing folder.
afterEach(async () => {
  for (const folder of folders.splice(0)) await rm(folder, { recursive: true })
})

/**
 * The last day of a month, so that moving the clock on by about half a day reaches another month's
 * file. It is local time, like the months of the ledger.
 */
const NOON = new Date(2027, 0, 31, 12).getTime()

async function world() {
  const root = await mkdtemp(join(tmpdir(), 'ai-'))
  folders.push(root)
  const state = {
    now: NOON,
    uid: 'ada' as string | null,
    answer: 'taken' as SendResult,
    sent: [] as ReportRow[],
  }
  const open = () => {
    const service = createAiService({
      files: createAiFileStorage(join(root, 'ai'), root),
      getMeta: () => ({ editorType: 'design' }),
      spaceOf: (fileKey) => (fileKey === 'shared' ? { orgId: 'org' } : null),
      log: () => {},
      now: () => state.now,
      after: () => () => {},
    })
    service.reports.server = {
      userId: () => state.uid,
      async send(rows) {
        state.sent.push(...rows)
        return state.answer
      },
    }
    return service
  }
  return { state, open, folder: join(root, 'ai') }
}
const run = (credits: number, more: object = {}) => ({
  action: 'rewrite',
  providerId: 'ollama',
  credits,
  ...more,
})

test('a month’s credits survive a restart, and the history continues in earlier months', async () => {
  const { state, open, folder } = await world()
  const { repository } = open()
  await repository.record(run(0.125) as never)
  await repository.record(run(2) as never)
  state.now = new Date(2027, 1, 1, 0, 5).getTime()
  await repository.record(run(5) as never)
  const again = open().repository
  // 4.4 is rounded to an allowance of 4, and the 5 credits used exceed it, so 0 remain instead of
  // -1.
  expect(await again.balance(4.4)).toEqual({
    month: '2027-02',
    used: 5,
    allowance: 4,
    remaining: 0,
    byAction: { rewrite: 5 },
    resetsAt: new Date(2027, 2, 1).getTime(),
  })
  expect(await again.balance(100, NOON)).toMatchObject({ used: 2.13, remaining: 97.87 })
  // The first page takes 5 from February and 2 from January. Its cursor is "2027-01:1", so the
  // next page starts at January's second newest entry, 0.125 rounded to 0.13.
  const first = await again.history({ limit: 2 })
  expect(first.entries.map(({ credits }) => credits)).toEqual([5, 2])
  expect(await again.history({ limit: 2, cursor: first.cursor! })).toMatchObject({
    entries: [{ credits: 0.13 }],
    cursor: null,
  })
  // A file that was cut off isn't valid JSON. Reading the balance renames it, which is why the
  // folder is listed after that call.
  await writeFile(join(folder, 'usage', '2027-02.json'), '{"v":1,"ent')
  expect(await again.balance(10)).toMatchObject({ used: 0 })
  expect((await readdir(join(folder, 'usage'))).join()).toContain('2027-02.json.damaged')
  await expect(again.record(run(-1) as never)).rejects.toThrow('credits must be a number ≥ 0')
  await expect(again.record({ ...run(1), action: 'dance' } as never)).rejects.toThrow('unknown action')
})

test('reports a day’s total to the organisation once, while the account that used it is signed in', async () => {
  const { state, open } = await world()
  const { repository, reports } = open()
  // After "later" the sum of 2 stays unsent. The flush for "ben" skips it, because the row belongs
  // to "ada".
  state.answer = 'later'
  await repository.record(run(2, { fileKey: 'shared' }) as never)
  await repository.record(run(3, { fileKey: 'own' }) as never)
  await reports.flush()
  state.uid = 'ben'
  await reports.flush()
  expect(state.sent).toHaveLength(1)

  const later = open()
  state.answer = 'taken'
  await later.reports.flush()
  expect(state.sent).toHaveLength(1)
  state.uid = 'ada'
  // The row read from disk grows from 2 to 6, and the service gets this whole sum instead of the 4
  // that were added. The second flush then finds nothing unsent.
  await later.repository.record(run(4, { fileKey: 'shared' }) as never)
  await later.reports.flush()
  await later.reports.flush()
  expect(state.sent.slice(1)).toEqual([
    { orgId: 'org', day: new Date(NOON).toISOString().slice(0, 10), editorType: 'design', credits: 6 },
  ])
})

test('skills load while a slow report to the service is still running', async () => {
  const { state, open } = await world()
  const { repository, reports } = open()
  await repository.record(run(2, { fileKey: 'shared' }) as never)
  const answers: ((taken: SendResult) => void)[] = []
  reports.server!.send = (rows) => {
    state.sent.push(...rows)
    return new Promise((done) => answers.push(done))
  }
  const sending = reports.flush()
  // The flush reads its rows in the queue before it sends them, so the test waits until the
  // request has really started.
  await expect.poll(() => answers.length).toBe(1)
  expect(await repository.skills()).toEqual([])
  await repository.record(run(3, { fileKey: 'shared' }) as never)
  answers[0]!('taken')
  await sending
  // The request carried 2, so only 2 counts as sent. The 3 credits recorded meanwhile leave the
  // sum of 5 pending.
  expect(await reports.pending()).toMatchObject([{ credits: 5 }])
})

test('saves skills as files that other programs can read, and leaves invalid files alone', async () => {
  const { open, folder } = await world()
  const { repository } = open()
  const draft = { name: 'tidy-up', description: 'Says "how"', instructions: '# Tidy\n\nup' }
  const saved = await repository.saveSkill(draft)
  await writeFile(join(folder, 'skills', 'broken.md'), 'no description')
  expect(await open().repository.skills()).toEqual([saved])
  expect(await readdir(join(folder, 'skills'))).toContain('broken.md')
  await expect(repository.saveSkill(draft)).rejects.toMatchObject({ code: 'conflict' })
  expect(await repository.saveSkill({ ...draft, id: saved.id, enabled: false })).toMatchObject({
    enabled: false,
    createdAt: saved.createdAt,
  })
  // The id becomes part of a path, so one that leads out of the folder must be refused.
  await expect(repository.removeSkill('../usage')).rejects.toThrow('bad id')
  await repository.removeSkill(saved.id)
  await expect(repository.saveSkill({ ...draft, id: saved.id })).rejects.toMatchObject({ code: 'not-found' })
  await repository.setDefaultSkillOn('b', false)
  expect(await repository.setDefaultSkillOn('a', false)).toEqual(['a', 'b'])
  expect(await repository.setDefaultSkillOn('b', true)).toEqual(['a'])
})
