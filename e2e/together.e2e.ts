import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { HomeBridge } from '../src/shared/bridge.ts'
import type { StoreClient } from '../src/shared/store/index.ts'
import { connectExternalAgent } from './agent-client.ts'
import { type Application, startApplication, waitUntil, waitUntilMouseReaches } from './application.ts'
import {
  CloudProcess,
  createFakeBrowser,
  followLink,
  shareLinkWithAnyone,
  signUpAndOpenLink,
  signUpAndShareByLink,
} from './cloud-users.ts'
import { type EditorControls, openEditor, switchToTab, waitForEditorOf } from './editor.ts'
import { singleColorPng } from './image-service.ts'

// Two users work in one file. Each test continues where the previous one ended.

const cloud = new CloudProcess()
let ada: Application
let ben: Application
let first: EditorControls
let second: EditorControls
beforeAll(async () => {
  await cloud.start()
  const [adasBrowser, bensBrowser] = [createFakeBrowser(), createFakeBrowser()]
  const screen = { MIRELO_HEADLESS: '1280x800' }
  ada = await startApplication({ env: { ...adasBrowser.env, ...screen } })
  first = await openEditor(ada, 'Plan')
  await ada.window.keyboard.press('f')
  await first.drag([400, 200], [700, 500])
  const link = await signUpAndShareByLink(ada, first, adasBrowser, cloud.origin, 'can view')
  ben = await startApplication({
    env: { ...bensBrowser.env, ...screen, MIRELO_SERVER: cloud.origin },
    settings: { theme: 'dark' },
  })
  second = await signUpAndOpenLink(ben, bensBrowser, 'Ben', link)
})
afterAll(async () => {
  await Promise.all([ada?.stop(), ben?.stop()])
  await cloud.stop()
})

/** Saves screenshots of both applications in the folder that `MIRELO_SHOTS` names, if it is set. */
async function saveScreenshots(name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await ada.window.screenshot({ path: join(folder, `${name}-ada.png`) })
  await ben.window.screenshot({ path: join(folder, `${name}-ben.png`) })
}
const button = ({ page }: EditorControls, name: string) => page.getByRole('button', { name, exact: true })
const camera = ({ page }: EditorControls) => page.evaluate(() => window.__quorixEditor!.engine.viewCenter())

test('a user who opened the file by its link is asked for the new password, and can cancel', async () => {
  await button(first, 'Share').click()
  // the field for an email address has the focus when the dialog opens
  const label = () => first.page.evaluate(() => document.activeElement?.getAttribute('aria-label'))
  await expect.poll(label).toBe('Email')
  await first.page.getByRole('button', { name: /Anyone/ }).click()
  await first.page.getByRole('switch', { name: 'Require a password' }).click()
  await first.page.getByRole('textbox', { name: /password/i }).fill('open sesame')
  await button(first, 'Save').click()
  const field = second.page.getByRole('textbox', { name: 'Password' })
  await field.fill('wrong')
  await button(second, 'Continue').click()
  await second.page.getByText('Incorrect password').waitFor()
  await button(second, 'Cancel').click()
  await button(second, 'Enter password').click()
  await saveScreenshots('password')
  await field.fill('open sesame')
  await button(second, 'Continue').click()
  await field.waitFor({ state: 'detached' })
  await ada.window.keyboard.press('Escape')
})

test('a viewer requests edit access, again after a refusal, and can then edit without reopening the file', async () => {
  const agent = await connectExternalAgent(ben)
  expect(await agent.call('create_nodes', { nodes: [{ type: 'FRAME' }] })).toMatchObject({ isError: true })
  await agent.close()
  await button(second, 'Ask to edit').click()
  // if Ada misses the toast, the Share button still shows the number of requests
  await first.page.getByRole('button', { name: /^Share ?1$/ }).waitFor()
  await saveScreenshots('asked')
  await button(first, 'Review').click()
  await saveScreenshots('request')
  // Enter in the dialog sends invitations, and must not approve Ben's request
  await button(first, 'Deny').waitFor()
  await ada.window.keyboard.press('Enter')
  await button(first, 'Deny').click()
  await button(second, 'Ask to edit').click()
  await button(first, 'Approve').click()
  // the notice above the canvas disappears when Ben is allowed to edit
  await button(second, 'Requested').waitFor({ state: 'detached' })
  await ada.window.keyboard.press('Escape')
  await second.click(500, 650)
  await ben.window.keyboard.press('r')
  await second.drag([420, 220], [520, 300])
  await expect
    .poll(() =>
      first.page.evaluate(() => {
        const { engine, store } = window.__quorixEditor!
        return engine.readNodes([store.page], { subtree: true }).filter((n) => n.type === 'ROUNDED_RECTANGLE')
          .length
      }),
    )
    .toBe(1)
})

test('a dragged layer ends up where it is dropped, whatever another user does to its parents', async () => {
  const onPage = ({ page }: EditorControls, type: string) =>
    page.evaluate((type) => {
      const { engine, store } = window.__quorixEditor!
      const found = engine.readNodes([store.page], { subtree: true }).filter((node) => node.type === type)
      return found.map(({ guid }) => {
        let [x, y] = [0, 0]
        for (
          let at = engine.readNode(guid);
          at && at.type !== 'CANVAS';
          at = engine.readNode(at.parentIndex!.guid!)
        ) {
          x += at.transform!.m02
          y += at.transform!.m12
        }
        return `${Math.round(x)},${Math.round(y)}`
      })
    }, type)
  const run = ({ page }: EditorControls, command: string, type: string) =>
    page.evaluate(
      ([command, type]) => {
        const { engine, store } = window.__quorixEditor!
        const [layer] = engine.readNodes([store.page], { subtree: true }).filter((node) => node.type === type)
        engine.setSelection([layer!.guid])
        engine.runCommand(command as 'DELETE')
      },
      [command, type] as const,
    )
  const hold = async (from: [number, number], to: [number, number]) => {
    await first.moveTo(...from)
    await ada.window.mouse.down()
    await first.moveTo(...to)
  }
  // Ben puts the rectangle into a frame while Ada is dragging it
  const [before] = await onPage(first, 'ROUNDED_RECTANGLE')
  const [x, y] = await first.page.evaluate((place) => {
    const { engine, store } = window.__quorixEditor!
    const layers = engine.readNodes([store.page], { subtree: true })
    engine.setSelection(layers.flatMap(({ guid, type }) => (type === 'ROUNDED_RECTANGLE' ? guid : [])))
    engine.setCamera({ x: 200, y: 0, zoom: 1 })
    const [left, top] = place.split(',').map(Number) as [number, number]
    return [left + 220, top + 20] as const
  }, before!)
  await hold([x, y], [x + 200, y + 100])
  await run(second, 'FRAME_SELECTION', 'ROUNDED_RECTANGLE')
  await second.waitUntilSaved()
  await ada.window.waitForTimeout(1000)
  await ada.window.mouse.up()
  const dropped = before!.split(',').map(Number)
  const place = `${dropped[0]! + 200},${dropped[1]! + 100}`
  for (const hands of [first, second])
    await expect.poll(() => onPage(hands, 'ROUNDED_RECTANGLE')).toEqual([place])
  // Ben deletes the frame in which Ada is drawing
  await first.click(500, 650)
  await ada.window.keyboard.press('o')
  await hold([450, 420], [550, 480])
  await second.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const frames = engine.readNodes([store.page], { subtree: true }).filter(({ type }) => type === 'FRAME')
    engine.setSelection(frames.map(({ guid }) => guid))
    engine.runCommand('DELETE')
  })
  await second.waitUntilSaved()
  await ada.window.waitForTimeout(11_000)
  const drawn = await onPage(first, 'ELLIPSE')
  await ada.window.mouse.up()
  await saveScreenshots('drawn')
  expect(drawn).toHaveLength(1)
  for (const hands of [first, second]) await expect.poll(() => onPage(hands, 'ELLIPSE')).toEqual(drawn)
  // Ada's ellipse keeps its position when Ben undoes the deletion
  await second.page.evaluate(() => window.__quorixEditor!.engine.undo())
  for (const hands of [first, second]) {
    await expect.poll(() => onPage(hands, 'ROUNDED_RECTANGLE')).toEqual([place])
    expect(await onPage(hands, 'ELLIPSE')).toEqual(drawn)
  }
  // deleting the frame again doesn't affect a layer that Ada is dragging out of it
  await first.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const layers = engine.readNodes([store.page], { subtree: true })
    engine.setSelection(layers.flatMap(({ guid, type }) => (type === 'ROUNDED_RECTANGLE' ? guid : [])))
  })
  await hold([x + 200, y + 100], [450, 640])
  await second.page.evaluate(() => window.__quorixEditor!.engine.redo())
  await second.waitUntilSaved()
  await ada.window.waitForTimeout(1000)
  const [taken] = await onPage(first, 'ROUNDED_RECTANGLE')
  await ada.window.mouse.up()
  expect(taken).not.toBe(place)
  await expect.poll(() => onPage(first, 'FRAME')).toEqual([])
  const expectTaken = async () => {
    for (const hands of [first, second])
      await expect.poll(() => onPage(hands, 'ROUNDED_RECTANGLE')).toEqual([taken])
  }
  await expectTaken()
  await saveScreenshots('taken')
  await second.page.evaluate(() => window.__quorixEditor!.engine.undo())
  await expect.poll(() => onPage(first, 'FRAME')).not.toEqual([])
  await expectTaken()
  await first.page.evaluate(() => window.__quorixEditor!.engine.undo())
  for (const hands of [first, second])
    await expect.poll(() => onPage(hands, 'ROUNDED_RECTANGLE')).toEqual([place])
})

test('edits of a list’s item apply to that item, although another user changes the list', async () => {
  const write = ({ page }: EditorControls, fields: object) =>
    page.evaluate(([id, fields]) => window.__quorixEditor!.setProps([id], fields, 'Change'), [
      shape,
      fields,
    ] as const)
  const read = ({ page }: EditorControls) =>
    page.evaluate((id) => {
      const { fillPaints = [], annotations = [] } = window.__quorixEditor!.engine.readNode(id)!
      const reds = fillPaints.map(({ color }) => Math.round(color!.r * 100))
      return [reds.join(), annotations.map(({ labelV2 }) => labelV2).join()]
    }, shape)
  const fill = (r: number) => ({ type: 'SOLID', color: { r, g: 0, b: 0, a: 1 } })
  const note = (text: string) => ({ label: text, labelV2: text })
  const shape = await second.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    return engine.readNodes([store.page], { subtree: true }).find((n) => n.type === 'ROUNDED_RECTANGLE')!.guid
  })
  await write(second, {
    fillPaints: [fill(0), fill(0.2), fill(0.4), fill(0.6)],
    annotations: [note('One'), note('Two'), note('Three')],
  })
  await expect.poll(() => read(first)).toEqual(['0,20,40,60', 'One,Two,Three'])
  await first.page.evaluate((id) => window.__quorixEditor!.engine.setSelection([id]), shape)

  // Ada is typing a colour in one row and has the colour picker of another one open, while Ben changes the list of
  // fills
  const rows = first.page.locator('[data-paints=fillPaints] .panel-item')
  await expect.poll(() => rows.count()).toBe(4)
  await rows.nth(2).getByRole('textbox').first().fill('FF')
  await write(second, { fillPaints: [fill(0.2), fill(0.4), fill(0.6)] })
  await expect.poll(() => rows.count()).toBe(3)
  await saveScreenshots('half-typed')
  await ada.window.keyboard.type('0000')
  await ada.window.keyboard.press('Enter')
  await expect.poll(async () => (await read(second))[0]).toBe('100,40,60')
  await rows
    .nth(1)
    .getByRole('button', { name: /^Solid color hex/ })
    .click()
  const picker = first.page.getByRole('dialog', { name: 'Color picker' })
  await picker.waitFor()
  await write(second, { fillPaints: [fill(0.4), fill(0.6)] })
  await expect.poll(() => rows.count()).toBe(2)
  await saveScreenshots('picker')
  await picker.getByRole('textbox').first().fill('330000')
  await ada.window.keyboard.press('Enter')
  await expect.poll(async () => (await read(second))[0]).toBe('20,60')
  await write(second, { fillPaints: [fill(0.6)] })
  await picker.waitFor({ state: 'detached' })

  // if the selected row is deleted by Ben, Delete removes neither the next row nor the layer
  await write(second, { fillPaints: [fill(0), fill(0.6)] })
  await expect.poll(() => rows.count()).toBe(2)
  // click the row's margin, next to its fields
  const { width } = (await rows.nth(0).boundingBox())!
  await rows.nth(0).click({ position: { x: width + 4, y: 12 }, force: true })
  await first.page.locator('.panel-item[data-selected]').waitFor()
  await write(second, { fillPaints: [fill(0)] })
  await expect.poll(() => rows.count()).toBe(1)
  await ada.window.keyboard.press('Delete')
  expect((await read(first))[0]).toBe('0')

  // Ada is editing a note for developers while Ben deletes the note before it
  const openNote = (index: number) =>
    first.page.evaluate(
      ([ref, index]) =>
        window.__quorixEditor!.ui.set({
          annotationEditor: { ref, index, x: 400, y: 200, width: 100, height: 20 },
        }),
      [shape, index] as const,
    )
  await openNote(1)
  const editor = first.page.getByRole('dialog', { name: 'Annotation' })
  await editor.getByRole('textbox').fill('Two, edited')
  await write(second, { annotations: [note('Two'), note('Three')] })
  await expect.poll(async () => (await read(first))[1]).toBe('Two,Three')
  await saveScreenshots('note')
  await button(first, 'Done').click()
  await expect.poll(async () => (await read(second))[1]).toBe('Two, edited,Three')
  await openNote(1)
  await editor.waitFor()
  await write(second, { annotations: [note('Two')] })
  await editor.waitFor({ state: 'detached' })
  await write(second, { annotations: null })
  await ada.window.keyboard.press('Escape')
})

test('a reopened form keeps the typed text, without reverting another user’s changes', async () => {
  const versionOf = ({ page }: EditorControls) =>
    page.evaluate(async () => (await window.__quorixEditor!.source.listVersions!())[0]!)
  await first.page.evaluate(() => window.__quorixEditor!.source.saveVersion!({ title: 'Draft' }))
  const { id } = await versionOf(first)
  const open = () =>
    first.page.evaluate(async (id) => {
      const { source, ui } = window.__quorixEditor!
      const version = (await source.listVersions!()).find((each) => each.id === id)!
      ui.set({ savepoint: { version } })
    }, id)
  const dialog = first.page.getByRole('dialog', { name: 'Edit version information' })
  const about = dialog.getByRole('textbox', { name: 'Describe what changed' })
  await open()
  await about.fill('All screens')
  await ada.window.keyboard.press('Escape')
  await ada.window.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await second.page.evaluate(
    (id) => window.__quorixEditor!.source.updateVersion!(id, { title: 'For Monday' }),
    id,
  )
  await open()
  await expect.poll(() => dialog.getByRole('textbox', { name: 'Title' }).inputValue()).toBe('For Monday')
  expect(await about.inputValue()).toBe('All screens')
  await saveScreenshots('version')
  await button(first, 'Save').click()
  await dialog.waitFor({ state: 'detached' })
  expect(await versionOf(second)).toMatchObject({ title: 'For Monday', description: 'All screens' })
})

test('users see each other’s cursors, present and follow each other', async () => {
  await first.moveTo(500, 600)
  await second.moveTo(600, 400)
  await button(first, 'Follow Ben').waitFor()
  await ben.window.keyboard.press('/')
  await ben.window.keyboard.type('Look here')
  await saveScreenshots('chat')
  await ben.window.keyboard.press('Escape')

  await button(first, 'People in this file').click()
  await first.page.getByRole('menuitem', { name: 'Spotlight me' }).click()
  await second.page.getByText('Ada is spotlighting').waitFor()
  await saveScreenshots('offer')
  await button(second, 'Stop').waitFor()
  await first.page.evaluate(() => window.__quorixEditor!.engine.centerOn(1234, 567, 1))
  await expect.poll(async () => Math.round((await camera(second)).x)).toBe(1234)
  await first.page.getByText('1 follower').waitFor()
  await saveScreenshots('following')
  await second.click(500, 400)
  await first.page.getByText('1 follower').waitFor({ state: 'detached' })
  await first.page.evaluate(() => window.__quorixEditor!.engine.centerOn(0, 0, 1))
  await second.page.waitForTimeout(300)
  expect((await camera(second)).x).toBeGreaterThan(1000)
})

test('developers share links and statuses, and another user’s edits mark the design as changed', async () => {
  await ben.window.keyboard.press('Escape')
  const design = await first.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const [frame] = engine.readNodes([store.page], { subtree: true }).filter(({ type }) => type === 'FRAME')
    engine.setSelection([frame.guid])
    return frame.guid
  })
  const select = (hands: EditorControls) =>
    hands.page.evaluate((id) => window.__quorixEditor!.engine.setSelection([id]), design)
  await select(second)
  await ada.window.keyboard.press('Shift+D')
  await ben.window.keyboard.press('Shift+D')
  await button(first, 'Add a dev resource link').click()
  await first.page.getByRole('textbox', { name: 'Dev resource link' }).fill('https://github.com/acme/card')
  await ada.window.keyboard.press('Enter')
  await button(second, 'card · github.com').waitFor()

  const status = ({ page }: EditorControls) => page.locator('.dev-head .dev-status')
  const move = (hands: EditorControls) =>
    hands.page.evaluate(
      (id) => window.__quorixEditor!.setProps([id], { opacity: Math.random() }, 'Opacity'),
      design,
    )
  await button(first, 'Set status').click()
  await first.page.getByRole('menuitemcheckbox', { name: 'Ready for dev' }).click()
  await expect.poll(() => status(second).innerText()).toBe('Ready for dev')
  // Ben edits the design in the same second in which its status was set
  for (const reason of ['First', 'Second']) {
    await ben.window.keyboard.press('Shift+D')
    // Dev Mode doesn't allow edits, so wait until it is closed
    await second.page.getByRole('region', { name: 'Inspect panel' }).waitFor({ state: 'hidden' })
    await move(second)
    await ben.window.keyboard.press('Shift+D')
    await expect.poll(() => status(first).innerText()).toContain('Changed')
    await first.page.evaluate((ref) => window.__quorixEditor!.ui.set({ compare: { ref } }), design)
    await first.page.getByRole('textbox', { name: 'Reason' }).fill(reason)
    await button(first, 'Done with changes').click()
    await expect.poll(() => status(second).innerText()).toBe('Ready for dev')
  }
  await saveScreenshots('ready')
  for (const app of [ada, ben]) await app.window.keyboard.press('Shift+D')
})

test('users join a call, mute themselves and leave', async () => {
  for (const [app, hands] of [
    [ada, first],
    [ben, second],
  ] as const) {
    await button(hands, 'People in this file').click()
    await hands.page.getByRole('menuitem', { name: 'Start conversation' }).click()
    await hands.page.getByRole('region', { name: 'Audio conversation' }).waitFor()
    await app.window.waitForTimeout(100)
  }
  for (const { page } of [first, second]) await page.locator('.people-audio .people-face').waitFor()
  await saveScreenshots('audio')
  await button(second, 'Mute').click()
  await button(second, 'Unmute').waitFor()
  for (const hands of [first, second]) await button(hands, 'Leave').click()
})

test('a mention creates a notification that opens its thread, and offline no comment is lost', async () => {
  await ada.window.keyboard.press('Escape')
  await first.click(300, 650)
  await ada.window.keyboard.press('c')
  await first.click(500, 300)
  await first.page.getByRole('textbox', { name: 'Add a comment' }).waitFor()
  await ada.window.keyboard.type('Look @b')
  await first.page.getByRole('option', { name: /Ben/ }).waitFor()
  await saveScreenshots('mention')
  await ada.window.keyboard.press('Enter')
  // undo restores the typed text, and typing then continues after it
  await ada.window.keyboard.press('Control+z')
  await ada.window.keyboard.type('e')
  const field = first.page.getByRole('textbox', { name: 'Add a comment' })
  expect(await field.innerText()).toBe('Look @be')
  await ada.window.keyboard.press('Enter')
  await ada.window.keyboard.type('is this right?')
  await ada.window.keyboard.press('Enter')
  const pin = (hands: EditorControls) => hands.page.locator('.comment-pin:not([data-draft])')
  await pin(second).waitFor()

  // Ben gets a notification in Home
  await (await ben.frame('tabbar')).locator('.ds-strip-home').click()
  const files = await ben.frame('files')
  await waitUntilMouseReaches(ben, files)
  await files.getByRole('button', { name: /Notifications, \d unread/ }).click()
  await saveScreenshots('bell')
  await files.getByRole('button', { name: /Ada mentioned you/ }).click()
  const thread = (hands: EditorControls) => hands.page.getByRole('dialog', { name: 'Comment thread' })
  await thread(second).getByRole('textbox', { name: 'Reply' }).waitFor()
  await thread(second).getByRole('textbox', { name: 'Reply' }).fill('It is')
  await ben.window.keyboard.press('Enter')
  await thread(second).getByRole('button', { name: 'Add reaction' }).first().click({ force: true })
  await second.page.getByRole('button', { name: 'thumbs up +1' }).first().click()

  await pin(first).click()
  await thread(first).getByText('It is', { exact: true }).waitFor()
  // a reply that wasn't sent is still there when the thread is opened again
  await thread(first).getByRole('textbox', { name: 'Reply' }).fill('Then')
  await thread(first).getByRole('button', { name: 'Close' }).click()
  await pin(first).click()
  await expect.poll(() => thread(first).getByRole('textbox', { name: 'Reply' }).innerText()).toBe('Then')
  await thread(first).getByRole('button', { name: '👍 1 reaction' }).waitFor()
  await saveScreenshots('answered')

  // Ada's agent edits the comment: Ben sees the new text, and is still mentioned
  const agent = await connectExternalAgent(ada)
  const asked = async () => (await agent.json('get_comments')).threads[0].comments[0]
  const { id: commentId, mentions } = await asked()
  expect(mentions).toHaveLength(1)
  await agent.json('edit_comment', { commentId, message: 'Is it right now?' })
  await thread(second).getByText('Is it right now?').waitFor()
  expect((await asked()).mentions).toEqual(mentions)
  await agent.close()

  await cloud.kill()
  const reply = thread(first).getByRole('textbox', { name: 'Reply' })
  await reply.fill('Lost?')
  await reply.press('Enter')
  // the text of a failed comment returns to the field, with an empty line after it
  await expect.poll(async () => (await reply.innerText()).trim(), { timeout: 60_000 }).toBe('Lost?')
  await thread(first).getByRole('button', { name: 'Close' }).click()
  await first.click(600, 400)
  await first.page.getByRole('textbox', { name: 'Add a comment' }).fill('Nor this')
  await ada.window.keyboard.press('Enter')
  const draft = first.page.getByRole('textbox', { name: 'Add a comment' })
  await expect.poll(() => draft.innerText().catch(() => ''), { timeout: 60_000 }).toBe('Nor this')
  await saveScreenshots('offline')
  await cloud.start()
  await expect
    .poll(
      async () => {
        await draft.press('Enter').catch(() => {})
        return pin(second).count()
      },
      { timeout: 60_000, interval: 3000 },
    )
    .toBe(2)
})

test('a colleague with other brands changes neither the shared brands library nor a shared social file', async () => {
  const addBrand = ({ page }: EditorControls, name: string, hex: string) =>
    page.evaluate(
      async ([name, hex, data]) => {
        const { brands } = (window.__quorixEditor!.source as unknown as { store: StoreClient }).store
        const { id: brandId } = await brands.saveBrand({ name, colors: [{ name: 'Primary', hex }] })
        await brands.addImage({ brandId, role: 'logo', data })
        return brandId
      },
      [name, hex, singleColorPng(80, 40, [200, 30, 90]).toString('base64')] as const,
    )
  const share = async (hands: EditorControls) => {
    await button(hands, 'Share').click()
    return shareLinkWithAnyone(ada, hands)
  }
  /** Returns the brands in the library, and the type of fill that each logo has. */
  const library = ({ page }: EditorControls) =>
    page.evaluate(() => {
      const { engine } = window.__quorixEditor!
      const nodes = engine.readNodes(['0:0'], { subtree: true })
      const modes = nodes.find(({ type, name }) => type === 'VARIABLE_SET' && name === 'Brand')
      const logos = nodes.filter(({ type, name }) => type === 'SYMBOL' && name?.startsWith('Brand='))
      return {
        modes: modes?.variableSetModes?.map(({ name }) => name),
        logos: logos.map(({ name, fillPaints }) => `${name?.slice(6)} ${fillPaints?.[0]?.type}`),
      }
    })
  const [rose] = [await addBrand(first, 'Rose', '#C81E5A'), await addBrand(first, 'Ada', '#0044AA')]
  await addBrand(second, 'Ben', '#00AA44')

  await (await ada.frame('tabbar')).locator('.ds-strip-home').click()
  const home = await ada.frame('files')
  await waitUntilMouseReaches(ada, home)
  const place = home.getByRole('navigation', { name: 'Places' }).getByRole('button', { name: 'Brands' })
  await place.click()
  // clicking the section in the sidebar again returns to its list
  await home.getByRole('button', { name: 'Open Rose' }).click()
  await place.click()
  await home.getByRole('button', { name: 'Create brands library' }).click()
  const tab = await waitUntil('the library', async () =>
    (await ada.state()).windows[0].state.tabs.find(({ title }: { title: string }) => title === 'Brands'),
  )
  const hers = await waitForEditorOf(ada, tab.fileKey)
  const written = { modes: ['Ada', 'Rose'], logos: ['Ada IMAGE', 'Rose IMAGE'] }
  await expect.poll(() => library(hers)).toEqual(written)
  await ada.window.keyboard.press('Escape')

  const his = await followLink(ben, await share(hers))
  await his.page.getByText('Brands library · 1 brand changed').waitFor()
  await button(his, 'Update').click()
  await his.page.getByRole('checkbox', { name: 'Rose' }).waitFor()
  await saveScreenshots('brands')
  await button(his, 'Keep all').click()
  const both = { modes: ['Ada', 'Rose', 'Ben'], logos: ['Ada IMAGE', 'Rose IMAGE', 'Ben IMAGE'] }
  for (const hands of [his, hers]) await expect.poll(() => library(hands)).toEqual(both)
  await hers.page.getByText('Brands library · up to date').waitFor()

  // brands are only removed from the library if the user has selected them by name
  await button(hers, 'Update').click()
  await hers.page.getByRole('checkbox', { name: 'Ben' }).click()
  await button(hers, 'Remove selected').click()
  for (const hands of [his, hers]) await expect.poll(() => library(hands)).toEqual(written)

  const key = await home.evaluate(async () => {
    const { nav } = window.quorix as HomeBridge
    return (await nav.newFile({ editorType: 'buzz' })).fileKey
  })
  const board = await waitForEditorOf(ada, key)
  await button(board, 'Instagram post').click()
  const records = ({ page }: EditorControls) =>
    page.evaluate(() => {
      const { engine, store } = window.__quorixEditor!
      return JSON.stringify(
        // compare only the posts' own data, since the list of their problems is stored later
        engine
          .readNodes([store.page], { subtree: true })
          .map(({ pluginData }) => pluginData?.filter(({ key }) => key === 'post')),
      )
    })
  await board.page.getByRole('combobox', { name: 'Brand' }).first().click()
  await board.page.getByRole('option', { name: 'Rose' }).click()
  await expect.poll(() => records(board)).toContain(rose)
  const shared = await followLink(ben, await share(board))
  await expect.poll(() => records(shared)).toContain(rose)
  const before = await records(shared)
  await shared.page.evaluate(() => window.__quorixEditor!.engine.setCamera({ x: 400, y: 300, zoom: 0.2 }))
  await shared.page.locator('.canvas-profile .phone-name').dblclick()
  await shared.page.getByText('This board’s brand isn’t on this computer').waitFor()
  await saveScreenshots('profile')
  expect(await shared.page.getByRole('textbox', { name: 'Brand name' }).count()).toBe(0)
  expect(await records(shared)).toBe(before)
})

test('all users see that a file was renamed, also offline, or moved to Trash', async () => {
  const titles = async (app: Application) =>
    (await app.state()).windows[0].state.tabs.map(({ title }: { title: string }) => title)
  const rename = ({ page }: EditorControls, name: string) =>
    page.evaluate((name) => window.__quorixEditor!.source.rename!(name), name)
  await switchToTab(ben, 'Plan', second)
  await rename(first, 'Master plan')
  await expect.poll(() => titles(ben)).toContain('Master plan')
  await cloud.kill()
  await rename(second, 'Site plan')
  await cloud.start()
  await expect.poll(() => titles(ada), { timeout: 60_000 }).toContain('Site plan')

  // deleting the file closes Ada's tab, while Ben's stays open
  await (await ada.frame('tabbar')).locator('.ds-strip-home').click()
  const home = await ada.frame('files')
  await waitUntilMouseReaches(ada, home)
  await home.getByRole('navigation', { name: 'Places' }).getByRole('button', { name: 'Drafts' }).click()
  await home.getByRole('option', { name: 'Site plan' }).click()
  await ada.window.keyboard.press('Delete')
  await expect.poll(() => titles(ada)).not.toContain('Site plan')
  const notice = second.page.getByText('This file is in Trash')
  await notice.waitFor()
  await saveScreenshots('trash')
  await home.getByRole('button', { name: 'Undo' }).click()
  await notice.waitFor({ state: 'detached' })
  expect(await titles(ben)).toContain('Site plan')
})
