/**
 * Creates the HTML documents of pages and windows. The HTML files are read only once. The data that a page needs at its
 * start is inserted each time the page loads.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { ICON } from '../../shared/icon.ts'
import type { BridgeStart, HostStart } from '../../shared/page-messages.ts'

interface Chunk {
  file: string
  name?: string
  imports?: string[]
  css?: string[]
  assets?: string[]
}

interface Links {
  early: string
  styles: string
}

/** Name of the chunk in the build that contains the engine's libraries and fonts, about 10 MB. */
const ENGINE_CHUNK = 'engine'

/** The modules that each type of page loads first. Links in its HTML let the browser fetch them early. */
const FIRST_MODULES: [flag: string, modules: string[]][] = [
  ['tabpreview', ['tabs/index.tsx', 'tabs/TabPreviewApp.tsx']],
  ['tabbar', ['tabs/index.tsx', 'tabs/TabBarApp.tsx']],
  ['newtab', ['tabs/index.tsx', 'tabs/NewTabApp.tsx']],
  ['files', ['home/index.tsx']],
  ['editor', ['editor/index.tsx', '../../engine/module/assets-page.ts']],
  ['present', ['present/index.tsx']],
]

function pageTypeOf(query: string): (typeof FIRST_MODULES)[number] {
  const flags = new URLSearchParams(query)
  return FIRST_MODULES.find(([name]) => flags.has(name)) ?? ['', []]
}

export class HtmlDocuments {
  #folder: string
  #page: string
  #bridge: string
  #host: string
  #hostStyle: string
  #chunks: Record<string, Chunk>
  #links = new Map<string, Links>()

  constructor(folder: string) {
    this.#folder = folder
    this.#bridge = this.#read('shell/bridge.js')
    this.#host = this.#read('shell/host.js')
    this.#hostStyle = this.#read('shell/host.css')
    // Insert the script that sets the theme into the HTML. As a separate file it would delay the whole page.
    this.#page = this.#read('pages/index.html').replace(
      /<script[^>]* src="\.\/boot\.js"><\/script>/,
      () => `<script>${this.#read('pages/boot.js')}</script>`,
    )
    const manifest = join(folder, 'pages/.vite/manifest.json')
    this.#chunks = existsSync(manifest) ? JSON.parse(readFileSync(manifest, 'utf8')) : {}
  }

  #read(path: string) {
    return readFileSync(join(this.#folder, path), 'utf8')
  }

  viewHtml(nonce: string, start: BridgeStart, query: string): string {
    const first = `<script>window.__start=${toScriptJson(start)}</script><script>${this.#bridge}</script>`
    return (
      this.#page
        .replace('<head>', () => `<head>${first}`)
        .replace('</head>', () => `${this.#linksOf(query).early}</head>`)
        // These style sheets must follow the page's own, which defines the order of the CSS layers.
        .replace('</body>', () => `${this.#linksOf(query).styles}</body>`)
        .replace(/<script(?![^>]*\ssrc=)/g, `<script nonce="${nonce}"`)
    )
  }

  /**
   * Returns the HTML of an empty page that prepares a browser process for the next editor page. It loads the editor's
   * first files into the memory of that process. They stay there for about a minute. By then, a complete editor page is
   * waiting in the background.
   */
  preparedFrameHtml(): string {
    const { early, styles } = this.#linksOf('editor')
    const scripts = [...this.#page.matchAll(/<script type="module"[^>]* src="([^"]+)"/g)]
    const sheets = this.#page.match(/<link rel="stylesheet"[^>]*>/g) ?? []
    const preloads = scripts.map(([, file]) => `<link rel="modulepreload" crossorigin href="${file}">`)
    return ['<!doctype html>', ...preloads, early, ...sheets, styles].join('')
  }

  /** Returns the engine's files that a page should fetch immediately. Only editor pages need any. */
  engineFiles(query: string): string[] {
    if (pageTypeOf(query)[0] !== 'editor') return []
    return Object.values(this.#chunks).find(({ name }) => name === ENGINE_CHUNK)?.assets ?? []
  }

  #linksOf(query: string): Links {
    const [flag, modules] = pageTypeOf(query)
    let links = this.#links.get(flag)
    if (links === undefined) this.#links.set(flag, (links = this.#makeLinks(modules)))
    return links
  }

  #makeLinks(modules: string[]): Links {
    const scripts = new Set<string>()
    const styles = new Set<string>()
    const seen = new Set<string>()
    const visit = (name: string) => {
      const chunk = this.#chunks[name]
      if (!chunk || seen.has(name)) return
      seen.add(name)
      for (const other of chunk.imports ?? []) visit(other)
      scripts.add(chunk.file)
      for (const file of chunk.css ?? []) styles.add(file)
    }
    for (const name of modules) visit(name)
    const font = this.#chunks['design/fonts/InterVariable-Latin.woff2']?.file
    const missing = (files: Set<string>) => [...files].filter((file) => !this.#page.includes(file))
    const preloads = missing(scripts).map((file) => `<link rel="modulepreload" crossorigin href="./${file}">`)
    const face = font && `<link rel="preload" as="font" type="font/woff2" crossorigin href="./${font}">`
    return {
      early: preloads.join('') + (face ?? ''),
      styles: missing(styles)
        .map((file) => `<link rel="stylesheet" crossorigin href="./${file}">`)
        .join(''),
    }
  }

  windowHtml(nonce: string, start: HostStart): string {
    const head =
      `<meta charset="utf-8"><link rel="icon" href="${ICON}">` +
      `<meta name="theme-color" content="${start.background}"><title>${escapeHtml(start.title)}</title>` +
      `<style>${this.#hostStyle}</style>`
    const script = `window.__host=${toScriptJson(start)}</script><script nonce="${nonce}">${this.#host}`
    return `<!doctype html><html lang="en"><head>${head}</head><body><script nonce="${nonce}">${script}</script></body></html>`
  }
}

/**
 * Returns the HTML of a preview window that the host page has opened for an editor. Its script passes the window object
 * to that editor. The browser blocks access to all other editors, and those errors are ignored.
 */
export const previewDocument = (nonce: string) => `<!doctype html><body><script nonce="${nonce}">
  window.close = () => top.close()
  for (let i = 0; i < top.opener.length; i++) try { top.opener[i].__previewOpened(window) } catch {}
</script>`

const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`)

/**
 * Formats a value as JSON for a script element. "<" is escaped, because "</script>" in a text would end the element.
 */
const toScriptJson = (value: object) => JSON.stringify(value).replace(/</g, '\\u003c')
