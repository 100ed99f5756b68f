/*
 * Builds the starting files of a new plugin as a map from file name to text, without writing
 * anything to disk. A template supplies the script, an optional window page and extra manifest
 * fields, and `createPluginFiles` combines them with the plugin's name and ID. If the caller
 * passes no ID, a 10-digit and a 9-digit random number are joined as text, because a JavaScript
 * number can't hold 19 digits exactly.
 */
import { randomInt } from 'node:crypto'
import type { TemplateId } from '../../shared/plugins/plugin-calls.ts'
import type { PluginEditor } from '../../shared/plugins/plugin-manifest.ts'

/**
 * What differs between the templates. `manifest` holds only fields to add to the common ones, and
 * a template without `ui` gets neither a page nor a `ui` entry in its manifest.
 */
interface Template {
  editor: PluginEditor
  manifest?: object
  code: string
  ui?: string
}

/**
 * Pasted into the body of `draw` in two templates, so it relies on a parameter named `count`. It
 * is indented for that place and ends with a line break, which puts the function's closing brace
 * on its own line. With a count of 5, the rectangles start at x = 0, 150, 300, 450 and 600.
 */
const DRAW_RECTANGLES = `  const made = []
  for (let i = 0; i < count; i++) {
    const rectangle = vuzir.createRectangle()
    rectangle.x = i * 150
    rectangle.fills = [{ type: 'SOLID', color: { r: 1, g: 0.5, b: 0 } }]
    made.push(rectangle)
  }
  vuzir.currentPage.selection = made
`

/** Creates the HTML page of a plugin's window, in the application's colours. */
const createWindowPage = (body: string, script: string) => `<!doctype html>
<html>
  <head>
    <meta charset="utf-8" />
    <style>
      body {
        margin: 16px;
        font: 12px/16px Inter, system-ui, sans-serif;
        color: var(--vuzir-color-text, #1e1e1e);
        background: var(--vuzir-color-bg, #fff);
      }
      button,
      input {
        font: inherit;
        color: inherit;
        padding: 4px 8px;
        border: 1px solid var(--vuzir-color-border, #e6e6e6);
        border-radius: 5px;
        background: var(--vuzir-color-bg-secondary, #f5f5f5);
      }
    </style>
  </head>
  <body>
${body}
    <script>
${script}
    </script>
  </body>
</html>
`

/**
 * The record type makes the compiler demand an entry for each template ID. The scripts are text
 * inside template literals: a plain `${…}` is filled in here, while an escaped one, as in
 * `codegen`, reaches the plugin's file and is evaluated when the plugin runs.
 */
const TEMPLATES: Record<TemplateId, Template> = {
  default: {
    editor: 'vuzir',
    code: `// Runs while the person works on, until it is closed.
vuzir.notify('Select layers to see their names')

vuzir.on('selectionchange', () => {
  const names = vuzir.currentPage.selection.map((node) => node.name)
  if (names.length > 0) vuzir.notify(names.join(', '))
})
`,
  },
  'run-once': {
    editor: 'vuzir',
    code: `// Draws five rectangles and is done.
/** @param {number} count */
function draw(count) {
${DRAW_RECTANGLES}}

draw(5)
vuzir.closePlugin('Drew 5 rectangles')
`,
  },
  'custom-ui': {
    editor: 'vuzir',
    code: `// __html__ is the text of ui.html.
vuzir.showUI(__html__, { width: 260, height: 120, themeColors: true })

vuzir.ui.onmessage = (message) => {
  if (message.type === 'draw') draw(message.count)
  vuzir.closePlugin()
}

/** @param {number} count */
function draw(count) {
${DRAW_RECTANGLES}}
`,
    ui: createWindowPage(
      `    <p>
      <label>Rectangles <input id="count" type="number" min="1" max="100" value="5" /></label>
    </p>
    <button id="draw">Draw</button>
    <button id="cancel">Cancel</button>`,
      `      const send = (message) => parent.postMessage({ pluginMessage: message }, '*')
      const count = document.getElementById('count')
      document.getElementById('draw').onclick = () => send({ type: 'draw', count: Number(count.value) })
      document.getElementById('cancel').onclick = () => send({ type: 'cancel' })`,
    ),
  },
  inspect: {
    editor: 'dev',
    manifest: { capabilities: ['inspect'] },
    code: `// Its window sits in Dev Mode's panel and follows the selection.
vuzir.showUI(__html__, { themeColors: true })

function tell() {
  const layers = vuzir.currentPage.selection.map((node) => ({ name: node.name, type: node.type }))
  vuzir.ui.postMessage(layers)
}

vuzir.on('selectionchange', tell)
tell()
`,
    ui: createWindowPage(
      `    <ul id="layers"></ul>`,
      `      onmessage = ({ data }) => {
        const layers = data.pluginMessage.map(({ name, type }) => {
          const line = document.createElement('li')
          line.textContent = name + ' (' + type.toLowerCase() + ')'
          return line
        })
        document.getElementById('layers').replaceChildren(...layers)
      }`,
    ),
  },
  codegen: {
    editor: 'dev',
    manifest: { capabilities: ['codegen'], codegenLanguages: [{ label: 'CSS', value: 'css' }] },
    code: `// Writes the code that Dev Mode shows for the selected layer.
vuzir.codegen.on('generate', ({ node }) => {
  if (!('width' in node)) return []
  const name = node.name.toLowerCase().replace(/[^a-z0-9]+/g, '-')
  const code = \`.\${name} {
  width: \${Math.round(node.width)}px;
  height: \${Math.round(node.height)}px;
}\`
  return [{ title: 'CSS', language: 'CSS', code }]
})
`,
  },
}

/** Returns a random ID with 19 digits, the same length as the IDs of published plugins. */
const newPluginId = () => String(randomInt(1e9, 1e10)) + String(randomInt(1e8, 1e9))

/** Returns the files of a new plugin, which can be run without changes. */
export function createPluginFiles(
  template: TemplateId,
  pluginName: string,
  pluginId: string = newPluginId(),
): Record<string, string> {
  const { editor, manifest: more, code, ui } = TEMPLATES[template]
  // The order of the fields matters. A template's extra fields come after the name, ID and editor
  // type and could replace them, but document and network access come later and stay the same for
  // every template. Spreading an undefined `ui` adds nothing.
  const manifest = {
    name: pluginName,
    id: pluginId,
    api: '1.0.0',
    main: 'code.js',
    ...(ui && { ui: 'ui.html' }),
    editorType: [editor],
    ...more,
    documentAccess: 'dynamic-page',
    networkAccess: { allowedDomains: ['none'] },
  }
  // The names `code.js` and `ui.html` must match `main` and `ui` in the manifest above, because
  // the plugin's files are looked up by those entries.
  return {
    'manifest.json': `${JSON.stringify(manifest, null, 2)}\n`,
    'code.js': code,
    ...(ui && { 'ui.html': ui }),
  }
}
