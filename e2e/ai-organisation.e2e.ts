import { afterAll, beforeAll, expect, test } from 'vitest'
import type { StoreClient } from '../src/shared/store/index.ts'
import { errorOf, openEditorWithAgentRecording, sendChatPrompt, waitForAnswer } from './agent-chat.ts'
import type { Application } from './application.ts'
import { CloudProcess, startApplicationAsUser } from './cloud-users.ts'
import { type EditorControls, openEditor } from './editor.ts'

const cloud = new CloudProcess()
let app: Application
beforeAll(() => cloud.start())
afterAll(async () => {
  await app?.stop()
  await cloud.stop()
})

test('AI usage is reported to the organisation once, and its limit and “off” also apply to chats', async () => {
  app = await startApplicationAsUser('Ada', cloud.origin)
  let { page } = await openEditor(app, 'Notes')
  const { org, file, token } = await page.evaluate(async () => {
    const { store } = window.__quorixEditor!.source as unknown as { store: StoreClient }
    const { id } = await store.orgs.create({ name: 'Studio' })
    const team = await store.teams.create(id, { name: 'Brand' })
    const folder = await store.projects.create(team.id, { name: 'Posters' })
    const { fileKey } = await store.projects.createFile(folder.id, { name: 'Poster' })
    const made = await store.admin.createPlanToken(id, {
      description: 'Figures',
      expiresInDays: 30,
      scopes: ['org:ai_usage_read'],
    })
    return { org: id, file: fileKey, token: made.token }
  })
  const record = (credits: number) =>
    page.evaluate(
      async ([fileKey, spent]) => {
        const { store } = window.__quorixEditor!.source as unknown as { store: StoreClient }
        await store.ai.record({ action: 'rewrite', providerId: 'ollama', credits: spent, fileKey })
      },
      [file, credits] as const,
    )
  await record(5)
  await cloud.kill()
  await record(3)
  await app.end('quit')
  await cloud.start()
  app = await app.restart()
  ;({ page } = await openEditor(app, 'Notes'))
  await record(4)
  const rule = (settings: { aiEnabled?: boolean; aiCreditLimit?: number }) =>
    page.evaluate(
      async ([id, change]) => {
        const { store } = window.__quorixEditor!.source as unknown as { store: StoreClient }
        await store.admin.updateSettings(id, change)
      },
      [org, settings] as const,
    )
  const refused = async (chats: EditorControls) => {
    const { turnId } = await sendChatPrompt(chats, 'Draw a frame')
    return errorOf(await waitForAnswer(chats, turnId))
  }
  await rule({ aiCreditLimit: 10 })
  // quitting the application sends usage reports that are still waiting
  app = await app.restart()
  const headers = { authorization: `Bearer ${token}` }
  const usage = await fetch(`${cloud.origin}/v1/ai_usage`, { headers }).then((answer) => answer.json())
  expect(usage.rows).toMatchObject([{ email: 'ada@example.com', editor_type: 'design', credits: 12 }])
  let chats = await openEditorWithAgentRecording(app, 'Notes')
  page = chats.page
  expect(await refused(chats)).toMatch(
    /^You've used all 10 AI credits for this month\. They reset on \w+ 1\.$/,
  )
  // the new rule applies at once, also in an open chat
  await rule({ aiEnabled: false })
  await expect.poll(() => refused(chats)).toBe('Your organization has turned off AI features.')
  // Going offline doesn't lift the rule: the application remembers the last known rules
  await cloud.kill()
  app = await app.restart()
  chats = await openEditorWithAgentRecording(app, 'Notes')
  expect(await refused(chats)).toBe('Your organization has turned off AI features.')
})
