/** Opens editors in the real application and controls them with mouse and keyboard. */
import { renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import type { HomeBridge } from '../src/shared/bridge.ts'
import { encodeMessage, type NodeChange } from '../src/shared/schema/index.ts'
import type { PublishAsset, StoreClient } from '../src/shared/store/index.ts'
import { type Application, waitUntil, waitUntilMouseReaches } from './application.ts'

export interface EditorControls {
  readonly page: Frame
  readonly fileKey: string
  /** Drags with the mouse from one point of the canvas to another. */
  drag(from: [number, number], to: [number, number]): Promise<void>
  click(x: number, y: number): Promise<void>
  moveTo(x: number, y: number): Promise<void>
  /** Returns the document's records in a form that can be compared with those of another editor or of another time. */
  readDocument(): Promise<Record<string, unknown>>
  /** Resolves when the store has received every change. */
  waitUntilSaved(): Promise<void>
  /**
   * Resolves when everything that a tab saves when the user leaves it is on disk. In addition to the document, these
   * are chats, the current page and the camera.
   */
  kept(): Promise<void>
  /** Reloads the page and waits for its editor. */
  reload(): Promise<void>
}

/** Opens a file in a tab and waits for its editor. Creates a new file if no key is given. */
export async function openEditor(
  app: Application,
  fileName: string,
  fileKey?: string,
): Promise<EditorControls> {
  const home = await app.frame('files')
  const key = await home.evaluate(
    async ([title, known]) => {
      const { nav } = window.quorix as HomeBridge
      if (!known) return (await nav.newFile({ name: title })).fileKey
      await nav.openFile({ fileKey: known, title })
      return known
    },
    [fileName, fileKey] as const,
  )
  return waitForEditorOf(app, key)
}

/** Creates a file for social media posts from Home, as users do, and returns its editor. */
export async function createAndOpenSocialFile(app: Application): Promise<EditorControls> {
  const home = await app.frame('files')
  await home.getByRole('button', { name: 'New Social file' }).click()
  const fileKey = await waitUntil('the new file’s tab', async () => {
    const [tab] = (await app.state()).windows[0].state.tabs as { fileKey: string }[]
    return tab?.fileKey
  })
  return waitForEditorOf(app, fileKey)
}

/** Brings the tab of an editor to the front. */
export async function switchToTab(app: Application, name: string, hands: EditorControls): Promise<void> {
  await openEditor(app, name, hands.fileKey)
  await waitUntilMouseReaches(app, hands.page)
}

/** Returns the editor of a file that is already open. */
export async function waitForEditorOf(app: Application, fileKey: string): Promise<EditorControls> {
  const page = await waitUntil(`the editor of ${fileKey}`, async () => {
    for (const frame of app.windows().flatMap((window) => window.frames())) {
      if (!frame.url().includes('editor')) continue
      const key = await frame.evaluate(() => window.__quorixEditor?.source.fileKey).catch(() => null)
      if (key === fileKey) return frame
    }
    return null
  })
  const { mouse } = app.window
  const at = async (x: number, y: number): Promise<[number, number]> => {
    const box = await (await page.frameElement()).boundingBox()
    return [x + (box?.x ?? 0), y + (box?.y ?? 0)]
  }
  return {
    page,
    fileKey,
    async drag(from, to) {
      await mouse.move(...(await at(...from)))
      await mouse.down()
      await mouse.move(...(await at(...to)), { steps: 8 })
      await mouse.up()
    },
    async click(x, y) {
      await mouse.click(...(await at(x, y)))
    },
    async moveTo(x, y) {
      await mouse.move(...(await at(x, y)), { steps: 4 })
    },
    readDocument: () =>
      page.evaluate(() => {
        const { engine } = window.__quorixEditor!
        const pages = engine.pages().map((each) => each.guid)
        const nodes = engine.readNodes(pages, { subtree: true })
        return Object.fromEntries(nodes.map(({ editInfo: _, ...node }) => [node.guid, node]))
      }),
    waitUntilSaved: () => page.evaluate(() => window.__quorixEditor!.source.flush()),
    kept: () => page.evaluate(() => window.__quorixEditor!.flush('hide')),
    async reload() {
      const before = await page.evaluate(() => {
        // delay the reload, because the driver must receive the return value first
        setTimeout(() => location.reload(), 50)
        return performance.timeOrigin
      })
      const isNew = (old: number) => performance.timeOrigin > old && !!window.__quorixEditor
      await waitUntil('the page anew', () => page.evaluate(isNew, before).catch(() => false))
    },
  }
}

/** Moves a file into a folder, publishes all its assets as a library, and adds the library to another file. */
export const publishAndEnableLibrary = (library: EditorControls, userFile: EditorControls) =>
  library.page.evaluate(async (userKey) => {
    const { engine, source } = window.__quorixEditor!
    const { workspace, libraries } = (source as unknown as { store: StoreClient }).store
    const libraryFileKey = source.fileKey!
    const folder = await workspace.createFolder({ name: 'Systems' })
    await workspace.moveFiles([libraryFileKey], folder.id)
    const keys = engine.ensureAssetKeys().map(({ key }) => key)
    const assets = engine.encodeAssetsKiwi(keys).assets.map(({ bytes, id, ...info }) => ({
      ...info,
      guid: id,
      payload: bytes,
    }))
    await libraries.publish({ libraryFileKey, assets: assets as unknown as PublishAsset[] })
    await libraries.setEnabled(userKey, libraryFileKey, true)
  }, userFile.fileKey)

let sent = 0
/** Lets the store receive a change as if a colleague had made it on another device. */
export function simulateColleagueChange(
  { userData }: Application,
  fileKey: string,
  ...nodeChanges: NodeChange[]
) {
  const bytes = encodeMessage({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges })
  const name = `${String(++sent).padStart(6, '0')}.${fileKey}`
  writeFileSync(join(userData, name), bytes)
  renameSync(join(userData, name), join(userData, 'colleague', name))
}
