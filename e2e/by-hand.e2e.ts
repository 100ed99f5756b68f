import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { out } from '../scripts/build.mjs'
import { needs } from '../scripts/needs.ts'
import { findBrowser, root } from '../scripts/setup.mjs'
import { pngSize } from '../src/store/png.ts'
import { processesOf, until } from './application.ts'
import { CloudProcess, ownBrowser } from './people.ts'
import { pngOf } from './png.ts'
import { SCREEN_TOOLS, type Screen, type Shot, startScreen } from './screen.ts'

// Somebody before a display, with mouse and keys and nothing else. All other real runs look through the browser's
// debugging port, which changes what they look at: files open for them that open for nobody else.

/** Buttons that matter most, and the tool in hand. */
const BLUE = '#0a73df'
/** A new shape. */
const GREY = '#d9d9d9'
const LINE = '#e6e6e6'
/** Menus, and what surrounds a prototype that plays. */
const DARK = '#1e1e1e'
const [RED, GREEN, VIOLET] = ['#ff0000', '#00aa44', '#8800ff']

const PICTURE = { width: 120, height: 80 }

/**
 * Its window is a violet button, which paints the selected shape green and has it lead to a violet frame. It is black
 * while it, or a frame in it, could connect to other browsers: that would lead any document out to anybody.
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
let screen: Screen
let login: ReturnType<typeof ownBrowser>
let cloud: CloudProcess
beforeEach(async () => {
  needs(...SCREEN_TOOLS)
  home = mkdtempSync(join(tmpdir(), 'mirelo-by-hand-'))
  screen = await startScreen()
  login = ownBrowser()
  cloud = new CloudProcess({ MIRELO_CLOUD_WEB: join(out, 'pages') })
})
afterEach(async ({ task }) => {
  // the test was left out
  if (!screen) return
  screen.keep('the end')
  if (task.result?.state === 'fail') console.log(said)
  for (const child of running) process.kill(-child.pid!, 'SIGTERM')
  await until('the end of all programs', () => running.size === 0 && processesOf(home).length === 0)
  screen.stop()
  await cloud.stop()
  for (const folder of [home, login.folder])
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

/** In a group of its own, which ends with the test. */
function start(program: string, ...args: string[]): ChildProcess {
  const data = { HOME: home, QUORIX_USER_DATA: join(home, 'data') }
  const env = { ...process.env, ...login.env, ...screen.env, ...data }
  const child = spawn(program, args, { cwd: root, env, stdio: ['ignore', 'pipe', 'pipe'], detached: true })
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (part) => (said += part))
  running.add(child)
  child.once('exit', () => running.delete(child))
  return child
}

// the window fills the screen
const CLOSE = { x: 1429, y: 11 }
const MAIN_MENU = { x: 20, y: 79 }
/** "Save" or "Open" in the system's dialogs. */
const DIALOG_BUTTON = { x: 1233, y: 846 }
const CANVAS = { x: 290, y: 60, width: 900, height: 770 }
/** All but the panel at the right. */
const LEFT = { x: 0, y: 60, width: 1190, height: 770 }
const HEADER = { x: 1205, y: 60, width: 230, height: 45 }
const PANEL = { x: 1205, y: 110, width: 230, height: 780 }
const AGENTS_HEIGHT = 41
const TOOLBAR = { x: 400, y: 840, width: 640, height: 50 }

/** A file is open and ready when a tool is in hand. */
const editorShown = (shot: Shot) => shot.find(BLUE, TOOLBAR)
const editorIsOpen = () => screen.sees('the toolbar', editorShown)

/** Waits for a colour on the canvas, over about so much of it: handles may lie on its edges. */
const sees = (what: string, color: string, { width, height }: { width: number; height: number }) =>
  screen.sees(what, (shot) => {
    const area = shot.find(color, CANVAS)
    return area && area.width > width - 12 && area.height > height - 12 ? area : null
  })

/** Where a page's section for exports ends, once that lies between two heights; the one for agents follows it. */
const exportsEnd = (from: number, to: number) =>
  screen.sees('the end of the exports', (shot) => {
    const lines = shot.find(LINE, PANEL)
    const end = lines ? lines.y + lines.height - AGENTS_HEIGHT : 0
    return end > from && end < to ? end : null
  })

/** Menus, or the ground on which a prototype plays; never words, however dark. */
const darkness = (shot: Shot) => {
  const area = shot.find(DARK, LEFT, 60)
  return area && area.height > 100 ? area : null
}

/** Answers one of the system's dialogs. Each has the keyboard well before it is drawn, over the tool in hand. */
async function answer(title: string, text = '') {
  await screen.window(title)
  await screen.sees(`${title} drawn`, (shot) => !shot.find(BLUE, { ...TOOLBAR, height: 30 }))
  await screen.type(text)
  await screen.click(DIALOG_BUTTON)
}

/** Goes through the editor's main menu by the first letters of each name. */
async function choose(...names: string[]) {
  await screen.click(MAIN_MENU)
  let width = 0
  for (const [i, name] of names.entries()) {
    // each menu opens beside the one before
    const menus = await screen.sees(`the menu with ${name}`, (shot) => {
      const area = darkness(shot)
      return area && area.width > width + 100 ? area : null
    })
    width = menus.width
    await screen.type(name)
    await screen.press(i < names.length - 1 ? 'Right' : 'Return')
  }
}

/** Logs in by the share dialog, opens the file to whoever has its link, and copies that. */
async function share(): Promise<string> {
  /** The button that goes on stands lowest; a switch above it may be blue, too. */
  const button = (what: string, isIt: (at: { x: number; y: number }) => boolean = () => true) =>
    screen.sees(what, (shot) => {
      const area = shot.find(BLUE, CANVAS)
      const at = area && { x: area.x + area.width - 20, y: area.y + area.height - 12 }
      return at && isIt(at) ? at : null
    })
  /** Nothing in it is blue once somebody is logged in. */
  const dialog = () =>
    screen.sees('who has access', (shot) =>
      shot.find(BLUE, CANVAS) ? null : shot.find('#ffffff', CANVAS, 200),
    )

  await screen.click(await screen.sees('the button to share', (shot) => shot.find(BLUE, HEADER)))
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
  return until('the link', async () => {
    const text = await screen.copied().catch(() => '')
    return text.startsWith(cloud.origin) ? text : null
  })
}

test('whoever is quicker than their computer draws in the new file, and in no other', async () => {
  start('npm', 'start')
  const [first, second] = [
    { width: 200, height: 150 },
    { width: 100, height: 250 },
  ]
  const drawAt = async (x: number, { width, height }: typeof first) => {
    // a hand goes from the keys to the mouse
    await new Promise((done) => setTimeout(done, 500))
    await screen.drag({ x, y: 200 }, { x: x + width, y: 200 + height })
  }
  await screen.sees('the button for a new file', (shot) => shot.find(BLUE))
  await screen.press('ctrl+n', 'r')
  await drawAt(420, first)
  await sees('the shape', GREY, first)

  await screen.press('ctrl+n', 'r')
  await drawAt(700, second)
  await screen.press('ctrl+c', 'Delete', 'ctrl+v')
  await screen.press('t')
  await screen.click({ x: 420, y: 600 })
  await screen.type('Written at once')
  // and the next keys are for the file that they lead to
  await screen.press('Escape', 'ctrl+shift+Tab', 'Delete')
  await screen.sees(
    'the first file without its shape',
    (shot) => editorShown(shot) && !shot.find(GREY, CANVAS),
  )
  await screen.press('ctrl+z')
  const kept = await sees('the shape again', GREY, first)
  expect(kept.x).toBeLessThan(600)
  await screen.press('ctrl+Tab')
  await sees('the other shape', GREY, second)
  await sees('the text', '#000000', { width: 100, height: 10 })
})

test('somebody draws, quits and finds it all again, and shows it to others', async () => {
  const app = start('npm', 'start')
  await screen.click(await screen.sees('the button for a new file', (shot) => shot.find(BLUE)))
  await editorIsOpen()
  await screen.press('r')
  await screen.drag({ x: 420, y: 200 }, { x: 620, y: 350 })
  const shape = await sees('the shape', GREY, { width: 200, height: 150 })

  await screen.press('t')
  await screen.click({ x: 700, y: 220 })
  await screen.type('Made by hand')
  await screen.press('Escape')
  await sees('the text', '#000000', { width: 100, height: 10 })

  const rows = Buffer.alloc(PICTURE.height * (1 + PICTURE.width * 3))
  for (let y = 0; y < PICTURE.height; y++)
    for (let x = 0; x < PICTURE.width; x++) rows[y * (1 + PICTURE.width * 3) + 1 + x * 3] = 255
  await screen.copy('image/png', pngOf(PICTURE.width, PICTURE.height, rows))
  await screen.click({ x: 700, y: 650 })
  await screen.press('ctrl+v')
  await sees('the picture', RED, PICTURE)

  // exported with what it holds, through the system's own dialog
  await screen.press('ctrl+a', 'ctrl+alt+g', 'Escape')
  const end = await exportsEnd(280, 400)
  await screen.click({ x: 1419, y: end - 21 })
  await screen.click({ x: 1320, y: (await exportsEnd(end + 60, 600)) - 53 })
  await answer('Save File')
  const exported = await until('the exported file', () => {
    const file = join(home, 'Downloads/Page 1.png')
    return existsSync(file) ? pngSize(readFileSync(file)) : null
  })
  expect(exported.width).toBeGreaterThan(260)

  await screen.click(CLOSE)
  await until('the end of the application', () => !running.has(app))
  start('npm', 'start')
  await editorIsOpen()
  await screen.press('ctrl+w')
  const card = await screen.sees('the file with its picture', (shot) => shot.find(RED, CANVAS))
  await screen.click(card, 2)
  await editorIsOpen()
  const again = await sees('the shape again', GREY, { width: 200, height: 150 })
  // where it was left, give or take the handles
  expect(Math.hypot(again.x - shape.x, again.y - shape.y)).toBeLessThan(10)
  await sees('the text again', '#000000', { width: 100, height: 10 })
  await sees('the picture again', RED, PICTURE)

  const plugin = join(home, 'plugin')
  mkdirSync(plugin)
  for (const [name, content] of Object.entries(PLUGIN)) writeFileSync(join(plugin, name), content)
  await choose('plug', 'dev', 'imp')
  await answer('Open File', join(plugin, 'manifest.json'))
  await until('the imported plugin', () => existsSync(join(home, 'data/plugins/development.json')))
  await screen.click(await sees('the shape', GREY, { width: 200, height: 150 }))
  await choose('plug', 'dev', 'pain')
  await screen.click(await screen.sees('the plugin’s window', (shot) => shot.find(VIOLET)))
  await sees('the shape in its new colour', GREEN, { width: 200, height: 150 })

  await screen.press('shift+space')
  const preview = await screen.sees('the preview', darkness)
  await screen.click({ x: preview.x + preview.width - 47, y: preview.y - 20 })
  await screen.window('Preview')
  const plays = (what: string, color: string) =>
    screen.sees(what, (shot) => {
      const around = darkness(shot)
      return around && shot.find(color, around)
    })
  await screen.click(await plays('the first frame in a window of its own', GREEN))
  await plays('the frame it leads to', VIOLET)
  await screen.press('alt+F4')
  await screen.window('Mirelo')

  await cloud.start()
  const link = await share()
  // the browser that shows the application opens one more window; it refuses its sandbox to the system's owner
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
  start(findBrowser()!, `--user-data-dir=${join(home, 'data/browser')}`, ...asRoot, link)
  // the dialog still dims the application's own window
  await sees('the shape on the service’s page', GREEN, { width: 200, height: 150 })
})
