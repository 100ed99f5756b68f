import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Engine } from '../engine/index.ts'
import { PROTOTYPE_DOCUMENT } from '../src/renderer/editor/samples/prototype.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor, switchToTab } from './editor.ts'
import { decodePng } from './image-difference.ts'
import {
  createLinkedScreens,
  currentScreenName,
  percentDifferentFromExport,
  slowDownFrames,
} from './prototype-player.ts'

// A designer plays prototypes over the editor and in a separate tab, and continues to edit while they are playing.

let app: Application
let editor: EditorControls
beforeAll(async () => {
  app = await startApplication()
  editor = await openEditor(app, 'Played')
  await editor.page.evaluate((document) => {
    const { engine, store } = window.__quorixEditor!
    const nodeChanges = document
      .filter(({ type, guid }) => type !== 'DOCUMENT' && type !== 'CANVAS' && guid)
      .map((node) =>
        node.parentIndex?.guid === '0:1'
          ? { ...node, parentIndex: { ...node.parentIndex, guid: store.page } }
          : node,
      )
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 0, nodeChanges }, 'user')
  }, PROTOTYPE_DOCUMENT.nodeChanges ?? [])
})
afterAll(() => app.stop())

const press = (keys: string) => app.window.keyboard.press(keys)
type Player = { __quorixPresent?: Engine }

/** Returns the name of the screen that the prototype shows, or null while none is playing. */
const screen = (page: Frame) =>
  page.evaluate(() => {
    const player = (window as Player).__quorixPresent
    const ref = player?.presentState({ peek: true })?.screen
    return ref ? (player!.readNode(ref)?.name ?? null) : null
  })
const shows = (page: Frame, name: string | null) =>
  waitUntil(`the screen ${name}`, async () => (await screen(page)) === name)

test('a presentation over the editor receives all keys, and changes neither file nor undo history', async () => {
  await editor.waitUntilSaved()
  const before = await editor.readDocument()
  const undo = () => editor.page.evaluate(() => window.__quorixEditor!.engine.undoState().undoLabel)
  const label = await undo()
  await editor.page.getByRole('button', { name: 'Present options' }).click()
  await editor.page.getByRole('menuitem', { name: 'Present in this tab' }).click()
  await shows(editor.page, 'Start')
  await press('ArrowRight')
  await shows(editor.page, 'Details')
  // in the editor, R chooses the rectangle tool and Delete removes the selection, but here the prototype receives the
  // keys
  await press('r')
  await shows(editor.page, 'Start')
  await press('Delete')
  await press('Escape')
  await shows(editor.page, null)
  expect(await editor.readDocument()).toEqual(before)
  expect(await undo()).toBe(label)
})

test('a full presentation continues where the preview next to the canvas was closed', async () => {
  await editor.page.evaluate(() => window.__quorixEditor!.engine.setSelection([]))
  await press('Shift+Space')
  await shows(editor.page, 'Start')
  await editor.page.locator('.preview-viewer canvas').first().focus()
  await press('ArrowRight')
  await shows(editor.page, 'Details')
  await press('Shift+Space')
  await editor.page.getByRole('region', { name: 'Preview' }).waitFor({ state: 'hidden' })
  await editor.page.getByRole('button', { name: 'Present options' }).click()
  await editor.page.getByRole('menuitem', { name: 'Present in this tab' }).click()
  await shows(editor.page, 'Details')
  const { scale, scaleOrder } = await editor.page.evaluate(
    () => (window as Player).__quorixPresent!.presentState({ peek: true })!,
  )
  // the full presentation uses its default scale, not the scale that fits the preview's narrow column
  expect(scale).toBe(scaleOrder[0])
  await press('Escape')
  await shows(editor.page, null)
})

test('a prototype in a separate tab shows later edits', async () => {
  await press('Control+Alt+Enter')
  const page = await waitUntil('the prototype’s tab', () =>
    app
      .windows()
      .flatMap((window) => window.frames())
      .find((frame) => frame.url().includes('present&')),
  )
  await shows(page, 'Start')
  await editor.page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const [start] = engine
      .readNodes([...(engine.readNode(store.page, { childIds: true })?.childIds ?? [])])
      .filter(({ name }) => name === 'Start')
    engine.setProps([start!.guid], { name: 'Begin' })
  })
  await shows(page, 'Begin')
  await page.getByRole('button', { name: 'Next frame' }).click()
  await shows(page, 'Details')
})

test('a video plays on its screen, and shows its poster elsewhere', async () => {
  await switchToTab(app, 'Played', editor)
  await editor.page.evaluate(async () => {
    const { engine, source } = window.__quorixEditor!
    const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 64 })
    const context = canvas.getContext('2d')!
    const parts: Blob[] = []
    const recorder = new MediaRecorder(canvas.captureStream(30), { mimeType: 'video/webm' })
    recorder.ondataavailable = ({ data }) => parts.push(data)
    recorder.start()
    // the video is long enough that a busy machine notices the overlay which opens in its second half
    for (let i = 0; i < 90; i++) {
      context.fillStyle = '#f00'
      context.fillRect(0, 0, 64, 64)
      await new Promise((done) => setTimeout(done, 33))
    }
    await new Promise((done) => {
      recorder.onstop = done
      recorder.stop()
    })
    const bytes = new Uint8Array(await new Blob(parts).arrayBuffer())
    const hash = await source.images!.put(bytes, 'video/webm')
    const details = engine
      .readNodes([engine.pages()[0]!.guid], { subtree: true })
      .find((n) => n.name === 'Details')!
    const video = { hash: (hash.match(/../g) ?? []).map((pair) => Number.parseInt(pair, 16)) }
    engine.setProps([details.guid], {
      fillPaints: [{ type: 'VIDEO', video }] as never,
      videoPlayback: { autoplay: true, mediaLoop: true },
    })
  })
  await editor.page.getByRole('button', { name: 'Present options' }).click()
  await editor.page.getByRole('menuitem', { name: 'Present in this tab' }).click()
  // The presentation continues on the screen where the last one was closed. Keys before the first frame are ignored
  await waitUntil('a screen', () => screen(editor.page))
  await press('r')
  await shows(editor.page, 'Begin')
  await press('ArrowRight')
  await shows(editor.page, 'Details')
  await waitUntil('the film', () =>
    editor.page.evaluate(() => (document.querySelector('video')?.currentTime ?? 0) > 0.1),
  )
  // the centre of the screen shows the video's colour, which differs from its poster
  const box = await editor.page.locator('.present-canvas').boundingBox()
  const clip = { x: box!.x + box!.width / 2, y: box!.y + 100, width: 4, height: 4 }
  await waitUntil('its pictures', async () => {
    const [red, green] = (await decodePng(await app.window.screenshot({ clip }))).pixels as Uint8Array
    return red! > 200 && green! < 60
  })

  // the interaction at the end of a video runs when the video plays only once
  await editor.page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const layers = engine.readNodes([engine.pages()[0]!.guid], { subtree: true })
    const [begin, details] = ['Begin', 'Details'].map((name) => layers.find((n) => n.name === name)!)
    const [sessionID, localID] = begin!.guid.split(':').map(Number)
    const leads = (navigationType: string, transitionNodeID: object) => [
      { connectionType: 'INTERNAL_NODE', navigationType, transitionNodeID },
    ]
    engine.setProps([details!.guid], {
      videoPlayback: { autoplay: true, mediaLoop: false },
      prototypeInteractions: [
        {
          event: { interactionType: 'ON_MEDIA_HIT', mediaHitTime: 0.4 },
          actions: leads('OVERLAY', { sessionID: 5, localID: 3 }),
        },
        {
          event: { interactionType: 'ON_MEDIA_END' },
          actions: leads('NAVIGATE', { sessionID, localID }),
        },
      ] as never,
    })
    const back = { event: { interactionType: 'ON_CLICK' }, actions: [{ connectionType: 'BACK' }] }
    engine.setProps([begin!.guid], { prototypeInteractions: [back] as never })
  })
  await shows(editor.page, 'Begin')
  // start again: first the caption opens, then the end of the video leads to the next screen
  await press('r')
  await press('ArrowRight')
  await waitUntil('the caption', () =>
    editor.page.evaluate(
      () => (window as Player).__quorixPresent!.presentState({ peek: true })!.overlays[0] === '5:3',
    ),
  )
  await shows(editor.page, 'Begin')
  // back on the video's screen, the video stays at its end and doesn't trigger the interaction again
  await app.window.mouse.click(box!.x + box!.width / 2, box!.y + 60)
  await shows(editor.page, 'Details')
  await editor.page.waitForTimeout(1000)
  expect(await screen(editor.page)).toBe('Details')
  expect(await editor.page.evaluate(() => document.querySelector('video')?.paused)).toBe(true)
  // the caption overlay is open again, so the first Escape only closes the caption
  await press('Escape')
  expect(await screen(editor.page)).toBe('Details')
  await press('Escape')
  await shows(editor.page, null)
})

/** Returns the centre of a layer of the playing prototype, in the window that shows it. */
const centreInPrototype = (page: Frame, ref: string) =>
  page.evaluate((ref) => {
    const player = (window as Player).__quorixPresent!
    const { viewScale, screen, baseScroll } = player.presentState({ peek: true })!
    const [own, around] = [player.pageBox([ref])!, player.pageBox([screen!])!]
    const canvas = player.canvas!.getBoundingClientRect()
    const left = canvas.x + Math.max(0, (canvas.width - around.width * viewScale) / 2)
    const top = canvas.y + Math.max(0, (canvas.height - around.height * viewScale) / 2)
    return [
      left + (own.x + own.width / 2 - around.x - baseScroll[0]) * viewScale,
      top + (own.y + own.height / 2 - around.y - baseScroll[1]) * viewScale,
    ] as const
  }, ref)
const words = (page: Frame, ref: string) =>
  page.evaluate((ref) => (window as Player).__quorixPresent!.readNode(ref)!.textData!.characters, ref)

const [SHOP, COUNT, ADD] = ['6:1', '6:13', '6:15']

test('a preview that is dragged into a separate window keeps its state and shows edits', async () => {
  const { page } = editor
  await page.evaluate((shop) => window.__quorixEditor!.engine.setSelection([shop]), SHOP)
  await press('Shift+Space')
  await shows(page, 'Shop')
  await editor.click(...(await centreInPrototype(page, ADD)))
  await waitUntil('the first one', async () => (await words(page, COUNT)) === '1')

  const header = page.locator('.preview-header h2')
  const opened = app.browser.contexts()[0]!.waitForEvent('page')
  const at = (await header.boundingBox())!
  await app.window.mouse.move(at.x + 20, at.y + 8)
  await app.window.mouse.down()
  // the driver can't move the mouse outside a view, so send the event directly
  await page.evaluate(() =>
    document
      .querySelector('.preview-drag')!
      .dispatchEvent(new PointerEvent('pointermove', { clientX: 300, clientY: -40, screenX: 300 })),
  )
  const own = await opened
  await app.window.mouse.up()
  const alone = () =>
    page.evaluate(() => (window as Player).__quorixPresent?.canvas?.ownerDocument !== document)
  await waitUntil('the other window', alone)
  await shows(page, 'Shop')
  expect(await words(page, COUNT)).toBe('1')
  await own.mouse.click(...(await centreInPrototype(page, ADD)))
  await waitUntil('the second one', async () => (await words(page, COUNT)) === '2')

  // the prototype's window continues to work while its editor is hidden behind Home
  await (await app.frame('tabbar')).locator('.ds-strip-home').click()
  await waitUntil('a hidden editor', () => page.evaluate(() => document.hidden))
  const [x, y] = await centreInPrototype(page, COUNT)
  const badge = { x: x - 16, y: y - 16, width: 32, height: 32 }
  const before = await own.screenshot({ clip: badge })
  await own.mouse.click(...(await centreInPrototype(page, ADD)))
  await waitUntil('the third one', async () => (await words(page, COUNT)) === '3')
  await waitUntil('its picture', async () => !before.equals(await own.screenshot({ clip: badge })))
  await switchToTab(app, 'Played', editor)

  const color = () =>
    page.evaluate(() => (window as Player).__quorixPresent!.presentState({ peek: true })!.screenColor)
  await page.evaluate((shop) => {
    const fill = { type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 }, opacity: 1, visible: true }
    window.__quorixEditor!.engine.setProps([shop], { fillPaints: [fill] } as never)
  }, SHOP)
  await waitUntil('the new colour', async () => (await color()) === '#ff0000')
  expect(await words(page, COUNT)).toBe('3')
  await page.evaluate(() => window.__quorixEditor!.engine.runCommand('DELETE', {}))
  await shows(page, 'Begin')
  await page.evaluate(() => window.__quorixEditor!.engine.undo())

  await own.close()
  await waitUntil('no preview', () => page.evaluate(() => window.__quorixEditor!.ui.get().preview === null))
})

test('a form limits the length of texts, is kept after a reload, but without passwords', async () => {
  const { page } = editor
  await page.evaluate(() => {
    localStorage.setItem('quorix.present.web', JSON.stringify({ keepState: true }))
    window.__quorixEditor!.engine.setSelection(['6:4'])
  })
  await page.getByRole('button', { name: 'Present options' }).click()
  await page.getByRole('menuitem', { name: 'Present in this tab' }).click()
  await shows(page, 'Form')
  const type = async (ref: string, text: string) => {
    await editor.click(...(await centreInPrototype(page, ref)))
    await page.locator('.present-entry').waitFor({ state: 'attached' })
    await app.window.keyboard.insertText(text)
  }
  await type('6:42', 'Ayşe')
  // clicking the field again keeps the position of the caret
  await type('6:42', ' Yılmaz Demir')
  await waitUntil('as much as fits', async () => (await words(page, '6:42')) === 'Ayşe Yılmaz ')
  await press('Tab')
  await app.window.keyboard.insertText('secret')
  await waitUntil('dots', async () => (await words(page, '6:43')) === '••••••')
  await press('Escape')
  await press('Control+r')
  await waitUntil('an empty password', async () => (await words(page, '6:43')) === 'Password')
  expect(await words(page, '6:42')).toBe('Ayşe Yılmaz ')
  await press('Enter')
  await shows(page, 'Thanks')
  await press('Escape')
  await shows(page, null)
  await page.evaluate(() => localStorage.removeItem('quorix.present.web'))
})

test('buttons with interactions from the panel start and mute a video', async () => {
  const { page } = editor
  const details = await page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    const found = engine.readNodes([store.page], { subtree: true }).find(({ name }) => name === 'Details')!
    const quiet = { autoplay: false, mediaLoop: true, muted: false }
    engine.setProps([found.guid], { videoPlayback: quiet, prototypeInteractions: [] } as never)
    const buttons = ['Start', 'Mute'].map((name, i) => ({
      type: 'ROUNDED_RECTANGLE',
      phase: 'CREATED',
      guid: `78:${i}`,
      name,
      parentIndex: { guid: found.guid, position: `~${i}` },
      size: { x: 60, y: 40 },
      transform: { m00: 1, m01: 0, m02: 20 + 80 * i, m10: 0, m11: 1, m12: 20 },
      fillPaints: [{ type: 'SOLID', color: { r: 0, g: 0, b: 1, a: 1 } }],
    }))
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 0, nodeChanges: buttons as never }, 'user')
    return found.guid
  })
  const choose = async (field: string, option: string) => {
    await page.getByRole('combobox', { name: field, exact: true }).click()
    await page.getByRole('option', { name: option, exact: true }).click()
  }
  for (const [ref, action] of [
    ['78:0', 'Play/Pause video'],
    ['78:1', 'Mute/Unmute video'],
  ]) {
    await page.evaluate((ref) => window.__quorixEditor!.engine.setSelection([ref!]), ref)
    await page.getByRole('tab', { name: 'Prototype', exact: true }).click()
    await page.getByRole('button', { name: 'Add interaction', exact: true }).click()
    await choose('Action', action!)
    await choose('Video', 'Details')
    await press('Escape')
  }
  await page.evaluate((details) => window.__quorixEditor!.engine.setSelection([details]), details)
  await press('Shift+Space')
  await shows(page, 'Details')
  const film = () =>
    page.evaluate(() => {
      const { currentTime = 0, muted = null } = document.querySelector('video') ?? {}
      return { plays: currentTime > 0, muted }
    })
  await waitUntil('the film', async () => (await film()).muted === false)
  expect(await film()).toEqual({ plays: false, muted: false })
  await editor.click(...(await centreInPrototype(page, '78:0')))
  await waitUntil('a film that plays', async () => (await film()).plays)
  await editor.click(...(await centreInPrototype(page, '78:1')))
  await waitUntil('a silent film', async () => (await film()).muted === true)
  await press('Shift+Space')
})

test('after a transition each screen equals its design, in the preview and in a tab, even with slow frames', async () => {
  const { page } = editor
  await switchToTab(app, 'Played', editor)
  await createLinkedScreens(page, await page.evaluate(() => window.__quorixEditor!.store.page))
  await page.evaluate(() => window.__quorixEditor!.engine.setSelection(['77:2']))
  const visit = async (where: Frame) => {
    await waitUntil('Here', async () => (await currentScreenName(where)) === 'Here')
    for (const name of ['There', 'Here', 'There', 'Here']) {
      await where.evaluate(() => {
        const engine = (window as Player).__quorixPresent!
        const { clientWidth, clientHeight } = engine.canvas!
        for (const type of [1, 0, 2])
          engine.presentPointer(type as 0, clientWidth / 2, clientHeight / 2, 1, 0)
      })
      await waitUntil(name, async () => (await currentScreenName(where)) === name)
      await expect.poll(() => percentDifferentFromExport(where), { message: name }).toBeLessThan(1)
    }
  }
  await press('Shift+Space')
  await slowDownFrames(page)
  await visit(page)
  await press('Shift+Space')
  await press('Control+Alt+Enter')
  // the tab with the prototype was already open, and now shows the new one
  const tab = await waitUntil('the prototype’s tab', async () => {
    for (const frame of app.windows().flatMap((window) => window.frames()))
      if (frame.url().includes('present&') && (await currentScreenName(frame)) === 'Here') return frame
    return null
  })
  await slowDownFrames(tab)
  await visit(tab)
})
