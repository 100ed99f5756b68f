import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { out } from '../scripts/build.mjs'
import { needs } from '../scripts/needs.ts'
import { findBrowser, root } from '../scripts/setup.mjs'
import { readPngSize } from '../src/store/png-size.ts'
import { findCommandLinesUsing, waitUntil } from './application.ts'
import { CloudProcess, createFakeBrowser } from './cloud-users.ts'
import { encodeRgbPng } from './png.ts'
import {
  REQUIRED_PROGRAMS,
  type Screenshot,
  startVirtualDisplay,
  type VirtualDisplay,
} from './virtual-display.ts'

// Uses the application only through a display, a mouse and a keyboard. All other end-to-end tests use the browser's
// debugging port, which can change the behaviour: files have opened in those tests that opened for no user.

/** The colour of primary buttons and of the selected tool. */
const BLUE = '#0a73df'
/** The fill colour of a new shape. */
const GREY = '#d9d9d9'
const LINE = '#e6e6e6'
/** The background colour of menus, and the colour around a playing prototype. */
const DARK = '#1e1e1e'
const [RED, GREEN, VIOLET] = ['#ff0000', '#00aa44', '#8800ff']

const PICTURE = { width: 120, height: 80 }

/**
 * A plugin whose window is a violet button. A click on it paints the selected shape green and links it to a violet
 * frame. The button is black if the window, or a frame in it, could open connections to other browsers, since a plugin
 * could leak documents that way.
 */
const PLUGIN = {
  'manifest.json': JSON.stringify({
    name: 'Painter',
    id: 'painter',
    api: '1.0.0',
    main: 'code.js',
    ui: 'window.html',
    documentAccess: 'dynamic-page',
  }),
  'code.js': `vuzir.showUI(__html__, { width: 200, height: 120 })
    vuzir.ui.onmessage = async ([shown, next]) => {
      const [shape] = vuzir.currentPage.selection
      const frame = vuzir.createFrame()
      frame.resize(200, 200)
      frame.x = shape.parent.x
      frame.y = shape.parent.y + shape.parent.height + 60
      frame.fills = [{ type: 'SOLID', color: next }]
      const action = { type: 'NODE', destinationId: frame.id, navigation: 'NAVIGATE', transition: null }
      await shape.setReactionsAsync([{ trigger: { type: 'ON_CLICK' }, actions: [action] }])
      shape.fills = [{ type: 'SOLID', color: shown }]
      vuzir.closePlugin()
    }`,
  'window.html': `<body style="background: black"><script>
    onmessage = ({ data }) => {
      if (data.within === 'undefined' && !self.RTCPeerConnection) document.body.style.background = '${VIOLET}'
    }
    const colors = [{ r: 0, g: 2 / 3, b: 4 / 15 }, { r: 8 / 15, g: 0, b: 1 }]
    onclick = () => parent.postMessage({ pluginMessage: colors }, '*')
    </script>
    <iframe hidden srcdoc="<script>parent.postMessage({ within: typeof RTCPeerConnection }, '*')</script>"></iframe>`,
}

const running = new Set<ChildProcess>()
let said = ''
let home: string
let screen: VirtualDisplay
let login: ReturnType<typeof createFakeBrowser>
let cloud: CloudProcess
beforeEach(async () => {
  needs(...REQUIRED_PROGRAMS)
  home = mkdtempSync(join(tmpdir(), 'mirelo-by-hand-'))
  screen = await startVirtualDisplay()
  login = createFakeBrowser()
  cloud = new CloudProcess({ MIRELO_CLOUD_WEB: join(out, 'pages') })
})
afterEach(async ({ task }) => {
  // the test was skipped
  if (!screen) return
  screen.saveScreenshot('the end')
  if (task.result?.state === 'fail') console.log(said)
  for (const child of running) process.kill(-child.pid!, 'SIGTERM')
  await waitUntil(
    'the end of all programs',
    () => running.size === 0 && findCommandLinesUsing(home).length === 0,
  )
  screen.stop()
  await cloud.stop()
  for (const folder of [home, login.folder])
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

/** Starts a program in a separate process group, so that all of its processes can be ended after the test. */
function startProgram(program: string, ...args: string[]): ChildProcess {
  const data = { HOME: home, QUORIX_USER_DATA: join(home, 'data') }
  const env = { ...process.env, ...login.env, ...screen.env, ...data }
  const child = spawn(program, args, { cwd: root, env, stdio: ['ignore', 'pipe', 'pipe'], detached: true })
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (part) => (said += part))
  running.add(child)
  child.once('exit', () => running.delete(child))
  return child
}

// positions on the screen, which the application's window fills
const CLOSE = { x: 1429, y: 11 }
const MAIN_MENU = { x: 20, y: 79 }
/** The "Save" or "Open" button in the system's file dialogs. */
const DIALOG_BUTTON = { x: 1233, y: 846 }
const CANVAS = { x: 290, y: 60, width: 900, height: 770 }
/** The window without its right panel. */
const LEFT = { x: 0, y: 60, width: 1190, height: 770 }
const HEADER = { x: 1205, y: 60, width: 230, height: 45 }
const PANEL = { x: 1205, y: 110, width: 230, height: 780 }
const AGENTS_HEIGHT = 41
const TOOLBAR = { x: 400, y: 840, width: 640, height: 50 }

/** Finds the highlighted tool in the toolbar. It appears when a file is open and ready. */
const findSelectedTool = (shot: Screenshot) => shot.findColor(BLUE, TOOLBAR)
const waitForEditor = () => screen.waitToSee('the toolbar', findSelectedTool)

/**
 * Waits until the canvas shows an area of this colour with about this size. It may be up to 12 px smaller, since
 * handles can cover its edges.
 */
const waitForColoredArea = (
  what: string,
  color: string,
  { width, height }: { width: number; height: number },
) =>
  screen.waitToSee(what, (shot) => {
    const area = shot.findColor(color, CANVAS)
    return area && area.width > width - 12 && area.height > height - 12 ? area : null
  })

/**
 * Waits until the export section of the design panel ends between two heights, and returns that height. The agents
 * section follows below it.
 */
const waitForExportSectionEnd = (from: number, to: number) =>
  screen.waitToSee('the end of the exports', (shot) => {
    const lines = shot.findColor(LINE, PANEL)
    const end = lines ? lines.y + lines.height - AGENTS_HEIGHT : 0
    return end > from && end < to ? end : null
  })

/** Finds a menu or the background of a playing prototype. Only wide areas count, so dark text doesn't match. */
const findDarkArea = (shot: Screenshot) => {
  const area = shot.findColor(DARK, LEFT, 60)
  return area && area.height > 100 ? area : null
}

/**
 * Answers a file dialog of the system. The dialog receives keys before it is visible, so wait until it covers the
 * toolbar.
 */
async function answerFileDialog(title: string, text = '') {
  await screen.waitForWindow(title)
  await screen.waitToSee(`${title} drawn`, (shot) => !shot.findColor(BLUE, { ...TOOLBAR, height: 30 }))
  await screen.type(text)
  await screen.click(DIALOG_BUTTON)
}

/** Chooses a command in the editor's main menu and its submenus by typing the first letters of each name. */
async function chooseInMainMenu(...names: string[]) {
  await screen.click(MAIN_MENU)
  let width = 0
  for (const [i, name] of names.entries()) {
    // each submenu opens next to the previous menu, so the dark area gets wider
    const menus = await screen.waitToSee(`the menu with ${name}`, (shot) => {
      const area = findDarkArea(shot)
      return area && area.width > width + 100 ? area : null
    })
    width = menus.width
    await screen.type(name)
    await screen.press(i < names.length - 1 ? 'Right' : 'Return')
  }
}

/** Logs in through the share dialog, lets anyone with the link open the file, and returns the copied link. */
async function shareByLink(): Promise<string> {
  /** Finds the dialog's primary button. It is the lowest blue element; a switch above it may be blue, too. */
  const button = (what: string, isIt: (at: { x: number; y: number }) => boolean = () => true) =>
    screen.waitToSee(what, (shot) => {
      const area = shot.findColor(BLUE, CANVAS)
      const at = area && { x: area.x + area.width - 20, y: area.y + area.height - 12 }
      return at && isIt(at) ? at : null
    })
  /** Waits for the share dialog of a logged-in user, which contains nothing blue. */
  const dialog = () =>
    screen.waitToSee('who has access', (shot) =>
      shot.findColor(BLUE, CANVAS) ? null : shot.findColor('#ffffff', CANVAS, 200),
    )

  await screen.click(await screen.waitToSee('the button to share', (shot) => shot.findColor(BLUE, HEADER)))
  const first = await button('the button to log in')
  await screen.press('Return')
  await button('the question for an address', ({ x }) => x > first.x + 200)
  await screen.type(cloud.origin)
  await screen.press('Return')
  await login.signUp('Ada')
  const { x, y } = await dialog()
  await screen.click({ x: x + 100, y: y + 155 })
  const save = await button('the settings of the link')
  await screen.click({ x: save.x - 90, y: save.y - 76 })
  await screen.press('Down', 'Return')
  await screen.click(await button('the settings for anyone', ({ y }) => y > save.y + 20))
  const again = await dialog()
  await screen.click({ x: again.x + again.width - 58, y: again.y + again.height - 28 })
  return waitUntil('the link', async () => {
    const text = await screen.clipboardText().catch(() => '')
    return text.startsWith(cloud.origin) ? text : null
  })
}

test('a user who draws before a new file has opened draws in that file and no other', async () => {
  startProgram('npm', 'start')
  const [first, second] = [
    { width: 200, height: 150 },
    { width: 100, height: 250 },
  ]
  const drawAt = async (x: number, { width, height }: typeof first) => {
    // the time that a person needs to move from the keyboard to the mouse
    await new Promise((done) => setTimeout(done, 500))
    await screen.drag({ x, y: 200 }, { x: x + width, y: 200 + height })
  }
  await screen.waitToSee('the button for a new file', (shot) => shot.findColor(BLUE))
  await screen.press('ctrl+n', 'r')
  await drawAt(420, first)
  await waitForColoredArea('the shape', GREY, first)

  await screen.press('ctrl+n', 'r')
  await drawAt(700, second)
  await screen.press('ctrl+c', 'Delete', 'ctrl+v')
  await screen.press('t')
  await screen.click({ x: 420, y: 600 })
  await screen.type('Written at once')
  // the next keys must reach the file that the shortcut switches to
  await screen.press('Escape', 'ctrl+shift+Tab', 'Delete')
  await screen.waitToSee(
    'the first file without its shape',
    (shot) => findSelectedTool(shot) && !shot.findColor(GREY, CANVAS),
  )
  await screen.press('ctrl+z')
  const kept = await waitForColoredArea('the shape again', GREY, first)
  expect(kept.x).toBeLessThan(600)
  await screen.press('ctrl+Tab')
  await waitForColoredArea('the other shape', GREY, second)
  await waitForColoredArea('the text', '#000000', { width: 100, height: 10 })
})

test('a drawing is there again after a restart, and can be shared', async () => {
  const app = startProgram('npm', 'start')
  await screen.click(await screen.waitToSee('the button for a new file', (shot) => shot.findColor(BLUE)))
  await waitForEditor()
  await screen.press('r')
  await screen.drag({ x: 420, y: 200 }, { x: 620, y: 350 })
  const shape = await waitForColoredArea('the shape', GREY, { width: 200, height: 150 })

  await screen.press('t')
  await screen.click({ x: 700, y: 220 })
  await screen.type('Made by hand')
  await screen.press('Escape')
  await waitForColoredArea('the text', '#000000', { width: 100, height: 10 })

  const rows = Buffer.alloc(PICTURE.height * (1 + PICTURE.width * 3))
  for (let y = 0; y < PICTURE.height; y++)
    for (let x = 0; x < PICTURE.width; x++) rows[y * (1 + PICTURE.width * 3) + 1 + x * 3] = 255
  await screen.copy('image/png', encodeRgbPng(PICTURE.width, PICTURE.height, rows))
  await screen.click({ x: 700, y: 650 })
  await screen.press('ctrl+v')
  await waitForColoredArea('the picture', RED, PICTURE)

  // export a frame with its content through the system's file dialog
  await screen.press('ctrl+a', 'ctrl+alt+g', 'Escape')
  const end = await waitForExportSectionEnd(280, 400)
  await screen.click({ x: 1419, y: end - 21 })
  await screen.click({ x: 1320, y: (await waitForExportSectionEnd(end + 60, 600)) - 53 })
  await answerFileDialog('Save File')
  const exported = await waitUntil('the exported file', () => {
    const file = join(home, 'Downloads/Page 1.png')
    return existsSync(file) ? readPngSize(readFileSync(file)) : null
  })
  expect(exported.width).toBeGreaterThan(260)

  await screen.click(CLOSE)
  await waitUntil('the end of the application', () => !running.has(app))
  startProgram('npm', 'start')
  await waitForEditor()
  await screen.press('ctrl+w')
  const card = await screen.waitToSee('the file with its picture', (shot) => shot.findColor(RED, CANVAS))
  await screen.click(card, 2)
  await waitForEditor()
  const again = await waitForColoredArea('the shape again', GREY, { width: 200, height: 150 })
  // the shape is at the same position, except for its handles
  expect(Math.hypot(again.x - shape.x, again.y - shape.y)).toBeLessThan(10)
  await waitForColoredArea('the text again', '#000000', { width: 100, height: 10 })
  await waitForColoredArea('the picture again', RED, PICTURE)

  const plugin = join(home, 'plugin')
  mkdirSync(plugin)
  for (const [name, content] of Object.entries(PLUGIN)) writeFileSync(join(plugin, name), content)
  await chooseInMainMenu('plug', 'dev', 'imp')
  await answerFileDialog('Open File', join(plugin, 'manifest.json'))
  await waitUntil('the imported plugin', () => existsSync(join(home, 'data/plugins/development.json')))
  await screen.click(await waitForColoredArea('the shape', GREY, { width: 200, height: 150 }))
  await chooseInMainMenu('plug', 'dev', 'pain')
  await screen.click(await screen.waitToSee('the plugin’s window', (shot) => shot.findColor(VIOLET)))
  await waitForColoredArea('the shape in its new colour', GREEN, { width: 200, height: 150 })

  await screen.press('shift+space')
  const preview = await screen.waitToSee('the preview', findDarkArea)
  await screen.click({ x: preview.x + preview.width - 47, y: preview.y - 20 })
  await screen.waitForWindow('Preview')
  const plays = (what: string, color: string) =>
    screen.waitToSee(what, (shot) => {
      const around = findDarkArea(shot)
      return around && shot.findColor(color, around)
    })
  await screen.click(await plays('the first frame in a window of its own', GREEN))
  await plays('the frame it leads to', VIOLET)
  await screen.press('alt+F4')
  await screen.waitForWindow('Mirelo')

  await cloud.start()
  const link = await shareByLink()
  // The browser that shows the application also opens the link in a new window. Browsers don't start with a sandbox as
  // root
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
  startProgram(findBrowser()!, `--user-data-dir=${join(home, 'data/browser')}`, ...asRoot, link)
  // the open share dialog dims the application's window, so the bright green can only be in the browser's
  await waitForColoredArea('the shape on the service’s page', GREEN, { width: 200, height: 150 })
})
