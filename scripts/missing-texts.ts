/** Lists the texts of the given folders that have no Turkish: `npx tsx scripts/missing-texts.ts src/main`. */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { COMMANDS, MENU_LAYOUT, type MenuEntry } from '../src/shared/commands/menu.ts'
import { TR } from '../src/shared/i18n/tr/index.ts'
import { root } from './setup.mjs'

const texts = new Set<string>()

const TEXT = String.raw`('(?:[^'\\]|\\.)*'|"(?:[^"\\]|\\.)*")`
const CALLS = [
  new RegExp(String.raw`\bt\(\s*${TEXT}`, 'g'),
  new RegExp(String.raw`\btx\(\s*${TEXT},\s*${TEXT}`, 'g'),
  new RegExp(String.raw`\btp\(\s*[^,]+,\s*${TEXT},\s*${TEXT}`, 'g'),
]
/** Message boxes translate their buttons themselves. */
const BUTTONS = /buttons: \[([^\]]*)\]/g

const plain = (quoted: string) => quoted.slice(1, -1).replace(/\\(.)/g, '$1')

function read(path: string) {
  if (statSync(path).isDirectory()) {
    for (const name of readdirSync(path)) read(join(path, name))
  } else if (/\.tsx?$/.test(path) && !/\.test\.tsx?$/.test(path)) {
    const source = readFileSync(path, 'utf8')
    for (const call of CALLS) {
      for (const [, ...found] of source.matchAll(call)) for (const text of found) texts.add(plain(text))
    }
    for (const [, list] of source.matchAll(BUTTONS)) {
      for (const [, text] of list!.matchAll(new RegExp(TEXT, 'g'))) texts.add(plain(text!))
    }
  }
}

function readMenu(entries: MenuEntry[]) {
  for (const entry of entries) {
    if (typeof entry === 'string' || !('submenu' in entry)) continue
    texts.add(entry.submenu)
    readMenu(entry.items)
  }
}

for (const folder of process.argv.slice(2)) read(join(root, folder))
for (const { label } of COMMANDS) texts.add(label)
for (const [label, entries] of Object.entries(MENU_LAYOUT)) {
  texts.add(label)
  readMenu(entries)
}
for (const text of [...texts].sort()) if (!Object.hasOwn(TR, text)) console.log(text)
