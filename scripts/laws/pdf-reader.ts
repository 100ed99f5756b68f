import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Box, union } from '../../src/shared/geometry/matrix.ts'

export interface Word {
  says: string
  /** Where it shows, in px of its page */
  box: Box
}

let folder = ''
let reader: ChildProcess | null = null

/** For each line that it gets, reads the file anew. */
const READ =
  'while read line; do pdftotext -bbox in.pdf words.html; pdftotext -raw in.pdf text.txt; echo; done'

/** A small process starts the programs: from here that takes ten times as long, with all that is in memory. */
function opened(): ChildProcess {
  if (reader) return reader
  folder = mkdtempSync(join(tmpdir(), 'words-'))
  reader = spawn('sh', ['-c', READ], { cwd: folder, stdio: ['pipe', 'pipe', 'ignore'] })
  return reader
}

export interface ReadPage {
  /** As they are found and marked */
  words: Word[]
  /** In the order in which it is copied */
  text: string
}

/** What a reader finds on the pages of a PDF. */
export async function readPdf(bytes: Uint8Array): Promise<ReadPage[]> {
  const { stdin, stdout } = opened()
  writeFileSync(join(folder, 'in.pdf'), bytes)
  const done = new Promise((resolve) => stdout!.once('data', resolve))
  stdin!.write('\n')
  await done
  const [, ...pages] = readFileSync(join(folder, 'words.html'), 'utf8').split('<page ')
  const texts = readFileSync(join(folder, 'text.txt'), 'utf8').split('\f')
  return pages.map((page, i) => ({ words: wordsIn(page), text: texts[i] ?? '' }))
}

function wordsIn(page: string): Word[] {
  const words: Word[] = []
  for (const [, left, top, right, bottom, text] of page.matchAll(WORD)) {
    const says = text!.replace(/&(\w+);/g, (whole, name) => SIGNS[name] ?? whole)
    const box = { x: +left!, y: +top!, width: +right! - +left!, height: +bottom! - +top! }
    // a word of several fonts comes in pieces that touch, or nearly: equal letters share one width
    const before = words.at(-1)
    const near = 0.5 + box.height * 0.05
    if (
      before &&
      Math.abs(before.box.y + before.box.height - box.y - box.height) < 0.5 &&
      // upside down, words go on at the left
      (Math.abs(before.box.x + before.box.width - box.x) < near ||
        Math.abs(box.x + box.width - before.box.x) < near)
    )
      Object.assign(before, { says: before.says + says, box: union(before.box, box) })
    else words.push({ says, box })
  }
  return words
}

const WORD = /<word xMin="(.*?)" yMin="(.*?)" xMax="(.*?)" yMax="(.*?)">(.*?)</g
const SIGNS: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

export function endReader(): void {
  reader?.stdin?.end()
  reader = null
  if (folder) rmSync(folder, { recursive: true, force: true })
}
