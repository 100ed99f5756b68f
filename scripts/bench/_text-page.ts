// Runs in the browser. Compares the engine's text layout with the browser's own.

import type { Fields } from '../../engine/layer.ts'
import { specForLabel } from '../../engine/text/text-spec.ts'
import { layOutLabel, startTextEngine } from '../../engine/text/texts.ts'

/**
 * Capitals, digits, punctuation and brackets are mixed in, so that the samples cover more than
 * plain lowercase words.
 */
const WORDS =
  'plan trip north light coffee River paper Cloud garden stone AVATAR window To Travel friend open early market 2024 blue small train, winter harbour. letter number quiet field morning second road (island)'.split(
    ' ',
  )

let seed = 1
/**
 * Gives the same sequence on every page load, so a difference can be reproduced. From seed 1 the
 * next seed is 48271. The seed never becomes 0, and the result stays below 1, so it always gives a
 * valid index into `WORDS`.
 */
const random = () => {
  seed = (seed * 48271) % 2147483647
  return seed / 2147483647
}
const words = (count: number) =>
  Array.from({ length: count }, () => WORDS[Math.floor(random() * WORDS.length)]).join(' ')

const SIZES = [10, 11, 12, 13, 14, 15, 16, 18, 20, 24, 32, 40, 48, 64]
const font = (style: string): Partial<Fields> => ({ fontName: { family: 'Inter', style, postscript: '' } })

/**
 * `fields` is for the engine and `css` for the browser, so both must describe the same style. A
 * `width` of null means that the text doesn't wrap.
 */
interface Sample {
  text: string
  fields: Partial<Fields>
  css: string
  width: number | null
}

/**
 * Makes five samples for each of the 14 sizes and two special ones, 72 in all. Widths grow with
 * the font size, so that lines hold about as many words at each size: 30 words at size 20 get 300
 * px.
 */
function createTextSamples(): Sample[] {
  const list: Sample[] = []
  for (const size of SIZES) {
    const fields = { fontSize: size }
    const css = `font-size:${size}px`
    list.push({ text: words(4), fields, css, width: null })
    list.push({ text: words(30), fields, css, width: size * 15 })
    list.push({
      text: words(5),
      fields: { ...fields, ...font('Bold') },
      css: `${css};font-weight:700`,
      width: null,
    })
    list.push({
      text: words(12),
      fields: { ...fields, lineHeight: { value: 150, units: 'PERCENT' } },
      css: `${css};line-height:1.5`,
      width: size * 12,
    })
    list.push({
      text: words(12),
      fields: { ...fields, letterSpacing: { value: 5, units: 'PERCENT' } },
      css: `${css};letter-spacing:0.05em`,
      width: size * 12,
    })
  }
  list.push({
    text: 'Latin שלום עולם (2024) end',
    fields: { fontSize: 16 },
    css: 'font-size:16px',
    // use a fixed width, so that only lines and heights are compared. Widths would differ, because the engine and the
    // browser use different Hebrew fonts
    width: 360,
  })
  list.push({
    text: words(20),
    fields: { fontSize: 16, textWrapStyle: 'BALANCE' },
    css: 'font-size:16px;text-wrap-style:balance',
    width: 300,
  })
  return list
}

/** Compares the widths, heights and line breaks of all samples between the engine and the browser. */
function compareLayouts() {
  const host = document.body.appendChild(document.createElement('div'))
  let width = 0
  let height = 0
  let lines = 0
  const off: string[] = []
  const list = createTextSamples()
  for (const { text, fields, css, width: room } of list) {
    const div = host.appendChild(document.createElement('div'))
    div.style.cssText = `position:absolute;font-family:Inter;white-space:pre-wrap;${css};width:${room ? `${room}px` : 'max-content'}`
    div.textContent = text
    const ours = layOutLabel(specForLabel(text, fields), room ?? Infinity)
    const box = div.getBoundingClientRect()
    const range = document.createRange()
    // The browser doesn't report line breaks, so they are derived from the position of each
    // character.
    const starts: number[] = []
    let last = -Infinity
    for (let i = 0; i < text.length; i++) {
      // Spaces at a line break belong to neither line's visible text, so only other characters can
      // start a line.
      if (text[i] === ' ') continue
      range.setStart(div.firstChild as Node, i)
      range.setEnd(div.firstChild as Node, i + 1)
      const { top } = range.getBoundingClientRect()
      // A character more than 2 px below the lowest top so far starts a line. In `ab cd`, broken
      // at the space, the tops 0, 0, 19 and 19 give the starts 0 and 3. The first character always
      // counts, because `last` begins at minus infinity.
      if (top > last + 2) starts.push(i)
      last = Math.max(last, top)
    }
    const same = starts.join() === ours.lines.map((l) => l.from).join()
    if (!same) lines++
    // With a fixed width the browser's box always has that width, whatever the text does, so only
    // unwrapped texts are compared.
    if (!room) width = Math.max(width, Math.abs(ours.width - box.width))
    height = Math.max(height, Math.abs(ours.height - box.height))
    // The maxima above cover every sample, while this list names only those with other line breaks
    // or a difference beyond these limits.
    if (
      !same ||
      Math.abs(ours.height - box.height) > 0.5 ||
      (!room && Math.abs(ours.width - box.width) > 0.1)
    )
      off.push(
        `${text.slice(0, 24)} ${css} ${room}: ${ours.width}×${ours.height} ${box.width}×${box.height} ${ours.lines.map((l) => l.from)} / ${starts}`,
      )
  }
  host.remove()
  return { texts: list.length, width, height, lines, off }
}

/** Returns how long the engine and the browser take to lay out the same new texts, in ms. */
function compareLayoutSpeed(textCount: number, wordCount: number) {
  // The texts are made before the clock starts, and both sides get the same ones.
  const list = Array.from({ length: textCount }, () => words(wordCount))
  // Paragraphs of 80 words wrap at 400 px, and labels of three words stay on one line.
  const room = wordCount > 10 ? 400 : null
  let start = performance.now()
  for (const text of list) layOutLabel(specForLabel(text, { fontSize: 16 }), room ?? Infinity)
  const ours = performance.now() - start
  // Stays outside the document until the clock runs, so building the elements isn't measured and
  // no layout happens early.
  const host = document.createElement('div')
  host.style.cssText = `position:absolute;font:16px Inter;${room ? `width:${room}px` : ''}`
  for (const text of list) {
    const div = host.appendChild(document.createElement('div'))
    div.textContent = text
    if (!room) div.style.width = 'max-content'
  }
  start = performance.now()
  document.body.append(host)
  // Browsers put off layout until a result is needed. Reading the boxes forces it within the
  // measured time.
  for (const div of host.children) div.getBoundingClientRect()
  const theirs = performance.now() - start
  host.remove()
  return { ours, theirs }
}

// Offers `run` to whoever controls the page. The engine and both font files must be loaded before
// anything is compared.
Object.assign(window, {
  async run() {
    const [wasm, upright, italic] = await Promise.all(
      ['harfbuzz.wasm', 'InterVariable.ttf', 'InterVariable-Italic.ttf'].map(async (name) =>
        (await fetch(name)).arrayBuffer(),
      ),
    )
    const { fonts } = await startTextEngine(wasm, [new Uint8Array(upright), new Uint8Array(italic)])
    for (const style of ['Regular', 'Bold']) fonts.bind('Inter', style, 0)
    // Without this wait, the browser could measure its texts in a fallback font.
    await document.fonts.load('16px Inter')
    // The comparison runs first and the speed tests follow, so each gets the same random texts
    // every time.
    return {
      compared: compareLayouts(),
      labels: compareLayoutSpeed(20_000, 3),
      paragraphs: compareLayoutSpeed(1_000, 80),
    }
  },
})
