import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Box, extendBox } from '../../src/shared/geometry/matrix.ts'

export interface Word {
  says: string
  /** The word's bounding box on the page, in px. */
  box: Box
}

let folder = ''
let reader: ChildProcess | null = null

/** A shell loop that extracts the text of `in.pdf` each time it receives a line. */
const EXTRACT_LOOP =
  'while read line; do pdftotext -bbox in.pdf words.html; pdftotext -raw in.pdf text.txt; echo; done'

/**
 * Starts a small shell process that runs `pdftotext`. Starting programs from this process takes ten times as long
 * because of its large memory.
 */
function getOrStartPdftotext(): ChildProcess {
  if (reader) return reader
  folder = mkdtempSync(join(tmpdir(), 'words-'))
  reader = spawn('sh', ['-c', EXTRACT_LOOP], { cwd: folder, stdio: ['pipe', 'pipe', 'ignore'] })
  return reader
}

export interface ReadPage {
  /** The words with their boxes, as a reader finds and highlights them. */
  words: Word[]
  /** The page's text in the order in which it is copied. */
  text: string
}

/** Returns the text and words of each page of a PDF, read with `pdftotext`. */
export async function readWithPdftotext(pdfBytes: Uint8Array): Promise<ReadPage[]> {
  const { stdin, stdout } = getOrStartPdftotext()
  writeFileSync(join(folder, 'in.pdf'), pdfBytes)
  const done = new Promise((resolve) => stdout!.once('data', resolve))
  stdin!.write('\n')
  await done
  const [, ...pages] = readFileSync(join(folder, 'words.html'), 'utf8').split('<page ')
  const texts = readFileSync(join(folder, 'text.txt'), 'utf8').split('\f')
  return pages.map((page, i) => ({ words: parseWords(page), text: texts[i] ?? '' }))
}

function parseWords(pageHtml: string): Word[] {
  const words: Word[] = []
  for (const [, left, top, right, bottom, text] of pageHtml.matchAll(WORD)) {
    const says = text!.replace(/&(\w+);/g, (whole, name) => SIGNS[name] ?? whole)
    const box = { x: +left!, y: +top!, width: +right! - +left!, height: +bottom! - +top! }
    // `pdftotext` splits a word wherever its font changes. Join pieces that touch. Also allow small gaps, which arise
    // because characters of equal shape share one width.
    const before = words.at(-1)
    const near = 0.5 + box.height * 0.05
    if (
      before &&
      Math.abs(before.box.y + before.box.height - box.y - box.height) < 0.5 &&
      // In upside-down text, the next piece is on the left.
      (Math.abs(before.box.x + before.box.width - box.x) < near ||
        Math.abs(box.x + box.width - before.box.x) < near)
    )
      Object.assign(before, { says: before.says + says, box: extendBox(before.box, box) })
    else words.push({ says, box })
  }
  return words
}

const WORD = /<word xMin="(.*?)" yMin="(.*?)" xMax="(.*?)" yMax="(.*?)">(.*?)</g
const SIGNS: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

export function stopPdftotext(): void {
  reader?.stdin?.end()
  reader = null
  if (folder) rmSync(folder, { recursive: true, force: true })
}
