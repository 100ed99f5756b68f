// Measures how long an AI agent waits after it has requested 24 social media posts. The request is finished when the
// posts are on the board and the tasks to design them have started.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { FakeAgentPrograms } from '../../e2e/agent-programs.ts'
import { startApplication, waitUntil } from '../../e2e/application.ts'
import { createAndOpenSocialFile, waitForEditorOf } from '../../e2e/editor.ts'
import { startFakeImageService } from '../../e2e/image-service.ts'
import type { StoreClient } from '../../src/shared/store/index.ts'

/**
 * Drives the real application with a fake agent program and a fake image service. Both must exist
 * before the application starts, because it learns about them from its environment.
 */
export async function measurePostCreation(): Promise<void> {
  const home = mkdtempSync(join(tmpdir(), 'mirelo-studio-'))
  const programs = new FakeAgentPrograms(join(home, 'standins'))
  programs.install('claude')
  programs.setSignedIn('claude')
  const formats = ['post', 'story', 'square', 'instagram.reel']
  // One product in four formats with six variations each makes the 24 posts.
  const args = { brand: 'Aqua', products: ['Jerrycan'], formats, variations: 6 }
  programs.setScenario({
    turns: { 'Finish one social post': [{ wait: 600_000 }], 'Twenty-four': [{ call: 'make_posts', args }] },
  })
  const service = await startFakeImageService()
  // The folder of the fake programs comes first in PATH, so its `claude` is found before an
  // installed one.
  const env = {
    ...programs.env,
    HOME: home,
    PATH: `${programs.bin}:/usr/bin:/bin`,
    MIRELO_GEMINI: service.geminiUrl,
    QUORIX_TEST_KEY: '42'.repeat(32),
  }
  const app = await startApplication({ userData: join(home, 'data'), env })
  try {
    const { page, fileKey } = await createAndOpenSocialFile(app)
    // The brand and product must have the names that `args` uses.
    await page.evaluate(async () => {
      const { brands } = (window.__quorixEditor!.source as unknown as { store: StoreClient }).store
      const { id: brandId } = await brands.saveBrand({ name: 'Aqua' })
      await brands.saveProduct({ brandId, name: 'Jerrycan' })
      type Calls = Record<string, (given: object) => Promise<unknown>>
      const { ai, agents } = window.quorix as unknown as { ai: Calls; agents: Calls }
      await ai.setImageKey!({ provider: 'gemini', key: 'k' })
      await agents.setSettings!({ manager: { image: { providerId: 'gemini-images' } } })
    })
    await page.evaluate(() => location.reload())
    // The reload replaces the page's editor, so the code has to wait for the new one.
    const board = await waitForEditorOf(app, fileKey)
    await board.page.getByRole('button', { name: 'Agents', exact: true }).first().click()
    const field = board.page.locator('.agents-panel').getByRole('textbox', { name: 'Message' })
    await field.fill('Twenty-four posts')
    await field.press('Enter')
    // The time comes from the log entry and not from this loop, so the pauses between two looks
    // don't add to it.
    const made = await waitUntil('the posts', () =>
      programs.readLog().find(({ call }) => call === 'make_posts'),
    )
    // A failed call is logged too, and would otherwise pass for a fast one.
    if (made.isError) throw new Error(made.text)
    console.log(`studio.start ${(made.ms / 1000).toFixed(2)} s (aim 1)`)
  } finally {
    // The application stops first, because it still uses the service and the folder.
    await app.stop()
    await service.close()
    rmSync(home, { recursive: true, force: true })
  }
}
