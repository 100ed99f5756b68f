import { createHash } from 'node:crypto'
import { type VuzirColor, vuzirColor } from '../../src/shared/design/theme-colors.ts'
import { escapeHtml } from '../../src/shared/html.ts'
import { t } from '../../src/shared/i18n/index.ts'
import { ICON } from '../../src/shared/icon.ts'
import { runWithLocale } from '../language.ts'

/** Text that is already HTML, so it isn't escaped when it is inserted into a page */
export class Html {
  readonly text: string
  constructor(text: string) {
    this.text = text
  }
}

const toHtml = (value: unknown): string =>
  value instanceof Html
    ? value.text
    : Array.isArray(value)
      ? value.map(toHtml).join('')
      : value === null || value === undefined || value === false
        ? ''
        : escapeHtml(String(value))

/** Template tag for HTML. Inserted values are escaped, except for HTML that this tag has created. */
export const html = (parts: TemplateStringsArray, ...values: unknown[]): Html =>
  new Html(parts.reduce((text, part, i) => text + toHtml(values[i - 1]) + part))

const PAGE_COLORS: VuzirColor[] = [
  'bg',
  'bg-secondary',
  'bg-brand-secondary',
  'bg-brand-pressed',
  'bg-danger-tertiary',
  'border',
  'border-selected',
  'text',
  'text-secondary',
  'text-danger',
  'text-onbrand',
  'text-brand',
]
const cssColorsOf = (theme: 0 | 1) =>
  PAGE_COLORS.map((name) => `--${name}:${vuzirColor[name][theme]}`).join(';')

const STYLE = `
:root{color-scheme:light dark;${cssColorsOf(0)}}
@media(prefers-color-scheme:dark){:root{${cssColorsOf(1)}}}
*{box-sizing:border-box;margin:0}
body{min-height:100vh;display:grid;place-items:center;padding:24px;background:var(--bg-secondary);color:var(--text);
font:13px/20px Inter,system-ui,-apple-system,sans-serif}
main{width:100%;max-width:360px;padding:32px;border-radius:13px;background:var(--bg);border:1px solid var(--border)}
h1{font-size:20px;line-height:28px;font-weight:600;letter-spacing:-.01em;margin-bottom:8px}
p{color:var(--text-secondary)}
form{display:grid;gap:12px;margin-top:20px}
label{display:grid;gap:4px;font-weight:500}
input{height:36px;padding:0 10px;border:1px solid var(--border);border-radius:6px;background:var(--bg);color:inherit;font:inherit}
input:focus-visible,button:focus-visible,a:focus-visible{outline:2px solid var(--border-selected);outline-offset:1px}
button,.button{height:36px;border:0;border-radius:6px;background:var(--bg-brand-secondary);color:var(--text-onbrand);
font:inherit;font-weight:550;cursor:pointer;margin-top:4px;display:grid;place-items:center;text-decoration:none}
button:disabled{opacity:.6;cursor:default}
button:enabled:hover,.button:hover{background:var(--bg-brand-pressed)}
a{color:var(--text-brand);text-decoration:none}a:hover{text-decoration:underline}
nav{display:flex;justify-content:space-between;gap:16px;margin-top:20px}
p+.button{margin-top:20px}
.forgot{justify-self:end;margin-top:-6px}
@media(max-width:480px){input{font-size:16px}}
.quiet{margin-top:16px;font-size:11px;line-height:16px}
.other{margin-top:20px;background:none;color:inherit;border:1px solid var(--border)}.other:hover{background:var(--bg-secondary)}.other+.other{margin-top:8px}
.or{display:flex;align-items:center;gap:12px;margin-top:20px}.or::before,.or::after{content:"";flex:1;border-top:1px solid var(--border)}
.or+form{margin-top:12px}
body:has(.embed){padding:0;display:block}
.embed{max-width:none;height:100vh;padding:0;border:0;border-radius:0;display:flex;flex-direction:column;background:none}
.embed img{flex:1;min-height:0;width:100%;object-fit:contain;padding:16px}
.embed .empty{flex:1;display:grid;place-items:center;padding:24px;text-align:center}
.embed footer{display:flex;align-items:center;justify-content:space-between;gap:16px;padding:8px 8px 8px 16px;background:var(--bg);border-top:1px solid var(--border)}
.embed footer b{font-weight:550;overflow:hidden;white-space:nowrap;text-overflow:ellipsis}
.embed .button{margin:0;padding:0 12px;height:32px;flex:none}
.wrong{margin-top:16px;padding:8px 10px;border-radius:6px;background:var(--bg-danger-tertiary);color:var(--text)}`

/**
 * The script of all pages. It copies the part of the URL after "#" to marked links, because browsers don't send this
 * part to the service. It disables a form's buttons after the first click, so that the form isn't sent twice. When the
 * user leaves the page, it clears passwords, because another person may return to it later.
 */
const SCRIPT = `for(const link of document.querySelectorAll("a[data-hash]"))link.hash=location.hash
const able=is=>{for(const button of document.querySelectorAll("form button"))button.disabled=!is}
addEventListener("submit",()=>setTimeout(able,0,false))
addEventListener("pageshow",()=>able(true))
addEventListener("pagehide",()=>{for(const field of document.querySelectorAll("[type=password]"))field.value=""})`
/** Hash of `SCRIPT` for the content security policy, so that browsers run no other script on these pages */
export const SCRIPT_HASH = `sha256-${createHash('sha256').update(SCRIPT).digest('base64')}`

/**
 * Returns a complete HTML page in the browser's language. `content` is a function, because its texts can be translated
 * only after the language is known.
 */
export function renderPage(
  acceptLanguage: string,
  content: () => { title: string; body: Html; embed?: boolean },
): string {
  return runWithLocale(acceptLanguage, (language) => {
    const { title, body, embed } = content()
    return html`<!doctype html>
<html lang="${language}"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title} – Mirelo</title><link rel="icon" href="${ICON}"><style>${new Html(STYLE)}</style></head>
<body><main${embed && new Html(' class="embed"')}>${body}</main><script>${new Html(SCRIPT)}</script></body></html>`
      .text
  })
}

/** Returns a page with a title, a sentence, and optionally a button that leads to another page. */
export const renderMessagePage = (
  acceptLanguage: string,
  title: string,
  message: string,
  nextLink?: { text: string; address: string },
): string =>
  renderPage(acceptLanguage, () => ({
    title: t(title),
    body: html`<h1>${t(title)}</h1><p>${t(message)}</p>${nextLink && html`<a class="button" href="${nextLink.address}">${t(nextLink.text)}</a>`}`,
  }))
