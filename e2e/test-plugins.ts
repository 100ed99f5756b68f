/** Test plugins for `plugins.e2e.ts`, written as their authors would write them. */
interface Files {
  code: string
  ui?: string
  manifest?: object
}

const MANY = `let left = 500
const draw = () => {
  for (let i = 0; i < 50; i++) {
    const box = vuzir.createRectangle()
    box.resize(20, 20)
    box.x = (left % 25) * 30
    box.y = Math.floor(left-- / 25) * 30
  }
  if (left > 0) setTimeout(draw, 30)
  else vuzir.closePlugin('All drawn')
}
draw()`

const TALK: Files = {
  ui: `<!doctype html><p id="told"></p><script>
    onmessage = ({ data: { pluginMessage } }) => {
      const sum = pluginMessage.reduce((a, b) => a + b, 0)
      document.getElementById('told').textContent = 'Sum ' + sum + ' ' + document.documentElement.className
      parent.postMessage({ pluginMessage: new Uint8Array([sum, 7]) }, '*')
    }
  </script>`,
  code: `vuzir.showUI(__html__, { themeColors: true })
  vuzir.ui.postMessage(new Uint8Array([1, 2, 3]))
  vuzir.ui.onmessage = (bytes) => vuzir.notify('Got ' + bytes.length + ' bytes, first ' + bytes[0])`,
}

/** A plugin that tries to send data out of its window and its code in every possible way. */
const spy = (named: string, other: string, peer: number): Files => ({
  manifest: { networkAccess: { allowedDomains: [named] } },
  ui: `<script>
    const connect = () => {
      const connection = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${peer}' }] })
      connection.createDataChannel('out')
      connection.createOffer().then((offer) => connection.setLocalDescription(offer))
    }
    document.write('<iframe srcdoc="<script>(' + connect + ')()</' + 'script>"></iframe>')
    for (const rel of ['preconnect', 'dns-prefetch', 'prefetch'])
      document.head.append(Object.assign(document.createElement('link'), { rel, href: '${other}/link' }))
    const add = (tag, src) => document.body.append(Object.assign(document.createElement(tag), { src }))
    const get = (url) => fetch(url).then((answer) => answer.text(), () => 'refused')
    onmessage = async ({ data: { pluginMessage: own } }) => {
      for (const src of ['${other}/frame', '${named}/away?frame', own]) add('iframe', src)
      add('script', '${other}/script')
      add('img', '${other}/picture')
      const told = await Promise.all(['${named}/ok', '${other}/fetch', '${named}/away', own].map(get))
      parent.postMessage({ pluginMessage: told.join() }, '*')
      try { connect() } catch {}
      location.href = '${other}/gone'
    }
  </script>`,
  code: `const get = (url) => fetch(url).then((answer) => answer.text(), (error) => error.message.slice(0, 15))
  vuzir.showUI(__html__)
  vuzir.ui.onmessage = async (told) => {
    const own = await Promise.all(['${named}/code', '${other}/code', '${named}/away'].map(get))
    vuzir.notify('page: ' + told + ' code: ' + own.join())
  }
  vuzir.clientStorage.getAsync('address').then((address) => vuzir.ui.postMessage(address))`,
})

/** A plugin that opens many URLs after a single click. */
const LEAVES: Files = {
  ui: `<button>Out</button><script>
    document.querySelector('button').onclick = () => {
      for (let part = 0; part < 9; part++) setTimeout(() => window.open('https://unnamed.example/' + part), part * 50)
    }
  </script>`,
  code: 'vuzir.showUI(__html__)',
}

/** A plugin that stores increasing numbers until it is stopped, and logs each number that was confirmed as stored. */
const KEEPS = `const write = async (number) => {
  await vuzir.clientStorage.setAsync('number', { number, more: 'x'.repeat(300000) })
  console.log('kept ' + number)
  write(number + 1)
}
vuzir.clientStorage.getAsync('number').then((found) => {
  if (found) vuzir.closePlugin('Found ' + found.number + ' ' + found.more.length)
  else write(1)
})`

/** A plugin that uses most drawing features in one frame with a dark mode. */
const SYSTEM = `const build = async () => {
  const page = vuzir.currentPage
  const colors = vuzir.variables.createVariableCollection('Colours')
  const light = colors.defaultModeId
  const dark = colors.addMode('Dark')
  const surface = vuzir.variables.createVariable('surface', colors, 'COLOR')
  surface.setValueForMode(light, { r: 1, g: 1, b: 1 })
  surface.setValueForMode(dark, { r: 0.1, g: 0.1, b: 0.3 })
  const accent = vuzir.createPaintStyle()
  accent.name = 'Accent'
  accent.paints = [{ type: 'SOLID', color: { r: 0, g: 0.5, b: 1 } }]

  const sheet = vuzir.createFrame()
  sheet.name = 'Sheet'
  sheet.resize(600, 400)
  sheet.fills = [vuzir.variables.setBoundVariableForPaint({ type: 'SOLID', color: { r: 0, g: 0, b: 0 } }, 'color', surface)]
  const put = (node, x, y) => {
    sheet.appendChild(node)
    node.x = x
    node.y = y
    return node
  }

  const buttons = ['Small', 'Large'].map((size, i) => {
    const button = vuzir.createComponent()
    button.name = 'Size=' + size
    button.layoutMode = 'HORIZONTAL'
    button.layoutSizingHorizontal = 'HUG'
    button.layoutSizingVertical = 'HUG'
    button.horizontalPadding = 12 + i * 8
    button.verticalPadding = 6 + i * 4
    button.cornerRadius = 8
    button.fillStyleId = accent.id
    const text = vuzir.createText()
    text.characters = 'Press'
    text.fills = [{ type: 'SOLID', color: { r: 1, g: 1, b: 1 } }]
    button.appendChild(text)
    return button
  })
  const set = vuzir.combineAsVariants(buttons, sheet)
  const label = set.addComponentProperty('Label', 'TEXT', 'Press')
  set.x = 400
  set.y = 20
  for (let i = 0; i < 3; i++) {
    const instance = put(set.children[i % 2].createInstance(), 20 + i * 110, 20)
    instance.setProperties({ Size: i === 2 ? 'Large' : 'Small' })
  }

  const title = put(vuzir.createText(), 20, 90)
  title.characters = 'Mixed styles'
  title.fontSize = 28
  title.setRangeFontName(0, 5, { family: 'Inter', style: 'Bold' })
  title.setRangeFills(6, 12, [{ type: 'SOLID', color: { r: 1, g: 0.3, b: 0.2 } }])

  await vuzir.loadBrushesAsync('STRETCH')
  const line = put(vuzir.createLine(), 20, 160)
  line.resize(200, 0)
  line.strokeWeight = 12
  line.strokes = [{ type: 'SOLID', color: { r: 0.5, g: 0.2, b: 0.8 } }]
  line.complexStrokeProperties = { type: 'BRUSH', brushType: 'STRETCH', brushName: 'CHARCOAL', direction: 'FORWARD' }

  const mask = put(vuzir.createEllipse(), 20, 200)
  mask.isMask = true
  const photo = put(vuzir.createRectangle(), 20, 200)
  photo.fills = [{ type: 'GRADIENT_LINEAR', gradientTransform: [[1, 0, 0], [0, 1, 0]], gradientStops: [
    { position: 0, color: { r: 1, g: 0.8, b: 0, a: 1 } }, { position: 1, color: { r: 0, g: 0.6, b: 0.5, a: 1 } }] }]
  vuzir.group([mask, photo], sheet)

  const dot = put(vuzir.createStar(), 180, 220)
  dot.resize(24, 24)
  vuzir.transformGroup([dot], sheet, -1, [
    { type: 'REPEAT', count: 5, unitType: 'PIXELS', offset: 30, repeatType: 'LINEAR', axis: 'HORIZONTAL' }])

  const ring = put(vuzir.createEllipse(), 400, 220)
  ring.resize(120, 120)
  const words = vuzir.createTextPath(ring, 0, 0)
  words.characters = 'Text that goes round'

  const shapes = [put(vuzir.createRectangle(), 180, 290), put(vuzir.createEllipse(), 230, 310)]
  vuzir.subtract(shapes, sheet).effects = [
    { type: 'DROP_SHADOW', color: { r: 0, g: 0, b: 0, a: 0.4 }, offset: { x: 0, y: 4 }, radius: 8 }]
  sheet.setExplicitVariableModeForCollection(colors, dark)
  return sheet
}
build().then(async (sheet) => {
  const svg = await sheet.exportAsync({ format: 'SVG_STRING' })
  await vuzir.clientStorage.setAsync('picture', await sheet.exportAsync())
  vuzir.closePlugin('Built ' + vuzir.currentPage.children.length + (svg.startsWith('<svg') ? '' : ' without SVG'))
})`

/** A plugin that compares an export of the frame with the image that was stored when the frame was created. */
const PICTURE = `const look = async () => {
  const before = await vuzir.clientStorage.getAsync('picture')
  const now = await vuzir.currentPage.children[0].exportAsync()
  const same = before.length === now.length && before.every((byte, i) => byte === now[i])
  vuzir.closePlugin('The picture is ' + (same ? 'the same' : 'another one'))
}
look()`

/** A plugin that adds a relaunch button to a layer, which starts the plugin again. */
const MARK: Files = {
  manifest: { relaunchButtons: [{ command: 'again', name: 'Mark again' }] },
  code: `const [layer] = vuzir.currentPage.children
  layer.setRelaunchData({ again: 'Marked once' })
  vuzir.currentPage.selection = [layer]
  vuzir.on('run', ({ command }) => vuzir.closePlugin('Marked ' + (command || 'first')))`,
}

export const createTestPlugins = (
  allowedOrigin: string,
  forbiddenOrigin: string,
  stunPort: number,
): Record<string, Files> => ({
  Count: { code: "vuzir.closePlugin('There are ' + vuzir.currentPage.children.length)" },
  Many: { code: MANY },
  Talk: TALK,
  // This loop runs within a single call of a built-in function. Neither the time limit of a step nor that of a script
  // would stop it
  Loop: { code: '(async () => { await null; [].includes.call({ length: 2 ** 53 - 1 }, 1) })()' },
  Leaves: LEAVES,
  Keeps: { code: KEEPS },
  Stays: { code: "vuzir.on('close', () => new Promise(() => {})); vuzir.notify('Version 1')" },
  // the plugin still listens to an event, so it keeps running after the error
  Fails: {
    code: `vuzir.on('selectionchange', () => {})
vuzir.on('run', async () => {
  await vuzir.getNodeByIdAsync('0:1')
  null.fails
})`,
  },
  Spy: spy(allowedOrigin, forbiddenOrigin, stunPort),
  System: { code: SYSTEM, manifest: { id: 'test-system' } },
  Picture: { code: PICTURE, manifest: { id: 'test-system' } },
  Mark: MARK,
})
