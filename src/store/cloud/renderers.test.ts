import { expect, test } from 'vitest'
import type { RestJobRequest } from '../../shared/store/rest.ts'
import type { CloudLinks } from './links.ts'
import { RequestEditors } from './renderers.ts'

test('a request goes to the editor that the user looks at, and its response to the service', async () => {
  const said: object[] = []
  const asked: string[] = []
  const steps: string[] = []
  let [hellos, count] = [0, 0]
  const links = {
    connectionOf: () => ({
      sendIfConnected: (message: object) => said.push(message),
      rehello: () => hellos++,
      waitUntilSent: async () => void steps.push('sent'),
    }),
    record: (fileKey: string) => (fileKey === 'plan' ? { key: 'room', since: 7 } : null),
    client: {
      async call(_: string, { params }: { params: { name: string } }) {
        steps.push(params.name)
        if (params.name === 'lost') throw new Error('no line')
      },
    },
  } as unknown as CloudLinks
  const renderers = new RequestEditors(links, {
    file: () => ({ name: 'Plan', updatedAt: 5 }),
    randomText: () => String(++count),
    publish: (_, { to, seq }: RestJobRequest) => asked.push(`${to} ${seq}`),
    flush: async () => void steps.push('flush'),
    log() {},
  })
  const job = { kind: 'file' } as const
  const ask = () => renderers.assignRequest('plan', 'j', job)
  ask()
  expect(said.splice(0)).toMatchObject([
    { t: 'rest-job-failed', err: expect.stringContaining('503 No client') },
  ])

  const [page, helper] = [{}, {}]
  renderers.setEditorAvailable('plan', true, { helper: true }, undefined, helper)
  expect(renderers.rendererFlagsOf('plan')).toEqual({ render: true, helper: true })
  renderers.setEditorAvailable('plan', true, {}, undefined, page)
  renderers.setEditorAvailable('plan', true, {}, undefined, page)
  ask()
  // the page of the first editor closes without notice
  renderers.removeEditorsOfPage(page)
  ask()
  expect([asked, hellos]).toEqual([['r_2 7', 'r_1 7'], 3])

  const part = { bytes: new Uint8Array([1]), contentType: 'text/plain' }
  await renderers.sendResponse('plan', 'j', { parts: [{ name: 'json', ...part }] })
  await renderers.sendResponse('plan', 'j', { parts: [{ name: 'lost', ...part }] })
  await renderers.sendResponse('plan', 'j', { err: 'x'.repeat(2000) })
  expect(steps.splice(0)).toEqual(['json', 'sent', 'lost', 'sent', 'sent'])
  expect(said.splice(0)).toMatchObject([
    { t: 'rest-job-done', parts: [{ name: 'json', size: 1, sha1: expect.stringMatching(/^[0-9a-f]{40}$/) }] },
    { t: 'rest-job-failed', err: "The render's upload failed: no line" },
    { t: 'rest-job-failed', err: 'x'.repeat(1000) },
  ])
  await expect(renderers.sendResponse('plan', 'j', { parts: [{}] })).rejects.toMatchObject({
    code: 'invalid',
  })
  await expect(renderers.sendResponse('other', 'j', { err: '' })).rejects.toThrow('shared')

  // the user opens the file, so its hidden editor closes in the middle of a change
  const change = { kind: 'variables_post' } as const
  const answer = { parts: [{ name: 'json', ...part }] }
  const ahead = (id: string) => renderers.sendResponse('plan', id, { ...answer, isAhead: true })
  const write = (by = helper, saved: Promise<unknown> = Promise.resolve()) =>
    renderers.trackRequestedChange('plan', by, saved)
  const ends: Record<string, [string, (id: string) => unknown]> = {
    answered: ['rest-job-done', (id) => renderers.sendResponse('plan', id, answer)],
    made: ['rest-job-done', async (id) => (await ahead(id), write())],
    waits: ['rest-job-failed', () => write()],
    begun: ['rest-job-failed', async (id) => (await ahead(id), write(page))],
    refused: ['rest-job-failed', async (id) => (await ahead(id), write(helper, Promise.reject(new Error())))],
  }
  for (const [id, [t, happens]] of Object.entries(ends)) {
    renderers.setEditorAvailable('plan', true, { helper: true }, 'r_1', helper)
    renderers.assignRequest('plan', id, change)
    await happens(id)
    steps.length = 0
    renderers.removeEditorsOfPage(helper)
    await expect.poll(() => said.splice(0)).toMatchObject([{ t, id }])
    // success is only reported after the change was saved
    if (id === 'made') expect(steps).toEqual(['flush', 'json', 'sent'])
  }
})
